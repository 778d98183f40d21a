/*
 * Checks which folder the engine is taken from, whose assets it is started with, and that a module
 * without the factory function is refused. The tests build SDK homes in temporary folders with
 * `sdkHome`, then delete or add single files to move the loader from one choice to the next. So
 * the steps within a test depend on their order.
 */
import { mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { InkwrightAssetsMissingError } from "./errors.ts";
import { loadRealCreateSystem, resolveInkwrightHome, stagedAuthoringRuntime } from "./runtime.ts";
import { sdkHome } from "./testing/engines.ts";

test("tries the homes in their order, and names them all when none holds the engine", () => {
  const root = temporaryFolder();
  const homes = [
    "explicit",
    "app/bin/inkwright",
    "app/vendor/inkwright",
    "runtime/packages/authoring/inkwright",
    "home/state/cache/inkwright/2.9.0",
    "home/state/cache/inkwright/2.10.0",
  ].map((path) => sdkHome(join(root, path)));
  const options = {
    env: { VELTRANE_INKWRIGHT_HOME: homes[0], VELTRANE_HARNESS_HOME: join(root, "home") },
    moduleDir: join(root, "app/bin"),
    runtimeDir: join(root, "runtime"),
  };
  for (const home of homes) {
    expect(resolveInkwrightHome(options)).toBe(home);
    // Without `lib` the entry file is gone, so the next round must fall through to the following
    // home. After the last round none is left, which the error check below needs.
    rmSync(join(home, "lib"), { recursive: true });
  }
  expect(() => resolveInkwrightHome(options)).toThrow(
    `contain lib/inkwright.mjs:\n${homes.map((home) => `  - ${home}\n`).join("")}\nInstall it once`,
  );
});

test("gives the engine the caller's assets, else the staged ones, else needs its own", async () => {
  const runtimeDir = temporaryFolder();
  const { inkwright, assets } = stagedAuthoringRuntime(runtimeDir);
  // This stub returns the options it receives, so the results below show what the loader passed
  // on.
  sdkHome(inkwright, "export const createInkwrightSystem = async (options) => options;");
  mkdirSync(assets);
  const create = (options = {}) => loadRealCreateSystem(options, runtimeDir);

  expect(await create({ appName: "App" })).toEqual({ appName: "App" });
  // The staged assets folder exists but still lacks its inner `assets` folder, so neither source
  // of assets counts now.
  rmSync(join(inkwright, "lib/inkwright.wasm"));
  await expect(create()).rejects.toThrow(InkwrightAssetsMissingError);
  mkdirSync(join(assets, "assets"));
  expect(await create()).toEqual({ assets: { base: assets } });
  expect(await create({ assets: { base: "/own" } })).toEqual({ assets: { base: "/own" } });
});

test("refuses a module that is not the engine", async () => {
  const home = sdkHome(temporaryFolder(), "export {};");
  // Replacing only `resolveHome` skips the search and any installation, while the real import and
  // its check still run.
  await expect(
    loadRealCreateSystem({}, undefined, { resolveHome: async () => home }),
  ).rejects.toThrow("does not export createInkwrightSystem()");
});
