/*
 * Runs small shell scripts through the real `spawnShell`, to see which PATH `applyUserPath` takes
 * from their output or which cause it names.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { applyUserPath, spawnShell } from "./user-path.ts";

/** A shell that runs these start-up lines, and then the command that it is given. */
function shellWith(startUp: string, name = "sh"): string {
  const shell = join(temporaryFolder(), name);
  // The arguments are `-l -i -c command`, so the command is `$4`. The farewell shows that output
  // after the end marker is ignored.
  writeFileSync(shell, `#!/bin/sh\n${startUp}\neval "$4"\necho Goodbye\n`, { mode: 0o755 });
  return shell;
}

const apply = (env: NodeJS.ProcessEnv, platform = "darwin") =>
  applyUserPath({ env, platform, runShell: spawnShell });

test("the PATH is found among a shell's noise, without its empty entries", () => {
  // The two million bytes exceed Node's default output limit of 1 MiB, so this needs the larger
  // `maxBuffer`.
  const shell = shellWith("head -c 2000000 /dev/zero; echo oh >&2; PATH=':/my tools::/usr/bin:'");
  const env = { SHELL: ` ${shell} `, PATH: "/bin" };
  expect(apply(env, "linux")).toBeNull();
  expect(env.PATH).toBe("/bin");
  apply(env);
  expect(env.PATH).toBe("/my tools:/usr/bin");
});

test("a program that the shell leaves running does not make it late", () => {
  // The sleep holds the output open past the five seconds, but the shell has exited with a status,
  // so it is not late.
  expect(apply({ SHELL: shellWith("sleep 6 & PATH=/usr/bin") })).toBe("/usr/bin");
});

// The shell that kills itself has a null status but no time-out error, so it is not called late.
// The `fish` row strips underscores to hide the markers, which puts the command itself into the
// message.
test.each([
  [() => " ", "SHELL is unset, so there is no shell to ask"],
  [() => "/no/shell", "/no/shell could not be run (spawnSync /no/shell ENOENT)"],
  [() => shellWith("trap '' TERM; exec sleep 600"), "did not answer within 5000ms. An interactive"],
  [() => shellWith("exit 1"), "exited 1"],
  [() => shellWith("kill -9 $$"), "exited null"],
  [() => shellWith("echo Hi; exit"), 'printed no value between the markers. It wrote "Hi\\n"'],
  [() => shellWith("PATH=/usr/bin2:/bin"), 'can use. It resolved to ["/usr/bin2","/bin"]'],
  [() => shellWith('echo "$*" | tr -d _; exit', "fish"), "begin' (string join : $PATH) 'veltrane"],
])("a shell that gives no PATH is named with the cause, case %#", (shell, message) => {
  const env = { SHELL: shell(), PATH: "/bin" };
  expect(() => apply(env)).toThrow(message);
  expect(env.PATH).toBe("/bin");
});
