/** A value on its way between the main process and a page: JSON text, and the byte arrays in it. */
export interface CodedValue {
  text: string;
  bytes: Uint8Array[];
}

export interface ValueCoding {
  encode(value: unknown): CodedValue;
  decode(coded: CodedValue): unknown;
  /** Both parts as one text, or nothing when they are too large to travel as text. */
  toText(coded: CodedValue): string | undefined;
  fromText(text: string): CodedValue;
  /** Both parts as one run of bytes. */
  toBody(coded: CodedValue): Uint8Array<ArrayBuffer>[];
  fromBody(body: Uint8Array): CodedValue;
}

/**
 * JSON, with what it loses: byte arrays, absent values and the numbers that it can't write stand in
 * the text as `{"$kyr": ...}`. A function or a symbol is refused.
 *
 * Pages get the source text of this function, so it may use nothing from outside of itself.
 */
export function createValueCoding(): ValueCoding {
  const MARK = "$kyr";
  const LONGEST_TEXT = 65_536;

  function encode(value: unknown): CodedValue {
    const bytes: Uint8Array[] = [];
    return { text: JSON.stringify(plain(value, bytes)), bytes };
  }

  /** The same value where JSON can write it, else a copy with marks. */
  function plain(value: unknown, bytes: Uint8Array[]): unknown {
    if (value === undefined) return { [MARK]: "absent" };
    if (typeof value === "number" && !Number.isFinite(value)) return { [MARK]: String(value) };
    if (typeof value === "function" || typeof value === "symbol" || typeof value === "bigint") {
      throw new TypeError(`A ${typeof value} can't be sent.`);
    }
    if (typeof value !== "object" || value === null) return value;
    if (value instanceof Uint8Array) return { [MARK]: "bytes", part: bytes.push(value) - 1 };
    if (value instanceof ArrayBuffer) {
      return { [MARK]: "buffer", part: bytes.push(new Uint8Array(value)) - 1 };
    }
    if (value instanceof Date) return { [MARK]: "date", time: value.getTime() };
    if (Array.isArray(value)) return plainArray(value, bytes);
    const record = plainRecord(value as Record<string, unknown>, bytes);
    return MARK in record ? { [MARK]: "record", record } : record;
  }

  function plainArray(array: unknown[], bytes: Uint8Array[]): unknown[] {
    let copy: unknown[] | undefined;
    for (let index = 0; index < array.length; index++) {
      const item = plain(array[index], bytes);
      if (item !== array[index]) copy ??= array.slice(0, index);
      if (copy) copy[index] = item;
    }
    return copy ?? array;
  }

  function plainRecord(record: Record<string, unknown>, bytes: Uint8Array[]) {
    const copy: Record<string, unknown> = Object.create(null);
    for (const key of Object.keys(record)) copy[key] = plain(record[key], bytes);
    return copy;
  }

  function decode({ text, bytes }: CodedValue): unknown {
    const value = JSON.parse(text);
    return text.includes(MARK) ? revived(value, bytes) : value;
  }

  function revived(value: unknown, bytes: Uint8Array[]): unknown {
    if (typeof value !== "object" || value === null) return value;
    if (!Array.isArray(value) && Object.hasOwn(value, MARK)) {
      return unmarked(value as Record<string, unknown>, bytes);
    }
    const entries = value as Record<string, unknown>;
    for (const key of Object.keys(entries)) define(entries, key, revived(entries[key], bytes));
    return value;
  }

  function unmarked(mark: Record<string, unknown>, bytes: Uint8Array[]): unknown {
    const part = bytes[mark.part as number]!;
    switch (mark[MARK]) {
      case "absent":
        return undefined;
      case "bytes":
        return part;
      case "buffer":
        return part.slice().buffer;
      case "date":
        return new Date(mark.time as number);
      case "record": {
        const record = mark.record as Record<string, unknown>;
        for (const key of Object.keys(record)) define(record, key, revived(record[key], bytes));
        return record;
      }
      default:
        return Number(mark[MARK]);
    }
  }

  /** Sets an own member, also one called "__proto__", which an assignment would take for a prototype. */
  function define(record: Record<string, unknown>, key: string, value: unknown): void {
    if (key !== "__proto__") record[key] = value;
    else
      Object.defineProperty(record, key, {
        value,
        enumerable: true,
        configurable: true,
        writable: true,
      });
  }

  function toText({ text, bytes }: CodedValue): string | undefined {
    if (bytes.reduce((sum, part) => sum + part.length, text.length) > LONGEST_TEXT)
      return undefined;
    if (bytes.length === 0) return text;
    return `+${JSON.stringify([text, ...bytes.map((part) => part.toBase64())])}`;
  }

  function fromText(text: string): CodedValue {
    if (!text.startsWith("+")) return { text, bytes: [] };
    const [first, ...parts] = JSON.parse(text.slice(1)) as [string, ...string[]];
    return { text: first, bytes: parts.map((part) => Uint8Array.fromBase64(part)) };
  }

  function toBody({ text, bytes }: CodedValue): Uint8Array<ArrayBuffer>[] {
    const encoded = new TextEncoder().encode(text);
    const lengths = Uint32Array.of(encoded.length, ...bytes.map((part) => part.length));
    const count = Uint32Array.of(lengths.length);
    return [
      new Uint8Array(count.buffer),
      new Uint8Array(lengths.buffer),
      encoded,
      ...(bytes as Uint8Array<ArrayBuffer>[]),
    ];
  }

  function fromBody(body: Uint8Array): CodedValue {
    const all = new Uint8Array(body.buffer, body.byteOffset, body.length);
    const view = new DataView(body.buffer, body.byteOffset, body.length);
    const count = view.getUint32(0, true);
    let offset = 4 + 4 * count;
    const parts = Array.from({ length: count }, (_, index) => {
      const start = offset;
      offset += view.getUint32(4 + 4 * index, true);
      return all.subarray(start, offset);
    });
    return { text: new TextDecoder().decode(parts[0]), bytes: parts.slice(1) };
  }

  return { encode, decode, toText, fromText, toBody, fromBody };
}
