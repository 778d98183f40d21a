import type { BridgePart, CodedValue } from "./value-coding.ts";

type BodyPart<Part> = Uint8Array<ArrayBuffer> | Exclude<Part, Uint8Array>;

/** The two forms in which a coded value travels: a DevTools string, or the body of a request. */
export interface ValuePacking {
  /** Returns undefined when the value is too large to travel as a string. */
  toText(coded: CodedValue<BridgePart>): string | undefined;
  fromText(text: string): CodedValue;
  /** The number of parts, their lengths, then the JSON text and the binary parts. */
  toBody<Part extends BridgePart>(coded: CodedValue<Part>): BodyPart<Part>[];
  /** Throws when the JSON text is longer than `longestText` bytes, or the body is malformed. */
  fromBody(body: Uint8Array, longestText?: number): CodedValue;
}

/** Injected as source text: it must not refer to anything outside itself. */
export function createValuePacking(): ValuePacking {
  const LONGEST_TEXT = 65_536;

  const sizeOf = (part: BridgePart) => (part instanceof Uint8Array ? part.length : part.size);

  function toText({ text, bytes }: CodedValue<BridgePart>): string | undefined {
    if (bytes.reduce((sum, part) => sum + sizeOf(part), text.length) > LONGEST_TEXT)
      return undefined;
    if (bytes.length === 0) return text;
    if (!bytes.every((part) => part instanceof Uint8Array)) return undefined;
    return `+${JSON.stringify([text, ...bytes.map((part) => part.toBase64())])}`;
  }

  function fromText(text: string): CodedValue {
    if (!text.startsWith("+")) return { text, bytes: [] };
    const [first, ...parts] = JSON.parse(text.slice(1)) as [string, ...string[]];
    return { text: first, bytes: parts.map((part) => Uint8Array.fromBase64(part)) };
  }

  function toBody<Part extends BridgePart>({ text, bytes }: CodedValue<Part>) {
    const parts = [new TextEncoder().encode(text), ...bytes];
    const header = Uint32Array.from([parts.length, ...parts.map(sizeOf)]);
    return [new Uint8Array(header.buffer), ...parts] as BodyPart<Part>[];
  }

  function fromBody(body: Uint8Array, longestText = Infinity): CodedValue {
    const all = new Uint8Array(body.buffer, body.byteOffset, body.length);
    const view = new DataView(body.buffer, body.byteOffset, body.length);
    const count = view.getUint32(0, true);
    const textLength = view.getUint32(4, true);
    if (textLength > longestText) throw new RangeError("The value is too large to be sent.");
    // The text names each binary part, in more than 16 characters.
    if (count > 1 + textLength / 16) throw new TypeError("The value is malformed.");
    let offset = 4 + 4 * count;
    const parts = Array.from({ length: count }, (_, index) => {
      const start = offset;
      offset += view.getUint32(4 + 4 * index, true);
      return all.subarray(start, offset);
    });
    return { text: new TextDecoder().decode(parts[0]), bytes: parts.slice(1) };
  }

  return { toText, fromText, toBody, fromBody };
}
