/*
 * Runs the browser search against a temporary folder that stands for a whole machine.
 * `machineWith` fills it and points the environment at it, then each test changes files or the
 * setting and searches again. The stubs are undone after each test.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { afterEach, expect, test, vi } from "vitest";
import { BROWSER_SETTING, findChromium, isSnap } from "./find-chromium.mjs";

afterEach(() => vi.unstubAllEnvs());

/** A folder with programs, as the only one on the PATH. */
function machineWith(programs: Record<string, string>) {
  const folder = temporaryFolder();
  for (const [name, text] of Object.entries(programs))
    writeFileSync(join(folder, name), text, { mode: 0o755 });
  vi.stubEnv("PATH", folder);
  // A browser named in the environment of the test run would otherwise win over this folder.
  vi.stubEnv(BROWSER_SETTING, "");
  return (name: string) => join(folder, name);
}

test("a snap is only taken on a machine without another browser", () => {
  const path = machineWith({ snap: "", "chromium-browser": "exec /snap/bin/chromium" });
  // `isSnap` follows this link to a file called `snap`, while it knows the script by its text.
  symlinkSync(path("snap"), path("chromium"));
  expect(findChromium()).toBe(path("chromium"));
  expect(isSnap(path("chromium"))).toBe(true);
  writeFileSync(path("google-chrome"), "", { mode: 0o755 });
  expect(findChromium()).toBe(path("google-chrome"));
  expect(isSnap(path("google-chrome"))).toBe(false);
});

test("the setting names a program or its path, and nothing takes its place", () => {
  const path = machineWith({ chromium: "", other: "" });
  // A folder can pass the check for execute permission, so `isFile` has to turn it down.
  mkdirSync(path("folder"));
  for (const [named, found] of [
    ["other", path("other")],
    [path("other"), path("other")],
    [path("missing"), undefined],
    [path("folder"), undefined],
  ]) {
    vi.stubEnv(BROWSER_SETTING, named);
    expect(findChromium()).toBe(found);
  }
});
