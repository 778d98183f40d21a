import { MAX_LINE_LENGTH } from "./line-splitter.ts";

/** So many bytes, written as a list of numbers, fit into a line whatever they are. */
export const MAX_BYTES_IN_LINE = Math.floor(MAX_LINE_LENGTH / 4) - 10_000;

const [ZERO, COMMA] = [48, 44];

/**
 * Writes a message as a line of JSON, in which byte arrays are lists of numbers. Throws when the line
 * would be too long for its reader, which would never answer it.
 */
export function jsonLine(message: object): string {
  const lists = new Map<string, Uint8Array>();
  const text = JSON.stringify(message, (_key, value) => {
    if (!(value instanceof Uint8Array)) return withoutBuffers(value);
    const mark = crypto.randomUUID();
    lists.set(mark, value);
    return mark;
  });
  let line = text;
  for (const [mark, bytes] of lists) {
    const [before, after] = line.split(`"${mark}"`);
    line = `${before}[${numbersOf(bytes)}]${after}`;
  }
  if (line.length <= MAX_LINE_LENGTH) return `${line}\n`;
  throw new Error("The message is too large to be sent.");
}

/**
 * Replaces the buffers in an object or list by plain byte arrays. JSON turns each buffer into a list of
 * numbers before anybody can stop it.
 */
function withoutBuffers(value: unknown): unknown {
  if (typeof value !== "object" || !value) return value;
  if (!Object.values(value).some(Buffer.isBuffer)) return value;
  const plain = (member: unknown) =>
    Buffer.isBuffer(member)
      ? new Uint8Array(member.buffer, member.byteOffset, member.length)
      : member;
  if (Array.isArray(value)) return value.map(plain);
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, plain(member)]));
}

/** Many times faster than JSON over an array of numbers, which would block the process for seconds. */
function numbersOf(bytes: Uint8Array): string {
  const text = Buffer.allocUnsafe(bytes.length * 4);
  let end = 0;
  // An iterator takes three times as long here.
  for (let index = 0; index < bytes.length; index++) {
    const byte = bytes[index]!;
    if (byte > 99) text[end++] = ZERO + Math.floor(byte / 100);
    if (byte > 9) text[end++] = ZERO + (Math.floor(byte / 10) % 10);
    text[end++] = ZERO + (byte % 10);
    text[end++] = COMMA;
  }
  return text.toString("latin1", 0, Math.max(0, end - 1));
}
