/*
 * Drives the file-backed credential store on real files in temporary folders, checking the file
 * modes, the text written, the order of changes, the handling of locks and the wording of errors.
 * Tests either let the store create the folder or make it first to plant an auth file or a lock.
 * The lock tests fake only Date, so ages and deadlines can jump while sleeps and polling go on in
 * real time. The last test reaches the same store through the Anthropic key functions.
 */
import { execFile } from "node:child_process";
import {
  existsSync,
  readdirSync,
  readFileSync,
  statSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { promisify } from "node:util";
import type { Credential } from "@earendil-works/pi-ai";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { fileCredentialStore } from "./credential-store.ts";
import {
  clearAnthropicApiKey,
  EmptyAnthropicKeyError,
  storeAnthropicApiKey,
} from "./provider-logins.ts";

const key = (text: string): Credential => ({ type: "api_key", key: text });
const modeOf = (path: string) => (statSync(path).mode & 0o777).toString(8);
/**
 * The "secrets" folder does not exist yet, so a test that plants a file must create it first.
 */
const newAuthFile = () => join(temporaryFolder(), "secrets", "auth.json");

/** An auth file with a lock that another process took some time ago. */
async function lockedFor(milliseconds: number) {
  const authFile = newAuthFile();
  const lock = `${authFile}.lock`;
  await mkdir(dirname(authFile));
  writeFileSync(lock, "another process");
  const then = new Date(Date.now() - milliseconds);
  // The age of the lock comes from these file times, not from its text. A negative argument dates
  // it in the future.
  utimesSync(lock, then, then);
  return { authFile, lock, store: fileCredentialStore(authFile) };
}

test("a first credential creates the file for its owner alone, and leaves nothing else", async () => {
  const authFile = newAuthFile();
  const store = fileCredentialStore(authFile);
  expect(await store.read("anthropic")).toBeUndefined();
  expect(await store.list()).toEqual([]);
  // Deleting a missing entry takes the lock but returns before any write, so no auth file appears.
  await store.delete("anthropic");
  expect(existsSync(authFile)).toBe(false);

  await store.modify("anthropic", async () => key("k1"));
  expect([modeOf(dirname(authFile)), modeOf(authFile)]).toEqual(["700", "600"]);
  expect(readFileSync(authFile, "utf8")).toBe(
    '{\n  "anthropic": {\n    "type": "api_key",\n    "key": "k1"\n  }\n}\n',
  );
  expect(readdirSync(dirname(authFile))).toEqual(["auth.json"]);
});

test("keeps the fields and entries that it does not know, and rewrites nothing without a change", async () => {
  const authFile = newAuthFile();
  await mkdir(dirname(authFile));
  // The schema does not name accountId, yet the field must survive reading because the schema is
  // loose.
  const codex = { type: "oauth", access: "a", refresh: "r", expires: 1, accountId: "x" };
  const text = JSON.stringify({ openai: { type: "password" }, "openai-codex": codex });
  writeFileSync(authFile, text);
  const store = fileCredentialStore(authFile);

  // A change that returns undefined yields the current entry and skips the write. The planted JSON
  // is compact, so even a rewrite of equal data would show up as indentation.
  expect(await store.modify("openai-codex", async () => undefined)).toEqual(codex);
  expect(readFileSync(authFile, "utf8")).toBe(text);
  // Listing parses each entry, so one malformed provider fails it, while the changes below get
  // past that entry and keep it.
  await expect(store.list()).rejects.toThrow(`${authFile}: the "openai" credential is malformed`);

  await store.modify("anthropic", async () => key("k"));
  await store.delete("openai-codex");
  expect(JSON.parse(readFileSync(authFile, "utf8"))).toEqual({
    openai: { type: "password" },
    anthropic: key("k"),
  });
});

test("changes of one file follow each other, in this process and across processes", async () => {
  const authFile = newAuthFile();
  const stores = [fileCredentialStore(authFile), fileCredentialStore(authFile)];
  const append = (text: string) => async (current: Credential | undefined) => {
    // The pause lies between reading and writing, so overlapping changes would lose letters.
    await sleep(20);
    return key((current?.type === "api_key" ? (current.key ?? "") : "") + text);
  };
  // Both stores share one queue per resolved path, which keeps the order of the calls and gives
  // "abcd".
  await Promise.all(["a", "b", "c", "d"].map((t, i) => stores[i % 2]?.modify("openai", append(t))));
  expect(await stores[0]?.read("openai")).toEqual(key("abcd"));

  const module = new URL("./credential-store.ts", import.meta.url).href;
  // Separate processes share no queue, only the lock file. Three writers adding 20 each must leave
  // exactly 60 "x".
  const script = `
    const { fileCredentialStore } = await import(${JSON.stringify(module)});
    const store = fileCredentialStore(${JSON.stringify(authFile)});
    const addOne = async ({ key }) => ({ type: "api_key", key: key + "x" });
    for (let i = 0; i < 20; i++) await store.modify("openai", addOne);`;
  const run = promisify(execFile);
  const writer = () => run(process.execPath, ["--input-type=module", "--eval", script]);
  await Promise.all([writer(), writer(), writer()]);
  expect(await stores[0]?.read("openai")).toEqual(key(`abcd${"x".repeat(60)}`));
});

test("waits for a lock in use and takes over one that is abandoned", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  // One second short of the 120-second limit, so the lock still counts as in use.
  const held = await lockedFor(119_000);
  const write = held.store.modify("openai", async () => key("late"));
  await sleep(300);
  expect(existsSync(held.authFile)).toBe(false);
  // Brings the age to 121 seconds, past the limit, while the waiting writer stays well within its
  // own 30 seconds.
  vi.setSystemTime(Date.now() + 2000);
  await write;
  expect(await held.store.read("openai")).toEqual(key("late"));

  const abandoned = await lockedFor(121_000);
  await abandoned.store.modify("openai", async () => key("k"));
  expect(readdirSync(dirname(abandoned.authFile))).toEqual(["auth.json"]);
});

test("gives up after half a minute, or when the caller does", async () => {
  // Dated ahead, the lock doesn't count as abandoned while the clock is wound forward.
  const { authFile, lock, store } = await lockedFor(-86_400_000);
  const leaving = new AbortController();
  const left = store.modify("openai", async () => key("k"), { signal: leaving.signal });
  setTimeout(() => leaving.abort(new Error("left")), 50);
  await expect(left).rejects.toThrow("left");

  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() });
  const waiting = store.modify("openai", async () => key("k"));
  // One step of 31 seconds already exceeds the 30-second wait, so the test need not last that
  // long.
  const winding = setInterval(() => vi.setSystemTime(Date.now() + 31_000), 50);
  onTestFinished(() => clearInterval(winding));
  const message = `${authFile}: another process has held ${lock} for over 30s`;
  await expect(waiting)
    .rejects.toThrow(message)
    .finally(() => vi.useRealTimers());
  expect(existsSync(authFile)).toBe(false);
});

test("leaves the lock of another process that took it over meanwhile", async () => {
  const authFile = newAuthFile();
  await fileCredentialStore(authFile).modify("openai", async () => {
    // The callback runs while the store holds the lock, so this replaces the owner's text before
    // the release.
    writeFileSync(`${authFile}.lock`, "another process");
    return key("k");
  });
  expect(readFileSync(`${authFile}.lock`, "utf8")).toBe("another process");
});

test("an error about a damaged file never quotes a key", async () => {
  const authFile = newAuthFile();
  await mkdir(dirname(authFile));
  // The unquoted key makes the JSON invalid, and a parser's own message may quote the text around
  // the fault.
  writeFileSync(authFile, '{"anthropic":{"type":"api_key","key":sk-hidden-1234}}');
  const error = await fileCredentialStore(authFile)
    .read("anthropic")
    .catch((reason: unknown) => reason);
  expect(error).toBeInstanceOf(SyntaxError);
  expect(String(error)).toContain(authFile);
  expect(String(error)).not.toMatch(/hidden|sk-/);
});

test("stores an Anthropic key without its blanks, and shows why that failed", async () => {
  const authFile = newAuthFile();
  const store = fileCredentialStore(authFile);
  await expect(storeAnthropicApiKey({ authFile, apiKey: "  " })).rejects.toThrow(
    EmptyAnthropicKeyError,
  );
  await storeAnthropicApiKey({ authFile, apiKey: " sk-1\n" });
  expect(await store.read("anthropic")).toEqual(key("sk-1"));
  await clearAnthropicApiKey({ authFile });
  expect(await store.list()).toEqual([]);

  // An array is valid JSON but not a record of providers, so reading the entries fails before
  // anything is written.
  writeFileSync(authFile, "[]");
  await expect(storeAnthropicApiKey({ authFile, apiKey: "sk-2" })).rejects.toThrow(
    `${authFile} is not a credential file`,
  );
});
