/*
 * Checks where the app looks for its bundled tools and for its macOS bundle. The tools cases use
 * real temporary folders, while the bundle cases pass in `exists` and the platform, and so need no
 * Mac.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { resolveAppBundleContentsDir, resolveBundledToolsDir } from "./app-bundle.ts";

// Each place is tried with both kinds of app, because a valid folder in the other kind's place
// must be ignored.
test.each([
  [true, "resources/tools", true],
  [true, "app/build/tools", false],
  [false, "app/build/tools", true],
  [false, "resources/tools", false],
])("an installed app (%s) uses the tools in %s: %s", (isPackaged, place, used) => {
  const root = temporaryFolder();
  const tools = join(root, place);
  const places = {
    isPackaged,
    resourcesPath: join(root, "resources"),
    appPath: join(root, "app"),
  };
  mkdirSync(tools, { recursive: true });
  // The folder exists by now, but without its marker it does not count, even in the right place.
  expect(resolveBundledToolsDir(places)).toBeUndefined();
  writeFileSync(join(tools, "PINNED.json"), "");
  expect(resolveBundledToolsDir(places)).toBe(used ? tools : undefined);
});

test("only an installed macOS app has a bundle, and must have one", () => {
  const places = {
    isPackaged: true,
    platform: "darwin",
    execPath: "/Applications/Tessary.app/Contents/MacOS/Tessary",
    exists: () => true,
  };
  const contents = "/Applications/Tessary.app/Contents";
  expect(resolveAppBundleContentsDir(places)).toBe(contents);
  expect(resolveAppBundleContentsDir({ ...places, isPackaged: false })).toBeUndefined();
  expect(resolveAppBundleContentsDir({ ...places, platform: "linux" })).toBeUndefined();
  expect(() => resolveAppBundleContentsDir({ ...places, exists: () => false })).toThrow(
    `but the bundle directory ${contents} it names does not exist.`,
  );
  // Two steps up from /opt/t/bin/t is /opt/t, whose last part is not Contents, so this throws
  // although `exists` returns true.
  expect(() => resolveAppBundleContentsDir({ ...places, execPath: "/opt/t/bin/t" })).toThrow(
    "apps/desktop: this packaged app's executable is /opt/t/bin/t, which does not sit in a macOS bundle's Contents/MacOS directory (derived /opt/t).",
  );
});
