/*
 * Tests when a job's lock is refused, waited for or taken over. A shell plays the app and a Node
 * process under it holds the lock, so the app can die before the holder. The delays are chosen
 * against the waits in `lockSession`: 1 s at first, then up to 9 s unless the holder's app still
 * runs.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test } from "vitest";
import { fillDisk } from "../testing/full-disk.ts";
import { lockSession, SessionInUseError } from "./session-lock.ts";

const HOLD = `
  const { lockSession } = await import(process.argv[1]);
  await lockSession(process.argv[2]);
  console.log("held");
  process.stdin.resume().on("end", () => setTimeout(process.exit, 2500));
`;

/** Has an app start a process that holds the lock, also for a while after its input has ended. */
async function holdElsewhere(sessionPath: string) {
  const lockModule = import.meta.resolve("./session-lock.ts");
  const holder = [process.execPath, "--input-type=module", "-e", HOLD, lockModule, sessionPath];
  // The trailing `exit` keeps the shell from replacing itself with Node, so the shell stays the
  // holder's parent.
  const app = spawn("sh", ["-c", '"$0" "$@"; exit', ...holder], {
    stdio: ["pipe", "pipe", "inherit"],
  });
  onTestFinished(() => void app.stdin.destroy());
  await once(app.stdout, "data");
  return app;
}

test("a job that another running app has open is refused long before that app lets go of it", async () => {
  const path = join(temporaryFolder(), "job.jsonl");
  const app = await holdElsewhere(path);
  // The holder would be gone after about 6.5 s, so a lock that waited the full 9 s would succeed
  // and fail this test.
  setTimeout(() => app.stdin.end(), 4000);
  await expect(lockSession(path)).rejects.toThrow(SessionInUseError);
});

test("a job is waited for while the process of a crashed app still ends", async () => {
  const path = join(temporaryFolder(), "job.jsonl");
  const app = await holdElsewhere(path);
  // The holder's input ends with the shell; it exits 2.5 s later, past the first wait but within
  // the second.
  app.kill("SIGKILL");
  await once(app, "exit");
  await (await lockSession(path))();
});

test.each([
  ["empty, as a power failure leaves it", ""],
  ["held by an id that another program has now", `${process.pid}\n${process.ppid}\n`],
])("a lock from before the machine's last start is no longer held: %s", async (_, owner) => {
  const path = join(temporaryFolder(), "job.jsonl");
  writeFileSync(`${path}.lock`, owner);
  utimesSync(`${path}.lock`, 0, 0);
  await (await lockSession(path))();
});

test("a full disk keeps nobody from opening a job, unless another app has it open", async () => {
  const path = join(temporaryFolder(), "job.jsonl");
  // This fails writes in the test's own process only; the holder started below can still write its
  // lock.
  fillDisk();
  await (await lockSession(path))();
  await holdElsewhere(path);
  await expect(lockSession(path)).rejects.toThrow(SessionInUseError);
});
