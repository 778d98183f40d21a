/*
 * Runs request log hooks against temporary folders and reads back the JSON lines they leave. The
 * first test sends real requests through a client to local services. The others call a hook
 * directly with variations of `attempt` and `reply`, through `lineFor` or `recordFor` where the
 * content of the line matters. Files are read right after the call without waiting, so a hook has
 * to write synchronously.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { Readable } from "node:stream";
import { startTestServices } from "@kyr/local-services/testing/services.ts";
import { tokensOf } from "@kyr/local-services/testing/visitor.ts";
import { VeltraneClient } from "@kyr/tavri-client/client.ts";
import { NetworkError } from "@kyr/tavri-client/errors.ts";
import type { AttemptInfo, AttemptOutcome } from "@kyr/tavri-client/request.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test, vi } from "vitest";
import { createTavriRequestLog } from "./request-log.ts";

const attempt: AttemptInfo = {
  endpoint: "/build",
  method: "POST",
  product: "processor",
  baseUrl: "https://api.tavri.example",
  data: undefined,
  fileBytes: 0,
  attempt: 1,
  durationMs: 12,
};
const reply = { status: 200, statusText: "OK", headers: {}, data: undefined };

/** The one line that a hook writes about an attempt. */
function lineFor(info: Partial<AttemptInfo>, outcome: Partial<AttemptOutcome> = {}): string {
  const dir = temporaryFolder();
  const log = createTavriRequestLog({ env: {}, dir });
  // An outcome with an error gets none of the reply's fields, as an attempt without a reply has no
  // status.
  const whole = "error" in outcome ? outcome : { ...reply, ...outcome };
  log({ ...attempt, ...info }, whole as AttemptOutcome);
  const text = readFileSync(join(dir, "no-session.jsonl"), "utf8");
  // The first line break must be the last character, since one inside a record would split it in
  // two.
  expect(text.indexOf("\n")).toBe(text.length - 1);
  return text.slice(0, -1);
}

const recordFor = (...about: Parameters<typeof lineFor>) => JSON.parse(lineFor(...about));

test("a client's requests and their replies can be read afterwards, without secrets", async () => {
  const services = await startTestServices();
  const { access_token } = await tokensOf(services.origin);
  const home = temporaryFolder();
  const env = { VELTRANE_HARNESS_HOME: home, VELTRANE_SESSION_ID: "s1" };
  const now = () => new Date("2026-01-02T03:04:05.678Z");
  const client = new VeltraneClient({
    apiKey: access_token,
    baseUrl: services.origin,
    requestLog: createTavriRequestLog({ env, now }),
  });
  const { token } = (await client.createToken({ name: "scanner" })) as { token: string };
  // The refusal is expected; it supplies the second line of the log.
  await client.deleteToken("unknown").catch(() => {});

  const folder = join(home, "state", "tavri-log");
  const text = readFileSync(join(folder, "s1.jsonl"), "utf8");
  const [made, refused] = text
    .trimEnd()
    .split("\n")
    .map((line) => JSON.parse(line));
  // Comparing entries instead of an object also pins the order of the fields.
  expect(Object.entries(made)).toEqual([
    ["at", "2026-01-02T03:04:05.678Z"],
    ["session", "s1"],
    ["pid", process.pid],
    ["method", "POST"],
    ["endpoint", "/tokens"],
    ["baseUrl", services.origin],
    ["product", "processor"],
    ["fileBytes", 0],
    ["attempt", 1],
    ["durationMs", expect.any(Number)],
    ["ok", true],
    ["status", 201],
    ["statusText", "Created"],
    ["headers", { "x-request-id": expect.any(String), "content-type": expect.any(String) }],
    ["request", '{"name":"scanner"}'],
    ["response", expect.stringContaining('"token":"[REDACTED]"')],
  ]);
  // A 404 is still a reply, so it is logged with its status and without `error`.
  expect(refused).toMatchObject({ ok: false, status: 404, request: '{"id":"unknown"}' });
  expect(refused).not.toHaveProperty("error");
  expect(text).not.toContain(token);
  expect(text).not.toContain(access_token);

  // The mask strips the file type bits and leaves the permissions, which here admit only the
  // owner.
  expect(statSync(folder).mode & 0o777).toBe(0o700);
  expect(statSync(join(folder, "s1.jsonl")).mode & 0o777).toBe(0o600);
});

test("files are logged by their size, passwords not at all", () => {
  const file = { data: Readable.from("text"), filename: "a.pdf", byteLength: 4 };
  const instructions = { output: { type: "pdf", user_password: "geheim", owner_password: null } };
  // The map is logged as an object and the stream as a placeholder. A password of null stays null,
  // which shows that none was set.
  const record = recordFor(
    { data: { files: new Map([["asset_0", file]]), instructions } },
    { data: Buffer.from("%PDF") },
  );
  // `request` is JSON text inside the JSON record, hence the second parse.
  expect(JSON.parse(record.request)).toEqual({
    files: { asset_0: { data: "<stream>", filename: "a.pdf", byteLength: 4 } },
    instructions: { output: { type: "pdf", user_password: "[REDACTED]", owner_password: null } },
  });
  expect(JSON.parse(record.response)).toBe("<4 bytes>");
});

test("an attempt without a reply is logged with its error", () => {
  // The message is one character over the limit of 4000. The code passed here ends up in
  // `details`, while the record's `code` is the error's own.
  const error = new NetworkError("m".repeat(4001), { code: "ETIMEDOUT", apiKey: "geheim" });
  const record = recordFor({ mode: "fast" }, { error });
  expect(record).toMatchObject({
    mode: "fast",
    ok: false,
    error: {
      name: "NetworkError",
      message: `${"m".repeat(4000)}…[truncated 1 chars]`,
      code: "NETWORK_ERROR",
      details: '{"code":"ETIMEDOUT","apiKey":"[REDACTED]"}',
    },
  });
  expect(record).not.toHaveProperty("status");
});

test("long values and lines are cut, and what can't be written says why", () => {
  // With its two quotes the serialized text has 4001 characters, so just the closing quote is cut
  // off.
  const text = "t".repeat(3999);
  expect(recordFor({ data: text }).request).toBe(`"${text}…[truncated 1 chars]`);
  expect(recordFor({}, { headers: { "retry-after": "9".repeat(201) } }).headers).toEqual({
    "retry-after": `${"9".repeat(200)}…[truncated 1 chars]`,
  });

  // Each field is cut to 4000 characters, nearly all quotes and backslashes. Escaping them again
  // in the record doubles them, so two fields of about 8000 push the line over its own limit of
  // 16,000.
  const line = lineFor({ data: '"'.repeat(4000) }, { data: '"'.repeat(4000) });
  expect(line.slice(16_000)).toMatch(/^…\[truncated \d+ chars\]$/);

  const loop: Record<string, unknown> = {};
  // A cycle makes serializing fail; the reason then takes the value's place and the record is
  // still written.
  loop.self = loop;
  expect(recordFor({ data: loop }).request).toMatch(/^<unserializable: .+>$/);
});

// An id with a separator could lead out of the log folder, so such ids share the fallback name
// with empty and absent ones.
test.each(["../x", "a/b", "a\\b", "", undefined])("no file is named after session %o", (id) => {
  const dir = temporaryFolder();
  createTavriRequestLog({ env: { VELTRANE_SESSION_ID: id }, dir })(attempt, reply);
  expect(readdirSync(dir)).toEqual(["no-session.jsonl"]);
});

test('only "off" switches the log off', () => {
  const dir = join(temporaryFolder(), "log");
  createTavriRequestLog({ env: { VELTRANE_TAVRI_LOG: "off" } })(attempt, reply);
  createTavriRequestLog({ env: { VELTRANE_TAVRI_LOG: "off" }, dir })(attempt, reply);
  expect(existsSync(dir)).toBe(false);
  // The value is compared exactly, so capitals leave the log on.
  createTavriRequestLog({ env: { VELTRANE_TAVRI_LOG: "OFF" }, dir })(attempt, reply);
  expect(existsSync(dir)).toBe(true);
});

test("a log that was open to others is closed to them", () => {
  const dir = join(temporaryFolder(), "log");
  mkdirSync(dir);
  // The folder exists beforehand, and a mode given to `mkdir` affects new folders only, so the
  // hook has to tighten this one itself.
  chmodSync(dir, 0o755);
  createTavriRequestLog({ env: {}, dir })(attempt, reply);
  expect(statSync(dir).mode & 0o777).toBe(0o700);
});

test("a log that can't be written is reported once by each hook", () => {
  // A plain file stands where the parent folder should be, so the log folder can't be created.
  const file = join(temporaryFolder(), "file");
  writeFileSync(file, "");
  const report = vi.spyOn(console, "error").mockReturnValue();
  const log = createTavriRequestLog({ env: {}, dir: join(file, "log") });
  // Neither call may throw, as a failing log must not fail the request it describes.
  log(attempt, reply);
  log(attempt, reply);
  expect(report).toHaveBeenCalledExactlyOnceWith(
    expect.stringMatching(/^\[tavri-request-log\] could not record a Tavri request: /),
  );
  // A new hook reports again, so the memory of having reported belongs to the hook, not to the
  // module.
  createTavriRequestLog({ env: {}, dir: join(file, "log") })(attempt, reply);
  expect(report).toHaveBeenCalledTimes(2);
  report.mockRestore();
});
