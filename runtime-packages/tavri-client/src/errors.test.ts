/*
 * Pins down how the client's errors present themselves: as text, as a record for logs, in their
 * stack and after wrapping. The cases build errors directly and need no service.
 */
import { expect, test } from "vitest";
import {
  APIError,
  AuthenticationError,
  NetworkError,
  ValidationError,
  VeltraneError,
} from "./errors.ts";

// The default code is left out of the text, and so is a status of 0. An authentication error has
// status 401 unless told otherwise.
test.each([
  [new VeltraneError("No."), "VeltraneError: No."],
  [new ValidationError("No."), "ValidationError: No. (VALIDATION_ERROR)"],
  [new APIError("No.", 500), "APIError: No. (API_ERROR) [HTTP 500]"],
  [new APIError("No.", 0), "APIError: No. (API_ERROR)"],
  [new AuthenticationError("No."), "AuthenticationError: No. (AUTHENTICATION_ERROR) [HTTP 401]"],
  [new NetworkError("No."), "NetworkError: No. (NETWORK_ERROR)"],
])("%s", (error, text) => {
  expect(error.toString()).toBe(text);
  expect(error).toBeInstanceOf(VeltraneError);
});

test("an error's record for logs", () => {
  const error = new APIError("No.", 0, { page: 3 });
  // Comparing entries also fixes their order. The status 0, which the text omits, is kept here.
  expect(Object.entries(error.toJSON())).toEqual([
    ["name", "APIError"],
    ["message", "No."],
    ["code", "API_ERROR"],
    ["details", { page: 3 }],
    ["statusCode", 0],
    ["stack", error.stack],
  ]);
});

test("the stack begins where the error was made", () => {
  function refuse() {
    return new ValidationError("No.");
  }
  // The constructors are cut from the trace, so its first frame is the function that made the
  // error.
  expect(refuse().stack).toMatch(/^ValidationError: No\.\n\s+at refuse /);
});

test("wrapping keeps the client's own errors and describes all others", () => {
  const own = new ValidationError("No.");
  expect(VeltraneError.wrap(own, "Signing failed")).toBe(own);

  const foreign = new RangeError("too long");
  expect(VeltraneError.wrap(foreign, "Signing failed")).toMatchObject({
    message: "Signing failed: too long",
    code: "WRAPPED_ERROR",
    details: { originalError: "RangeError", originalMessage: "too long", stack: foreign.stack },
  });
  // An empty message adds no prefix to an Error's text, but for other thrown values it replaces
  // the default text, as the last line shows.
  expect(VeltraneError.wrap(foreign, "").message).toBe("too long");

  expect(VeltraneError.wrap("gone")).toMatchObject({
    message: "An unknown error occurred",
    code: "UNKNOWN_ERROR",
    details: { originalError: "gone" },
  });
  expect(VeltraneError.wrap("gone", "").message).toBe("");
});
