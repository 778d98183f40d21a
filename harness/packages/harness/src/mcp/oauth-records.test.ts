/*
 * Exercises the sign-in records on real files in temporary folders: their content and permissions,
 * the handling of malformed ones, and the lock that a sign-out has to wait for.
 */
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import {
  lockMcpOAuthRecord,
  mcpOAuthDir,
  mcpOAuthFile,
  readMcpOAuthRecord,
  signOutOfMcpServer,
  usableMcpOAuthRecord,
  writeMcpOAuthRecord,
} from "./oauth-records.ts";

const record = {
  serverUrl: "https://mcp.example/",
  signInId: "1",
  client: { client_id: "app" },
  tokens: { access_token: "secret", token_type: "Bearer" },
};

test("keeps a record for its owner alone", () => {
  const dir = mcpOAuthDir(temporaryFolder());
  expect(readMcpOAuthRecord(dir, "mail")).toBeUndefined();
  // The cast gets the extra key past the type checker; parsing with the schema then strips it
  // before the file is written.
  writeMcpOAuthRecord(dir, "mail", { ...record, note: "dropped" } as typeof record);
  expect(readMcpOAuthRecord(dir, "mail")).toEqual(record);
  const text = readFileSync(join(dir, "mail.json"), "utf8");
  expect(text).toBe(`${JSON.stringify(record, null, 2)}\n`);
  expect([dir, join(dir, "mail.json")].map((path) => statSync(path).mode & 0o777)).toEqual([
    0o700, 0o600,
  ]);
  // Nothing else may be left beside the record after writing.
  expect(readdirSync(dir)).toEqual(["mail.json"]);
  expect(() => mcpOAuthFile(dir, "../auth")).toThrow('"../auth" is not an MCP server name');
});

// The first text is not JSON, the second breaks the schema. Reading throws for both, but the
// tolerant reader turns them into undefined.
test.each(["{", '{"serverUrl":1}'])("takes the record %s for no sign-in", (text) => {
  const dir = temporaryFolder();
  writeFileSync(join(dir, "mail.json"), text);
  expect(() => readMcpOAuthRecord(dir, "mail")).toThrow();
  expect(usableMcpOAuthRecord(dir, "mail")).toBeUndefined();
});

test("signs out only when no other process is renewing the tokens", async () => {
  const dir = temporaryFolder();
  // Without a record there is nothing to lock, and removing the absent file is no error.
  await signOutOfMcpServer(dir, "mail");
  writeMcpOAuthRecord(dir, "mail", record);
  const release = await lockMcpOAuthRecord(dir, "mail");
  const signedOut = signOutOfMcpServer(dir, "mail");
  // Gives the sign-out time to reach the held lock; had it ignored the lock, the file would be
  // gone by now.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(existsSync(join(dir, "mail.json"))).toBe(true);
  await release();
  await signedOut;
  // An empty folder shows that the lock file was removed as well as the record.
  expect(readdirSync(dir)).toEqual([]);
});
