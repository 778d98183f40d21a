/*
 * Runs the package selection service on real files: a temporary runtime folder with a manifest of
 * three packages, and a harness home where the choice is stored. The tests choose through `set`,
 * or put their own content at `selection.file`, then look at what `list` and `currentSelection`
 * make of it. A stored choice takes the place of the manifest's defaults, and a refused one must
 * leave no file behind.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFiles } from "@kyr/test-kit/write-files.ts";
import { expect, test } from "vitest";
import { createPackageSelectionService } from "./package-selection-service.ts";

/** A runtime with an installed package, one that is off by default, and a missing one with a skill. */
function service() {
  const runtimeDir = temporaryFolder();
  const packages = ["viewer", "charts", "speech"].map((name) => ({
    name,
    entry: `packages/${name}/index.js`,
    version: "1",
    description: `The ${name}`,
    defaultEnabled: name !== "charts",
  }));
  // Speech gets a skill file but no `index.js`, so it is listed as unavailable although its
  // default is on: the two flags are independent.
  const files = {
    "packages.json": JSON.stringify({ packages }),
    "packages/viewer/index.js": "",
    "packages/charts/index.js": "",
    "packages/speech/SKILL.md": "---\nname: speak\n---\n",
  };
  putFiles(runtimeDir, files);
  // The `home` folder is not created here, so the first `set` has to make the folders above the
  // file.
  const env = { VELTRANE_HARNESS_HOME: join(temporaryFolder(), "home") };
  return createPackageSelectionService({ runtimeDir, env });
}

test("lists the packages with their defaults, then with what the person chose", async () => {
  const selection = service();
  expect(selection.currentSelection()).toBeNull();
  expect(await selection.list()).toEqual([
    { name: "viewer", description: "The viewer", available: true, enabled: true },
    { name: "charts", description: "The charts", available: true, enabled: false },
    {
      name: "speech",
      description: "The speech",
      skill: "speak",
      available: false,
      enabled: true,
    },
  ]);
  await selection.set(["charts", "viewer"]);
  expect(readFileSync(selection.file, "utf8")).toBe(
    '{\n  "enabled": [\n    "charts",\n    "viewer"\n  ]\n}\n',
  );
  expect((await selection.list()).map(({ enabled }) => enabled)).toEqual([true, true, false]);
  // Reading does not compare the stored names with the manifest. A name that no package has is
  // accepted and matches nothing, and viewer is off too because the defaults no longer apply.
  writeFileSync(selection.file, '{"enabled":["dropped since"]}');
  expect((await selection.list()).some(({ enabled }) => enabled)).toBe(false);
});

test.each([
  { names: ["viewer", "speech"], fault: "skill 'speak' cannot be satisfied." },
  { names: ["games"], fault: "packages.json declares: viewer, charts, speech." },
  { names: ["viewer", "viewer"], fault: 'lists "viewer" twice' },
])("refuses $names and writes nothing", async ({ names, fault }) => {
  // In `set` the checks come before `mkdir` and the write, which is why no file may exist after a
  // refusal.
  const selection = service();
  await expect(selection.set(names)).rejects.toThrow(fault);
  expect(existsSync(selection.file)).toBe(false);
});

test("distinguishes an unreadable file from a missing one", async () => {
  const selection = service();
  // A folder in the file's place makes the read fail with EISDIR. Only a missing file may count as
  // "no choice"; any other failure has to surface, or the defaults would silently replace what the
  // person chose.
  mkdirSync(selection.file, { recursive: true });
  expect(() => selection.currentSelection()).toThrow(
    `the package selection at ${selection.file} could not be read: EISDIR`,
  );
  await expect(selection.list()).rejects.toThrow("could not be read");
});

test("an app without a document runtime has no packages to choose from", async () => {
  const env = { VELTRANE_HARNESS_HOME: temporaryFolder() };
  const selection = createPackageSelectionService({ runtimeDir: null, env });
  expect(await selection.list()).toEqual([]);
  await expect(selection.set(["viewer"])).rejects.toThrow("not in this build's catalogue");
});
