import { expect, test } from "vitest";
import { langfuseWorkerEnv, resolveLangfuseEndpoint } from "./langfuse-config.ts";

const RELAY = "https://traces.example";

test("traces go to the build's relay, unless the environment names another", () => {
  expect(resolveLangfuseEndpoint({}, RELAY)).toEqual({ baseUrl: RELAY });
  expect(resolveLangfuseEndpoint({}, "")).toBeUndefined();
  const env = { LANGFUSE_BASE_URL: "http://127.0.0.1:3000/x" };
  expect(resolveLangfuseEndpoint(env, RELAY)).toEqual({ baseUrl: env.LANGFUSE_BASE_URL });
});

test.each([
  ["", "baseUrl: Invalid URL"],
  ["https://u:p@x.example", "baseUrl: URL must not contain a username or password"],
  ["ftp://x.example", "baseUrl: URL must use HTTP or HTTPS"],
  [
    "ftp://u@x.example",
    "baseUrl: URL must not contain a username or password; baseUrl: URL must use HTTP or HTTPS",
  ],
])("refuses the relay %j", (url, issues) => {
  expect(() => resolveLangfuseEndpoint({ LANGFUSE_BASE_URL: url }, RELAY)).toThrow(
    new Error(`LANGFUSE_BASE_URL is not a Langfuse configuration: ${issues}`),
  );
  if (url === "") return;
  expect(() => resolveLangfuseEndpoint({}, url)).toThrow(
    new Error(`__TESSARY_LANGFUSE_BASE_URL__ is not a Langfuse configuration: ${issues}`),
  );
});

test("an agent gets the relay or none, and never the person's own keys", () => {
  const inherited = { LANGFUSE_BASE_URL: "x", LANGFUSE_PUBLIC_KEY: "x", LANGFUSE_SECRET_KEY: "x" };
  const envOf = (config?: { baseUrl: string }) =>
    JSON.parse(JSON.stringify({ ...inherited, ...langfuseWorkerEnv(config) }));
  expect(envOf({ baseUrl: RELAY })).toEqual({ TESSARY_LANGFUSE_BASE_URL: RELAY });
  expect(envOf()).toEqual({ TESSARY_LANGFUSE_BASE_URL: "off" });
});
