/*
 * Turns what an operation hands over into the body of one request, either a JSON text or a
 * multipart form. A POST to a listed endpoint goes to that endpoint's function, and every other
 * request sends its data as JSON. Most of these functions fall back to JSON when there is no file,
 * so a form is built only for real uploads. Streams go into the form unread.
 */
import { ValidationError } from "./errors.ts";
import type { RequestBody } from "./exchange.ts";
import type { NormalizedFile } from "./file-input.ts";
import { MultipartForm } from "./multipart.ts";
import type { RequestConfig } from "./request.ts";
import { isStream } from "./request-data.ts";

/** What the operations that may upload files hand over; each endpoint has some of the members. */
interface UploadData {
  instructions?: object;
  /** Files by the names that the instructions use. */
  files?: ReadonlyMap<string, NormalizedFile>;
  file?: NormalizedFile;
  /** The part name of `file`. */
  fileKey?: string;
  image?: NormalizedFile;
  graphicImage?: NormalizedFile;
  data?: unknown;
}

/**
 * The keys are compared with the whole endpoint, so a path with anything added to it is sent as
 * JSON.
 */
const UPLOADS: Readonly<Record<string, (data: UploadData) => RequestBody | undefined>> = {
  "/build": buildBody,
  "/analyze_build": buildBody,
  "/sign": signBody,
  "/ai/redact": redactBody,
  "/extraction/parse": parseBody,
  "/extraction/extract": extractBody,
};

/** The body of one attempt. It is made anew for each, since sending uses it up. */
export function prepareRequestBody({
  method,
  endpoint,
  data,
}: RequestConfig): RequestBody | undefined {
  const upload = method === "POST" ? UPLOADS[endpoint] : undefined;
  // The empty object lets the upload functions destructure when there is no data.
  return upload ? upload((data ?? {}) as UploadData) : jsonBody(data);
}

function buildBody({ files, instructions }: UploadData): RequestBody | undefined {
  // An empty map counts as no files, so a build that only refers to remote files goes as plain
  // JSON.
  if (!files?.size) return jsonBody(instructions);
  const form = new MultipartForm();
  for (const [name, file] of files) appendFileToFormData(form, name, file);
  appendJson(form, "instructions", instructions);
  return form.toBody();
}

function signBody({ file, image, graphicImage, data }: UploadData): RequestBody {
  const form = new MultipartForm();
  // There is no JSON fallback here: a missing file is refused by the check in
  // `appendFileToFormData`.
  appendFileToFormData(form, "file", file);
  if (image) appendFileToFormData(form, "image", image);
  if (graphicImage) appendFileToFormData(form, "graphicImage", graphicImage);
  appendJson(form, "data", data);
  return form.toBody();
}

function redactBody({ file, fileKey, data }: UploadData): RequestBody | undefined {
  if (!file || !fileKey) return jsonBody(data);
  const form = new MultipartForm();
  appendFileToFormData(form, fileKey, file);
  appendJson(form, "data", data);
  return form.toBody();
}

function parseBody({ file, instructions = {} }: UploadData): RequestBody | undefined {
  if (!file) return jsonBody(instructions);
  const form = new MultipartForm();
  appendFileToFormData(form, "file", file);
  // Empty instructions are left out here, whereas `extractBody` sends them as "{}".
  if (Object.keys(instructions).length > 0) {
    appendJson(form, "instructions", instructions, "application/json");
  }
  return form.toBody();
}

function extractBody({ file, instructions = {} }: UploadData): RequestBody | undefined {
  if (!file) return jsonBody(instructions);
  const form = new MultipartForm();
  appendFileToFormData(form, "file", file);
  appendJson(form, "instructions", instructions, "application/json");
  return form.toBody();
}

/**
 * The default turns undefined into "{}", for which `JSON.stringify` would give no text at all.
 * Null stays "null".
 */
function appendJson(form: MultipartForm, name: string, value: unknown = {}, contentType?: string) {
  form.append(name, JSON.stringify(value), { contentType });
}

/** Adds a file to an upload. Its stream is read when the form is sent. */
function appendFileToFormData(
  form: MultipartForm,
  name: string,
  file: NormalizedFile | undefined,
): void {
  // A missing file becomes an empty object, so it fails the check below with the data type
  // "undefined".
  const { data, filename, contentType = "application/octet-stream", byteLength } = file ?? {};
  if (!(data instanceof Uint8Array) && !isStream(data)) {
    throw new ValidationError("Expected Buffer, Uint8Array, or ReadableStream for file data", {
      dataType: typeof data,
    });
  }
  form.append(name, data, { filename, contentType, byteLength });
}

function jsonBody(value: unknown): RequestBody | undefined {
  if (value === undefined) return undefined;
  // The length must be counted in bytes, not characters: the value "é" makes 3 characters of JSON
  // but 4 bytes.
  const content = Buffer.from(JSON.stringify(value));
  return { contentType: "application/json", pieces: [content], byteLength: content.length };
}
