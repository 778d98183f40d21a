/*
 * Pins down which options the client's constructor refuses and with what message, and that it
 * accepts usable ones without calling them. The cases go through `VeltraneClient` itself, so they
 * also show that the constructor does the validation.
 */
import { expect, test } from "vitest";
import { VeltraneClient } from "./client.ts";
import type { ClientOptions } from "./client-options.ts";
import { ValidationError } from "./errors.ts";

const credentialProvider = {
  token: async () => "token",
  invalidate: async () => {},
  canRefresh: () => false,
};
const exclusive = "credentialProvider is mutually exclusive with apiKey/extractApiKey";
const badBaseUrl = "Base URL must be a string";

// Rows with two problems fix the order of the checks: a provider beside a key is reported before a
// bad base URL.
test.each([
  [undefined, "Client options are required"],
  [{ credentialProvider, apiKey: "key" }, exclusive],
  [{ credentialProvider, extractApiKey: "key", baseUrl: 5 }, exclusive],
  [{ credentialProvider, baseUrl: 5 }, badBaseUrl],
  [{}, "API key is required"],
  [{ apiKey: "" }, "API key is required"],
  [{ apiKey: 5 }, "API key must be a string or a function that returns a Promise<string>"],
  [{ apiKey: "key", baseUrl: 5 }, badBaseUrl],
  [
    { apiKey: "key", extractApiKey: 5 },
    "Extract API key must be a string or a function that returns a Promise<string>",
  ],
  [{ apiKey: "key", extractApiKey: "" }, "Extract API key must not be an empty string"],
])("refuses %o", (options, message) => {
  expect(() => new VeltraneClient(options as ClientOptions)).toThrow(new ValidationError(message));
});

test("takes keys, functions and providers without calling them", () => {
  // Throws as soon as it is called, so the test passes only if the constructors leave keys and
  // tokens alone.
  const unused = () => {
    throw new Error("called too early");
  };
  new VeltraneClient({ apiKey: unused, extractApiKey: unused, baseUrl: "http://localhost" });
  new VeltraneClient({ credentialProvider: { ...credentialProvider, token: unused } });
});
