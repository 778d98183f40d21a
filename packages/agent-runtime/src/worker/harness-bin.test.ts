/*
 * Checks how the harness bundle is found, how its debug id is read, and how a failed start is
 * reported. The lookup tests run on a temporary folder tree with the platform, folders and
 * environment passed in, so the machine's own setup does not affect them. The last test needs a
 * separate process, because it uses up that process's file handles.
 */
import { spawnSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFile } from "@kyr/test-kit/write-files.ts";
import { expect, test } from "vitest";
import { readableDebugId, resolveHarnessBin } from "./harness-bin.ts";

const NAME = "veltrane-harness-linux-x64.mjs";

function lookup(...files: string[]) {
  const root = temporaryFolder();
  for (const file of files) {
    putFile(join(root, file), "");
  }
  return {
    root,
    overrides: {
      env: {},
      platform: "linux",
      arch: "x64",
      resourcesFolder: join(root, "resources"),
      programFolder: join(root, "app/out/main"),
      cwd: join(root, "app"),
    },
  };
}

// The first two rows each hold two candidates, which fixes the order: resources before `app/dist`,
// and that before the outer `dist`.
test.each([
  [[`resources/${NAME}`, `app/dist/${NAME}`], `resources/${NAME}`],
  [[`app/dist/${NAME}`, `dist/${NAME}`], `app/dist/${NAME}`],
  [[`dist/${NAME}`], `dist/${NAME}`],
])("of the bundles %j, takes %s", (files, expected) => {
  const { root, overrides } = lookup(...files);
  expect(resolveHarnessBin(overrides)).toBe(join(root, expected));
});

test("a chosen bundle is taken unchecked", () => {
  expect(resolveHarnessBin({ env: { VELTRANE_HARNESS_BIN: "" } })).toBe("");
});

test("without a bundle, it names each tried path once", () => {
  const { root, overrides } = lookup();
  const tried = ["resources", "app/out/main/dist", "app/out/dist", "app/dist", "dist"];
  const start = ["agent-runtime: could not find the harness bundle for linux-x64. Tried:"];
  const paths = tried.map((folder) => `  - ${join(root, folder, NAME)}`);
  // Stays empty if nothing is thrown, which makes the expectations below fail.
  let message = "";
  try {
    resolveHarnessBin({ ...overrides, exists: () => false });
  } catch (error) {
    message = (error as Error).message;
  }
  expect(message.split("\n").slice(0, 6)).toEqual([...start, ...paths]);
  // A set drops repeats, so the sizes differ as soon as any line of the message occurs twice.
  expect(new Set(message.split("\n")).size).toBe(message.split("\n").length);
  expect(message).toMatch(/\n\n.*or set VELTRANE_HARNESS_BIN to an explicit bundle path\.$/);
});

const ID = "0123456789ABCDEF0123456789abcdef";

// The id must be exactly 32 digits on the last line: text after it, or a 33rd digit, gives none. A
// match is lowercased and hyphenated as 8-4-4-4-12.
test.each([
  [`${"x".repeat(999)}\n//# debugId=${ID}\n`, "01234567-89ab-cdef-0123-456789abcdef"],
  [`//# debugId=${ID}\nmore`, undefined],
  [`//# debugId=${ID}0\n`, undefined],
])("reads a bundle's debug id", (text, id) => {
  const bundle = join(temporaryFolder(), "bundle.mjs");
  writeFileSync(bundle, text);
  expect(readableDebugId(bundle)).toBe(id);
  expect(readableDebugId(dirname(bundle))).toBeUndefined();
});

// The script opens itself until no handle is left, then starts a harness. Printing 50 ms after the
// error shows that no later failure ends the process.
test("a program without files left to open says so, and keeps running", () => {
  const script = join(temporaryFolder(), "script.ts");
  writeFileSync(
    script,
    `import { openSync } from "node:fs";
    import { startHarness } from ${JSON.stringify(join(import.meta.dirname, "harness-bin.ts"))};
    try {
      for (;;) openSync(import.meta.filename);
    } catch {}
    try {
      startHarness("agent.mjs", [], {});
    } catch (error) {
      setTimeout(() => console.log(error.message), 50);
    }`,
  );
  // `exec` replaces the shell with the runtime under the lowered limit; `$0` and `$1` are the two
  // paths passed after the command.
  const limited = 'ulimit -n 64; exec "$0" "$1"';
  const { stdout, stderr } = spawnSync("sh", ["-c", limited, process.execPath, script]);
  expect(stderr.toString()).toBe("");
  expect(stdout.toString()).toBe("could not start the harness: too many files are open\n");
});
