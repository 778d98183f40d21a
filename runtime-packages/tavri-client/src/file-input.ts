import { createReadStream } from "node:fs";
import { open, readFile, stat } from "node:fs/promises";
import { basename } from "node:path";
import { Readable } from "node:stream";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { ValidationError } from "./errors.ts";

/** A document or image for the service. A text is a URL when it parses as one, else a path. */
export type FileInput = string | Uint8Array | TaggedFileInput;

type TaggedFileInput =
  | { type: "file-path"; path: string }
  | { type: "buffer"; buffer: Uint8Array; filename?: string }
  | { type: "uint8array"; data: Uint8Array; filename?: string }
  /** The service fetches it by itself. */
  | { type: "url"; url: string };

/** A file that is ready to be uploaded. */
export interface NormalizedFile {
  /** A stream is good for one upload only. */
  data: Uint8Array | Readable;
  filename: string;
  contentType?: string;
  /** The size of a streamed file. */
  byteLength?: number;
}

const INPUT_TYPES = new Set<unknown>([
  "file-path",
  "buffer",
  "uint8array",
  "url",
] satisfies TaggedFileInput["type"][]);

/** Whether a value is a supported kind of input. It does not check that the file exists. */
export function validateFileInput(input: unknown): input is FileInput {
  if (typeof input === "string" || input instanceof Uint8Array) return true;
  return isTagged(input) && INPUT_TYPES.has(input.type);
}

function isTagged(input: unknown): input is TaggedFileInput {
  return typeof input === "object" && input !== null && "type" in input;
}

export function isRemoteFileInput(input: FileInput): boolean {
  return getRemoteUrl(input) !== undefined;
}

/** The address of an input that the service fetches; undefined for one that is uploaded. */
export function getRemoteUrl(input: FileInput): string | undefined {
  if (typeof input === "string") return URL.canParse(input) ? input : undefined;
  return isTagged(input) && input.type === "url" ? input.url : undefined;
}

/** Makes a local input ready for its upload. Every text counts as a path here. */
export async function processFileInput(input: FileInput): Promise<NormalizedFile> {
  const filePath = pathOf(input);
  if (filePath !== undefined) return processFilePathInput(filePath);
  if (Buffer.isBuffer(input)) return processBufferInput(input);
  if (input instanceof Uint8Array) return processUint8ArrayInput(input);
  if (!isTagged(input)) throw invalidInput(input);
  switch (input.type) {
    case "buffer":
      return processBufferInput(input.buffer, input.filename);
    case "uint8array":
      return processUint8ArrayInput(input.data, input.filename);
    default:
      throw new ValidationError(`Unsupported input type: ${input.type}`, { input });
  }
}

function processBufferInput(buffer: Uint8Array, filename?: string): NormalizedFile {
  return { data: buffer, filename: filename || "buffer" };
}

function processUint8ArrayInput(data: Uint8Array, filename?: string): NormalizedFile {
  return { data, filename: filename || "data.bin" };
}

/** Finds a file and its size. Its content is read while it is uploaded. */
async function processFilePathInput(filePath: string): Promise<NormalizedFile> {
  const { size } = await stat(filePath).catch(() => {
    throw new ValidationError(`File not found: ${filePath}`, { filePath });
  });
  try {
    await (await open(filePath)).close();
  } catch (error) {
    throw readFailure(`Failed to create read stream for file: ${filePath}`, filePath, error);
  }
  const data = Readable.from(contentOf(filePath, size), { objectMode: false });
  return { data, filename: basename(filePath), byteLength: size };
}

/**
 * Streams a file, opening it on the first read so that an unsent file leaks no handle. Fails when
 * the size differs from the one already announced to the service.
 */
async function* contentOf(filePath: string, size: number): AsyncGenerator<Uint8Array> {
  let length = 0;
  try {
    for await (const piece of createReadStream(filePath)) {
      length += piece.length;
      if (length > size) break;
      yield piece;
    }
    if (length !== size) throw new Error("the file has changed since its size was read");
  } catch (error) {
    throw readFailure(`Failed to read file: ${filePath}`, filePath, error);
  }
}

/** The whole content of a local input. A path that can't be read fails as the file system says. */
export async function readInputBytes(input: FileInput): Promise<Uint8Array> {
  const filePath = pathOf(input);
  if (filePath !== undefined) return readFile(filePath);
  if (input instanceof Uint8Array) return input;
  if (isTagged(input) && input.type === "buffer") return input.buffer;
  if (isTagged(input) && input.type === "uint8array") return input.data;
  throw invalidInput(input);
}

/** Prepares an input from bytes that were already read, so that no file is read twice. */
export async function processReadInput(
  input: FileInput,
  bytes: Uint8Array,
): Promise<NormalizedFile> {
  const filePath = pathOf(input);
  if (filePath === undefined) return processFileInput(input);
  return { data: bytes, filename: basename(filePath) };
}

function pathOf(input: FileInput): string | undefined {
  if (typeof input === "string") return input;
  return isTagged(input) && input.type === "file-path" ? input.path : undefined;
}

function invalidInput(input: unknown): ValidationError {
  return new ValidationError("Invalid file input provided", { input });
}

function readFailure(message: string, filePath: string, error: unknown): ValidationError {
  return new ValidationError(message, { filePath, error: describeError(error) });
}
