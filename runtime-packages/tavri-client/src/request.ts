import type { IncomingHttpHeaders } from "node:http";
import type { VeltraneError } from "./errors.ts";

/** What an operation asks of the service. */
export interface RequestConfig {
  method: "GET" | "POST" | "DELETE";
  /** The path below the base URL; it begins with "/". */
  endpoint: string;
  /** See `prepareRequestBody` for what becomes of it. */
  data?: unknown;
  headers?: Readonly<Record<string, string>>;
}

/** The form in which an operation wants the reply's body. */
export type ResponseType = "json" | "bytes" | "text";

export interface ClientResponse {
  /** In the form asked for; undefined when a JSON reply is empty. */
  data: unknown;
  status: number;
  statusText: string;
  /** By lower-case names. */
  headers: IncomingHttpHeaders;
}

/** Whose credentials a request needs, and who is paid for it. */
export type ClientProduct = "processor" | "extraction";

/** What a request will cost, as far as that is known before it is sent. */
export interface MeterInfo {
  endpoint: string;
  method: RequestConfig["method"];
  product: ClientProduct;
  fileBytes: number;
  /** How thoroughly documents are read, when the request says so. */
  mode?: string;
}

export interface AttemptInfo extends MeterInfo {
  baseUrl: string;
  data: unknown;
  /** 1, or 2 after a refresh of the token. */
  attempt: number;
  durationMs: number;
}

/** A reply of any status, or why there was none. */
export type AttemptOutcome = ClientResponse | { error: VeltraneError };
