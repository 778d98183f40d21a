/*
 * Compares the time from the start of a process until a new job sends its first agent frame with
 * the time that the same built program takes to list an empty store and exit. Each process gets a
 * home of its own, so no saved tasks add up.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { createInterface } from "node:readline";
import { compare } from "@kyr/test-kit/bench.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { buildHarnessProgram } from "../build.mjs";

const { program } = await buildHarnessProgram(temporaryFolder());
const folder = temporaryFolder();

function start(...args: string[]): ChildProcess {
  return spawn(process.execPath, [program, ...args], {
    env: { ...process.env, VELTRANE_HARNESS_HOME: temporaryFolder() },
    stdio: ["pipe", "pipe", "ignore"],
  });
}

await compare({
  name: "a new task until it is ready, against the program that ends at once",
  limit: 2,
  rounds: 15,
  async subject() {
    const task = ["--mode", "worker", "--job-id", "job", "--workdir", folder, "--create"];
    const child = start("run", ...task, "--title", "Bench");
    for await (const line of createInterface({ input: child.stdout! })) {
      if (line.startsWith('{"type":"agent"')) break;
    }
    // An orderly end may wait for work in progress, which would count towards the measured time.
    child.kill("SIGKILL");
  },
  baseline: () => once(start("sessions", "list"), "close"),
});
