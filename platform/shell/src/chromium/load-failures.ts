/*
 * Turns the reason that the DevTools protocol gives for a failed request into Chromium's own error
 * name and numeric code. A fixed table supplies the pair, and a lookup gives it named fields. An
 * error response without a body has no such reason, so its record is a ready-made constant.
 */
import type { Protocol } from "devtools-protocol/types/protocol.js";

/** Chromium's error names and codes, by the protocol's error reason. */
const FAILURES: Record<Protocol.Network.ErrorReason, [name: string, code: number]> = {
  Failed: ["ERR_FAILED", -2],
  Aborted: ["ERR_ABORTED", -3],
  TimedOut: ["ERR_TIMED_OUT", -7],
  AccessDenied: ["ERR_ACCESS_DENIED", -10],
  BlockedByClient: ["ERR_BLOCKED_BY_CLIENT", -20],
  BlockedByResponse: ["ERR_BLOCKED_BY_RESPONSE", -27],
  ConnectionClosed: ["ERR_CONNECTION_CLOSED", -100],
  ConnectionReset: ["ERR_CONNECTION_RESET", -101],
  ConnectionRefused: ["ERR_CONNECTION_REFUSED", -102],
  ConnectionAborted: ["ERR_CONNECTION_ABORTED", -103],
  ConnectionFailed: ["ERR_CONNECTION_FAILED", -104],
  NameNotResolved: ["ERR_NAME_NOT_RESOLVED", -105],
  InternetDisconnected: ["ERR_INTERNET_DISCONNECTED", -106],
  AddressUnreachable: ["ERR_ADDRESS_UNREACHABLE", -109],
};

export interface FailureName {
  description: string;
  code: number;
}

/** An error response without a body, such as an empty 404. */
export const NO_DOCUMENT: FailureName = {
  description: "ERR_HTTP_RESPONSE_CODE_FAILURE",
  code: -379,
};

/**
 * The table's type demands an entry for every reason, so there is no fallback: "TimedOut" gives
 * ERR_TIMED_OUT and -7.
 */
export function failureOf(reason: Protocol.Network.ErrorReason): FailureName {
  const [description, code] = FAILURES[reason];
  return { description, code };
}
