/*
 * Redacts one value that mixes secret names, nesting, an error and a repeated object, and compares
 * the whole copy.
 */
import { expect, test } from "vitest";
import { redact } from "./logging.ts";

test("leaves out what may be secret, at any depth", () => {
  // The second mention comes out redacted although there is no cycle, because `redact` remembers
  // each object it has met, not just its ancestors.
  const shared = { name: "n" };
  const value = {
    accessToken: "s1",
    Authorization: "s2",
    clientSecret: "s7",
    responseBody: ["s3"],
    list: [{ refresh_token: "s4", status: 400 }, null, 5n],
    error: Object.assign(new TypeError("why"), { token: "s5" }),
    call: () => "s6",
    shared,
    again: shared,
  };
  expect(redact(value)).toEqual({
    accessToken: "[REDACTED]",
    Authorization: "[REDACTED]",
    clientSecret: "[REDACTED]",
    responseBody: "[REDACTED]",
    list: [{ refresh_token: "[REDACTED]", status: 400 }, null, "5"],
    error: { name: "TypeError", message: "why" },
    call: "[REDACTED]",
    shared: { name: "n" },
    again: "[REDACTED]",
  });
});
