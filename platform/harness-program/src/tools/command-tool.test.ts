/*
 * Runs the command tool with a real shell in temporary folders, and checks what outlives a call
 * and what doesn't. A background program must go on after its call has returned, while a timeout
 * must end it along with the command. The tests steer the shell through files and learn process
 * ids from `echo $!`.
 */
import { existsSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { isProcessAlive } from "@kyr/node-kit/processes.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test, vi } from "vitest";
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

/** Prints something once it is told to, and then stays. */
const SERVER = "until test -e go; do sleep 0.1; done; echo more; touch went-on; sleep 30";

// The number is how many exit listeners stay: one while the command's own group still has a
// member, none when `setsid` has moved the program out of it.
test.each([
  ["in the background", `(${SERVER}) &`, 1],
  ["in a session of its own", `setsid sh -c '${SERVER}' &`, 0],
])(
  "a program that is left running %s neither holds up the call nor ends with it",
  async (_, start, groupsLeft) => {
    const listeners = process.listeners("exit");
    const { folder, run } = setUp();
    const said = await run(`${start} echo $!; echo hi`);
    const [pid, hi, note] = said.split("\n");
    // Registered before the expectations, so that the program is killed even when one of them
    // fails.
    onTestFinished(() => void process.kill(Number(pid), "SIGKILL"));
    expect([hi, note]).toEqual(["hi", expect.stringContaining("still running")]);
    // The id of a group that has ended may be another's when this process exits.
    const added = process.listeners("exit").filter((listener) => !listeners.includes(listener));
    expect(added).toHaveLength(groupsLeft);
    // The server prints only now, after the call has returned. It creates "went-on" after
    // printing, so that file shows that the pipe still took its output.
    writeFileSync(join(folder, "go"), "");
    await expect.poll(() => existsSync(join(folder, "went-on"))).toBe(true);
    expect(isProcessAlive(Number(pid))).toBe(true);
  },
);

test("a command gives all its output, and ends with all that it started when its time is over", async () => {
  const { folder, run } = setUp();
  expect(await run("seq 5000")).toMatch(/\n4999\n5000\n$/);
  await expect(run("exit 3")).rejects.toThrow("[exit code 3]");
  // The id is printed before `wait`, so it is the first line of the error message, which the catch
  // turns into a plain value.
  const late = run("sleep 60 & echo $!; wait", { timeout: 1 }).catch(({ message }) => message);
  const [pid, ...rest] = (await late).split("\n");
  expect(rest.join("\n")).toContain("stopped after 1 seconds");
  await expect.poll(() => isProcessAlive(Number(pid))).toBe(false);
  // Without its working directory the shell can't be started, and Node reports that as ENOENT.
  rmSync(folder, { recursive: true });
  await expect(run("true")).rejects.toThrow("ENOENT");
  await expect(run("sleep 60", { signal: AbortSignal.timeout(50) })).rejects.toThrow();
});

test("a command counts as a change, since nobody knows what it does", async () => {
  const onChange = vi.fn();
  const tool = commandTool(temporaryFolder(), process.env);
  await tool.execute("call", { command: "true" }, undefined, { onChange });
  expect(onChange).toHaveBeenCalledOnce();
});
