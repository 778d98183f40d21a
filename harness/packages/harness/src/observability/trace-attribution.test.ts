/*
 * Checks that labels written as environment variables come back as the attribution a tracer uses.
 * The first test feeds the output of traceAttributionEnv into resolveTraceAttribution, so a change
 * to one side that the other doesn't follow fails there. The later tests build the environment by
 * hand to reach defaults and refusals.
 */
import { expect, test } from "vitest";
import { resolveTraceAttribution, traceAttributionEnv } from "./trace-attribution.ts";

const appInfo = { version: "1.2.3", packaged: true, platform: "darwin" };

test("labels follow the sign-in, and read back as they were written", () => {
  const identity = { subject: "u1", organizationId: "o1", email: "Anna@Example.com" };
  const env = traceAttributionEnv({ status: { identity }, appInfo });
  expect(env.TESSARY_TRACE_ACCOUNT_EMAIL).toBe("Anna@Example.com");
  // The exact text also pins the key order, as JSON.stringify keeps insertion order.
  expect(env.LANGFUSE_TRACE_METADATA).toBe(
    '{"appVersion":"1.2.3","buildEnv":"production","platform":"darwin","tavriOrganizationId":"o1"}',
  );
  expect(resolveTraceAttribution(env)).toEqual({
    environment: "production",
    userId: "u1",
    metadata: JSON.parse(env.LANGFUSE_TRACE_METADATA),
    release: "1.2.3",
    tags: ["platform:darwin", "org:o1"],
  });

  const signedOut = traceAttributionEnv({ status: {}, appInfo: { ...appInfo, packaged: false } });
  // Signed out, these keys must hold undefined, as that is what removes a variable set by an
  // earlier sign-in.
  expect(signedOut).toMatchObject({
    TESSARY_TRACE_ACCOUNT_EMAIL: undefined,
    LANGFUSE_USER_ID: undefined,
  });
  expect(resolveTraceAttribution(signedOut)).toEqual({
    environment: "development",
    metadata: { appVersion: "1.2.3", buildEnv: "development", platform: "darwin" },
    release: "1.2.3",
    tags: ["platform:darwin"],
  });
});

test("traces of the maker's employees are labelled as internal in every build", () => {
  // The address is lowercased before its ending is compared, so capitals still match.
  const status = { identity: { email: "DEV@TESSARY.EXAMPLE" } };
  const env = traceAttributionEnv({ status, appInfo });
  expect(env.LANGFUSE_TRACING_ENVIRONMENT).toBe("internal");
  expect(JSON.parse(env.LANGFUSE_TRACE_METADATA).buildEnv).toBe("production");
});

test("an environment without labels has the defaults", () => {
  // Empty metadata and user ids count as absent, but an empty environment name doesn't: its
  // default applies to undefined alone.
  expect(resolveTraceAttribution({ LANGFUSE_TRACE_METADATA: "", LANGFUSE_USER_ID: "" })).toEqual({
    environment: "development",
    metadata: {},
  });
  const env = { LANGFUSE_TRACING_ENVIRONMENT: "staging_2" };
  expect(resolveTraceAttribution(env).environment).toBe("staging_2");
});

test.each(["langfuse-dev", "Prod", ""])("refuses the environment name %j", (name) => {
  expect(() => resolveTraceAttribution({ LANGFUSE_TRACING_ENVIRONMENT: name })).toThrow(
    `LANGFUSE_TRACING_ENVIRONMENT "${name}" is not a Langfuse environment name: lowercase letters, digits, - and _ only, not starting with langfuse`,
  );
});

// The first text fails in parsing, the other two in the schema, which takes neither arrays nor
// nested objects.
test.each([
  ["{", "LANGFUSE_TRACE_METADATA is not valid JSON: "],
  ["[]", "LANGFUSE_TRACE_METADATA must be a JSON object of strings, numbers and booleans"],
  ['{"a":{}}', "LANGFUSE_TRACE_METADATA must be a JSON object of strings, numbers and booleans"],
])("refuses the metadata %s", (text, message) => {
  expect(() => resolveTraceAttribution({ LANGFUSE_TRACE_METADATA: text })).toThrow(message);
});
