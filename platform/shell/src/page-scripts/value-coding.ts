/** A value in transit between the main process and a page: JSON text, and its binary parts in order. */
export interface CodedValue<Part = Uint8Array> {
  text: string;
  bytes: Part[];
}

/** A page's bridge sends a `Blob` as its bytes, without reading it. */
export type BridgePart = Uint8Array | Blob;

type Fields = Record<string, unknown>;

/**
 * Returns the function that encodes a value as a structured clone would copy it, and throws for what it
 * can't copy. What JSON can't hold is written as `{"$kyr": kind, ...}`; binary data and long strings become
 * binary parts. Objects are numbered in the order of their first visit,
 * so that a second visit can refer to the first.
 *
 * Injected as source text: it must not refer to anything outside itself.
 */
export function createEncoder(): (value: unknown) => CodedValue;
export function createEncoder(options: {
  takesBlobs: true;
}): (value: unknown) => CodedValue<BridgePart>;
export function createEncoder({
  takesBlobs = false,
} = {}): (value: unknown) => CodedValue<BridgePart> {
  const MARK = "$kyr";
  const LONGEST_INLINE_STRING = 16_384;
  const mark = (kind: string, fields?: Fields) => ({ [MARK]: kind, ...fields });
  // Unlike `instanceof`, the tag also recognises objects that another frame made.
  const tagOf = (value: unknown) => Object.prototype.toString.call(value).slice(8, -1);

  return (root) => {
    const bytes: BridgePart[] = [];
    const visited = new Map<object, number>();

    function binary(kind: string, part: BridgePart, type?: string): Fields {
      bytes.push(part);
      return mark(kind, { type });
    }

    /** In the browser, `encode()` takes five times the memory of a long text. */
    function toUtf8(text: string): Uint8Array {
      const longest = new Uint8Array(3 * text.length);
      return longest.subarray(0, new TextEncoder().encodeInto(text, longest).written);
    }

    function write(value: unknown): unknown {
      switch (typeof value) {
        case "undefined":
          return mark("undefined");
        case "bigint":
          return mark("bigint", { digits: String(value) });
        case "number":
          if (Object.is(value, -0)) return mark("number", { digits: "-0" });
          return Number.isFinite(value) ? value : mark("number", { digits: String(value) });
        case "string":
          if (value.length <= LONGEST_INLINE_STRING || !value.isWellFormed()) return value;
          return binary("string", toUtf8(value));
        case "boolean":
          return value;
        case "object":
          if (value === null) return null;
          if (visited.has(value)) return mark("reference", { index: visited.get(value) });
          visited.set(value, visited.size);
          return writeObject(value);
        default:
          throw new TypeError(`A ${typeof value} can't be sent.`);
      }
    }

    function writeObject(value: object): unknown {
      if (Array.isArray(value)) return Array.from(value, write);
      const type = tagOf(value);
      if (ArrayBuffer.isView(value))
        return binary(
          "view",
          new Uint8Array(value.buffer, value.byteOffset, value.byteLength),
          type,
        );
      if (takesBlobs && value instanceof Blob) return binary("view", value, "Uint8Array");
      switch (type) {
        case "Object":
          return writeRecord(value as Fields);
        case "ArrayBuffer":
          return binary(type, new Uint8Array(value as ArrayBuffer));
        case "Map":
          return mark(type, { items: [...(value as Map<unknown, unknown>)].flat().map(write) });
        case "Set":
          return mark(type, { items: Array.from(value as Set<unknown>, write) });
        case "RegExp":
          return mark(type, { source: (value as RegExp).source, flags: (value as RegExp).flags });
        case "Error":
        case "DOMException": {
          const { name, message, stack, cause } = value as Error;
          const fields = { message: String(message), stack, ...("cause" in value && { cause }) };
          return mark("Error", { name: String(name), fields: writeFields(fields) });
        }
        case "Date":
          return mark(type, { value: write(value.valueOf()) });
        case "Boolean":
        case "Number":
        case "String":
        case "BigInt":
          return mark("boxed", { value: write(value.valueOf()) });
        default:
          // A class may name its own tag; its instances still clone as records.
          if (tagOf(structuredClone(value)) === "Object") return writeRecord(value as Fields);
          throw new TypeError(`A ${type} can't be sent.`);
      }
    }

    function writeRecord(record: Fields): Fields {
      const fields = writeFields(record);
      return MARK in fields ? mark("record", { fields }) : fields;
    }

    function writeFields(record: Fields): Fields {
      const fields: Fields = Object.create(null);
      for (const key of Object.keys(record)) fields[key] = write(record[key]);
      return fields;
    }

    return { text: JSON.stringify(write(root)), bytes };
  };
}

/**
 * Returns the function that decodes what `createEncoder` wrote. The input may be forged: each binary
 * part is used once, and references may repeat only a bounded amount of data.
 *
 * Injected as source text: it must not refer to anything outside itself.
 */
export function createDecoder(): (coded: CodedValue) => unknown {
  const MARK = "$kyr";
  /** In characters and bytes. A few nested references could otherwise expand to gigabytes of JSON. */
  const MOST_REPEATED = 2 ** 27;
  const VIEW_TYPE = /^(DataView|(Big)?(Int|Uint|Float)\d+(Clamped)?Array)$/;
  const ERRORS = [EvalError, RangeError, ReferenceError, SyntaxError, TypeError, URIError];

  return ({ text, bytes }) => {
    if (!text.includes(MARK)) return JSON.parse(text);
    const objects: { value: object; size: number }[] = [];
    let nextPart = 0;
    let size = 0;
    let repeated = 0;

    function takePart(): Uint8Array {
      const part = bytes[nextPart++];
      if (!part) throw new TypeError("The value is malformed.");
      size += part.length;
      return part;
    }

    /** Numbers an object, then reads its contents, which may refer back to it. */
    function enter<Value extends object>(
      create: () => Value,
      fill?: (value: Value) => void,
    ): Value {
      const start = size;
      const entry = { value: create(), size: 0 };
      objects.push(entry);
      fill?.(entry.value);
      entry.size = size - start + 1;
      return entry.value;
    }

    function read(value: unknown): unknown {
      size += typeof value === "string" ? value.length + 1 : 1;
      if (typeof value !== "object" || value === null) return value;
      const fields = value as Fields;
      if (Object.hasOwn(fields, MARK)) return readMarked(fields);
      return enter(() => fields, readFields);
    }

    /** `JSON.parse` made every member an own one, so assigning to "__proto__" changes no prototype. */
    function readFields(fields: Fields): Fields {
      for (const key of Object.keys(fields)) {
        size += key.length;
        fields[key] = read(fields[key]);
      }
      return fields;
    }

    function readMarked(marked: Fields): unknown {
      const items = marked.items as unknown[];
      switch (marked[MARK]) {
        case "undefined":
          return undefined;
        case "number":
          return Number(marked.digits);
        case "bigint":
          return BigInt(marked.digits as string);
        case "string":
          return new TextDecoder("utf-8", { ignoreBOM: true }).decode(takePart());
        case "reference":
          return readReference(marked.index as number);
        case "record":
          return enter(() => marked.fields as Fields, readFields);
        case "ArrayBuffer":
          return enter(() => takePart().slice().buffer);
        case "view":
          return enter(() => readView(String(marked.type)));
        case "Date":
          return enter(() => new Date(read(marked.value) as number));
        case "boxed":
          return enter(() => Object(read(marked.value)));
        case "RegExp":
          return enter(() => new RegExp(marked.source as string, marked.flags as string));
        case "Set":
          return enter(
            () => new Set(),
            (set) => items.forEach((item) => void set.add(read(item))),
          );
        case "Map":
          return enter(
            () => new Map(),
            (map) => readEntries(map, [...items]),
          );
        case "Error":
          return enter(
            () => newError(String(marked.name)),
            (error) => readError(error, marked),
          );
        default:
          throw new TypeError("The value is malformed.");
      }
    }

    function readReference(index: number): object {
      const entry = objects.at(index);
      if (!entry) throw new TypeError("The value is malformed.");
      size += entry.size;
      repeated += entry.size;
      if (repeated > MOST_REPEATED) throw new RangeError("The value is too large to be sent.");
      return entry.value;
    }

    function readView(type: string): object {
      if (!VIEW_TYPE.test(type)) throw new TypeError("The value is malformed.");
      if (type === "Uint8Array") return takePart();
      return new (Reflect.get(globalThis, type))(takePart().slice().buffer);
    }

    function readEntries(map: Map<unknown, unknown>, items: unknown[]): void {
      for (let index = 0; index < items.length; index += 2)
        map.set(read(items[index]), read(items[index + 1]));
    }

    function newError(name: string): Error {
      const error = new (ERRORS.find((type) => type.name === name) ?? Error)();
      return error.name === name ? error : hide(error, "name", name);
    }

    function readError(error: Error, marked: Fields): void {
      const fields = readFields(marked.fields as Fields);
      for (const key of ["message", "stack", "cause"])
        if (key in fields) hide(error, key, fields[key]);
    }

    function hide(error: Error, key: string, value: unknown): Error {
      return Object.defineProperty(error, key, { value, configurable: true, writable: true });
    }

    return read(JSON.parse(text));
  };
}
