/*
 * Times an abort request and the word frame that it sets off, once through a JobWorker and once
 * through a bare child process running the same script. Each side starts its next round only when
 * the current one has arrived in full, with `onWord` and `onLine` swapped for every wait.
 */
import { spawn } from "node:child_process";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { compare } from "@kyr/test-kit/bench.ts";
import { harnessCommand } from "./harness-bin.ts";
import { JobWorker } from "./job-worker.ts";

const WORDS = 2000;
const bin = join(import.meta.dirname, "../testing/streaming-agent.ts");

const worker = new JobWorker({ jobId: "job", workspaceRoot: process.cwd(), bin });
let onWord = () => {};
worker.onUpdate(() => onWord());
await worker.ready();

const { command, args } = harnessCommand(bin);
const plain = spawn(command, args, { stdio: ["pipe", "pipe", "inherit"] });
const lines = createInterface(plain.stdout);
let onLine = () => {};
lines.on("line", () => onLine());

/** Waits for so many lines. */
function linesArrived(count: number): Promise<void> {
  let missing = count;
  return new Promise((resolve) => {
    // Replaces the handler of the wait before, so only one wait can run at a time. With a count of
    // 2, the second line brings `missing` to 0.
    onLine = () => {
      if (--missing === 0) resolve();
    };
  });
}

// The three frames that the process sends at its start.
await linesArrived(3);

await compare({
  name: "a word from an agent process to the replica against plain lines through the same pipes",
  limit: 3,
  async subject() {
    for (let word = 0; word < WORDS; word++) {
      const arrived = new Promise<void>((resolve) => {
        onWord = resolve;
      });
      // The answer and the update are separate frames; waiting for both keeps a late one out of
      // the next round.
      await Promise.all([worker.abort(), arrived]);
    }
  },
  async baseline() {
    for (let word = 0; word < WORDS; word++) {
      // The response, and the frame with the word.
      const arrived = linesArrived(2);
      plain.stdin.write('{"id":"d4b1a8c2-3f7e-4c55-9d0a-6b1f2e8a7c90","type":"abort"}\n');
      await arrived;
    }
  },
});

plain.stdin.end();
await worker.dispose();
