import type { IncomingMessage } from "node:http";
import type { z } from "zod";

/** One request, as the handler of its route sees it. */
export interface Call {
  request: IncomingMessage;
  url: URL;
  /** The named pieces of the path: `product` for the route "/account/:product/usage". */
  params: Readonly<Record<string, string>>;
}

export interface Reply {
  status: number;
  /** Takes the place of the standard reason phrase. Printable ASCII only. */
  statusText?: string;
  headers?: Readonly<Record<string, string | string[]>>;
  /** The whole body, or its pieces in the order in which they are sent. */
  body?: string | Uint8Array | AsyncIterable<string | Uint8Array>;
}

export type Method = "GET" | "POST" | "DELETE" | "OPTIONS";

export interface Route {
  method: Method;
  path: `/${string}`;
  handle(call: Call): Reply | Promise<Reply>;
}

/** Ends a call with an error reply, from anywhere under its handler. */
export class Refusal extends Error {
  readonly status: number;
  /** A short name for programs, such as "invalid_grant". */
  readonly code: string;
  readonly headers: Record<string, string>;

  constructor(status: number, code: string, message: string, headers = {}) {
    super(message);
    this.name = "Refusal";
    this.status = status;
    this.code = code;
    this.headers = headers;
  }
}

const MEGABYTE = 1024 * 1024;

export function json(value: unknown, status = 200, headers: Reply["headers"] = {}): Reply {
  return {
    status,
    headers: { "content-type": "application/json", "cache-control": "no-store", ...headers },
    body: JSON.stringify(value),
  };
}

/** The reply to a refused call, in the form that all but the AI gateway's callers expect. */
export function refusalReply({ status, code, message, headers }: Refusal): Reply {
  return json({ error: code, error_description: message, code }, status, headers);
}

async function readText(call: Call, limit = MEGABYTE): Promise<string> {
  return (await readBytes(call, limit)).toString("utf8");
}

/** Reads the whole body. Refuses one of more than `limit` bytes. */
export async function readBytes(call: Call, limit: number): Promise<Buffer<ArrayBuffer>> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of call.request as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size > limit) throw new Refusal(413, "too_large", "The request is too large.");
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

export async function readForm(call: Call): Promise<URLSearchParams> {
  return new URLSearchParams(await readText(call));
}

/** Reads a JSON body of the given form. Model requests may carry images, hence the generous limit. */
export async function readJson<Schema extends z.ZodType>(
  call: Call,
  schema: Schema,
): Promise<z.infer<Schema>> {
  const parsed = schema.safeParse(parseJson(await readText(call, 64 * MEGABYTE)));
  if (parsed.success) return parsed.data;
  const [issue] = parsed.error.issues;
  const place = issue?.path.length ? `${issue.path.join(".")}: ` : "";
  throw new Refusal(400, "invalid_request", `${place}${issue?.message ?? "malformed body"}`);
}

/** Parses the JSON of a request, or refuses it. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new Refusal(400, "invalid_request", "The body is not JSON.");
  }
}
