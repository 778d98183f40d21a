import { existsSync } from "node:fs";
import { join } from "node:path";
import { isProcessAlive } from "@kyr/node-kit/processes.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test } from "vitest";
import { commandTool } from "./command-tool.ts";

function setUp() {
  const folder = temporaryFolder();
  const tool = commandTool(folder, process.env);
  return {
    folder,
    async run(command: string, options: { timeout?: number; signal?: AbortSignal } = {}) {
      const { signal, ...more } = options;
      const [part] = await tool.execute("call", { command, ...more }, signal);
      return part?.type === "text" ? part.text : "";
    },
  };
}

test.each([
  ["in the background", "(sleep 0.7; echo more; touch went-on; sleep 60) &"],
  ["in a session of its own", "setsid sh -c 'sleep 0.7; echo more; touch went-on; sleep 60' &"],
])(
  "a program that is left running %s neither holds up the call nor ends with it",
  async (_, start) => {
    const { folder, run } = setUp();
    const said = await run(`${start} echo $!; echo hi`);
    const [pid, hi, note] = said.split("\n");
    onTestFinished(() => void process.kill(Number(pid), "SIGKILL"));
    expect([hi, note]).toEqual(["hi", expect.stringContaining("still running")]);
    // It prints something meanwhile, which nobody waits for.
    await expect.poll(() => existsSync(join(folder, "went-on"))).toBe(true);
    expect(isProcessAlive(Number(pid))).toBe(true);
  },
);

test("a command gives all its output, and ends with all that it started when its time is over", async () => {
  const { run } = setUp();
  expect(await run("seq 5000")).toMatch(/\n4999\n5000\n$/);
  await expect(run("exit 3")).rejects.toThrow("[exit code 3]");
  const late = run("sleep 60 & echo $!; wait", { timeout: 1 }).catch(({ message }) => message);
  const [pid, ...rest] = (await late).split("\n");
  expect(rest.join("\n")).toContain("stopped after 1 seconds");
  await expect.poll(() => isProcessAlive(Number(pid))).toBe(false);
  await expect(run("sleep 60", { signal: AbortSignal.timeout(50) })).rejects.toThrow();
});
