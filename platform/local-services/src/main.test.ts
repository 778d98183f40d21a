/*
 * Checks that processes given one data folder act as one server whose state outlasts them. The
 * first test forks main.ts twice and kills one child to see the other answer with the same token.
 * The second runs the services inside the test process, closes them and starts again on the files
 * left behind.
 */
import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import { readdirSync, statSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test } from "vitest";
import { startLocalServices } from "./start.ts";
import { tokensOf } from "./testing/visitor.ts";

const MAIN = join(import.meta.dirname, "main.ts");

/**
 * The origin is the first output, so this resolves once the child has announced it.
 */
async function startProcess(dataFolder: string) {
  const child = fork(MAIN, ["--data", dataFolder], { silent: true, execPath: process.execPath });
  onTestFinished(() => void child.kill("SIGKILL"));
  const [line] = await once(child.stdout!, "data");
  return { child, origin: String(line).trim() };
}

const ended = (child: ChildProcess) => once(child, "exit");
const accountStatus = async (origin: string, token: string) =>
  (await fetch(`${origin}/account/info`, { headers: { authorization: `Bearer ${token}` } })).status;

test("several apps share one server, and another process takes over when it is killed", async () => {
  const folder = temporaryFolder();
  const first = await startProcess(folder);
  const second = await startProcess(folder);
  expect(second.origin).toBe(first.origin);
  const { access_token } = await tokensOf(first.origin);

  first.child.kill("SIGKILL");
  await ended(first.child);
  // The waiting process retries every 250 ms, so a refused connection counts as "no answer" and
  // the poll goes on.
  await expect
    .poll(() => accountStatus(first.origin, access_token).catch(() => "no answer"))
    .toBe(200);

  // The program that started it goes away.
  second.child.disconnect();
  // Code 0 without a signal means that it ended through its own disconnect handler.
  expect(await ended(second.child)).toEqual([0, null]);
  await expect(fetch(first.origin)).rejects.toThrow();
});

test("address, accounts and sign-ins survive a restart, in files that only the person can read", async () => {
  const folder = join(temporaryFolder(), "data");
  const first = await startLocalServices({ dataFolder: folder });
  const { access_token } = await tokensOf(first.origin);
  await expect(startLocalServices({ dataFolder: folder })).rejects.toMatchObject({
    name: "AlreadyRunningError",
    origin: first.origin,
  });
  await first.close();

  expect(readdirSync(folder).sort()).toEqual(["address.json", "state.json"]);
  const modes = [folder, ...readdirSync(folder).map((name) => join(folder, name))].map(
    (path) => statSync(path).mode & 0o777,
  );
  // The folder's mode comes first, then those of its two files.
  expect(modes).toEqual([0o700, 0o600, 0o600]);

  const second = await startLocalServices({ dataFolder: folder });
  onTestFinished(() => second.close());
  expect(second.origin).toBe(first.origin);
  expect(await accountStatus(second.origin, access_token)).toBe(200);
});
