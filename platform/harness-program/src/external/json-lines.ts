import { closeSync, createReadStream, openSync, readSync } from "node:fs";
import { pipeline } from "node:stream";
import { createZstdDecompress } from "node:zlib";
import { isJsonObject, type JsonObject } from "@kyr/agent-protocol/wire.ts";
import { LineSplitter } from "@kyr/node-kit/line-splitter.ts";

/**
 * Files with one JSON object per line, plain or compressed with Zstandard. A line that is not an
 * object, such as the partial last line of a file that is being written, is skipped.
 */

const CHUNK_BYTES = 1024 * 1024;

/** Streams a file's records, up to a byte offset in its uncompressed text. Returns the bytes read. */
export async function readRecords(
  file: string,
  onRecord: (record: JsonObject) => void,
  end = Infinity,
): Promise<number> {
  const splitter = new LineSplitter();
  let length = 0;
  for await (const chunk of bytesOf(file)) {
    const bytes = chunk.subarray(0, end - length);
    length += bytes.length;
    for (const record of parseLines(splitter.push(bytes))) onRecord(record);
    if (length >= end) break;
  }
  for (const record of parseLines(splitter.end())) onRecord(record);
  return length;
}

/**
 * The records in the first and the last `length` bytes of a file of `size` bytes. A compressed file
 * can only be read from its start, so its end is left out.
 */
export async function recordsAtEnds(
  file: string,
  size: number,
  length: number,
): Promise<JsonObject[]> {
  if (isCompressed(file)) {
    const records: JsonObject[] = [];
    await readRecords(file, (record) => records.push(record), length);
    return records;
  }
  const descriptor = openSync(file, "r");
  const linesAt = (position: number, count: number) => {
    const bytes = Buffer.allocUnsafe(count);
    return bytes.toString("utf8", 0, readSync(descriptor, bytes, { position })).split("\n");
  };
  try {
    if (size <= 2 * length) return parseLines(linesAt(0, size));
    const head = linesAt(0, length).slice(0, -1);
    return parseLines([...head, ...linesAt(size - length, length).slice(1)]);
  } finally {
    closeSync(descriptor);
  }
}

/** Whether `recordsAtEnds` reads only the start of the file. */
export function isCompressed(file: string): boolean {
  return file.endsWith(".zst");
}

/** The objects among these lines. */
export function parseLines(lines: readonly string[]): JsonObject[] {
  const records: JsonObject[] = [];
  for (const line of lines) {
    if (!line.startsWith("{")) continue;
    try {
      const value: unknown = JSON.parse(line);
      if (isJsonObject(value)) records.push(value);
    } catch {
      // A malformed line is skipped.
    }
  }
  return records;
}

function bytesOf(file: string): AsyncIterable<Buffer> {
  return isCompressed(file) ? unpack(file) : createReadStream(file, { highWaterMark: CHUNK_BYTES });
}

async function* unpack(file: string): AsyncIterable<Buffer> {
  try {
    // A failure of either stream reaches the reader of the last one.
    yield* pipeline(createReadStream(file), createZstdDecompress(), () => {});
  } catch (cause) {
    if (cause instanceof Error && "syscall" in cause) throw cause;
    throw new Error("The compressed file is damaged or cut short.", { cause });
  }
}
