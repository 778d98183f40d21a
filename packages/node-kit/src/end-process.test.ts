/*
 * Starts a second Node process whose `open` on a pipe can't finish, and checks that `endProcess`
 * ends it all the same, after its exit listeners.
 */
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";

test("a process ends although one of its calls to the disk never returns", async () => {
  // Opening a pipe that nobody writes to lasts for ever, as a call on a lost network folder does.
  const pipe = join(temporaryFolder(), "pipe");
  execFileSync("mkfifo", [pipe]);
  const script = `
    import { open } from "node:fs/promises";
    import { endProcess } from ${JSON.stringify(join(import.meta.dirname, "end-process.ts"))};
    void open(${JSON.stringify(pipe)});
    process.on("exit", () => console.log("listeners ran"));
    await endProcess();
  `;
  const ending = spawn(process.execPath, ["--input-type=module", "--eval", script], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  // Both events are awaited from the start, since the exit may follow the output at once and
  // `once` doesn't see past events.
  const [[output], [, signal]] = await Promise.all([
    once(ending.stdout, "data"),
    once(ending, "exit"),
  ]);
  // An ordinary exit would give null as the signal.
  expect([String(output), signal]).toEqual(["listeners ran\n", "SIGKILL"]);
});
