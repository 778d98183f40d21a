/*
 * Checks how the text of a server file becomes a record of servers, and which texts are refused.
 * The `read` helper wraps a servers value into a whole file's text, so its input passes through
 * JSON parsing too. Faults are recognised by their message, which has to begin with the source
 * passed in. The last test uses a real file to show that its path becomes that source.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { loadMcpConfig, parseMcpConfig } from "./config.ts";

const url = "https://mcp.example/";
const read = (servers: unknown) => parseMcpConfig(JSON.stringify({ servers }), "FILE");

test("reads the declared servers in their order, and earlier entries that are still served", () => {
  const earlier = { transport: "http", auth: "oauth", url };
  const { servers } = read({
    notes: { url, public: true },
    mail: { url },
    old: { ...earlier, headers: {} },
    program: { transport: "stdio", command: "x" },
    keyed: { ...earlier, headers: { "x-key": "1" } },
    odd: { ...earlier, public: true },
  });
  // Comparing pairs also checks the order. `old` is reduced to its url, while `program` (stdio),
  // `keyed` (a header is set) and `odd` (`public` is unknown to the earlier format) are dropped
  // without an error.
  expect(Object.entries(servers)).toEqual([
    ["notes", { url, public: true }],
    ["mail", { url }],
    ["old", { url }],
  ]);
  // With an ordinary prototype this would be the Object function, and an undeclared name would
  // seem to be a server.
  expect(servers.constructor).toBeUndefined();
});

test.each([
  ["{", /^FILE: not valid JSON — /],
  ["[]", /^FILE: top level must be a JSON object$/],
  [
    '{"servers":{},"a":1,"b":2}',
    /^FILE: unknown top-level key\(s\): a, b \(only "servers" is allowed\)$/,
  ],
  ['{"servers":null}', /^FILE: "servers" must be an object mapping/],
  ['{"servers":{"my_mail":{}}}', /^FILE: server name "my_mail" must match \/\^\[a-z0-9\]/],
  ['{"servers":{"Mail":{}}}', /^FILE: server name "Mail" must match/],
  ['{"servers":{"mail":[]}}', /^FILE: server "mail" must be an object$/],
  ['{"servers":{"mail":{"url":"x","key":1}}}', /^FILE: server "mail": unknown key\(s\): key \(an/],
  ['{"servers":{"mail":{}}}', /^FILE: server "mail" "url" must be a string$/],
  [
    '{"servers":{"mail":{"url":"http://a.example"}}}',
    /^FILE: server "mail": mcp: remote MCP endpoints must use https:/,
  ],
  [
    `{"servers":{"mail":{"url":"${url}","public":false}}}`,
    /^FILE: server "mail" "public" must be true when present \(got false\)$/,
  ],
])("refuses %s", (text, message) => {
  expect(() => parseMcpConfig(text, "FILE")).toThrow(message);
});

test("takes a missing file for no configuration, and names the file that is faulty", async () => {
  const file = join(temporaryFolder(), "mcp.json");
  expect(await loadMcpConfig(file)).toBeUndefined();
  await writeFile(file, "[]");
  await expect(loadMcpConfig(file)).rejects.toThrow(`${file}: top level must be`);
});
