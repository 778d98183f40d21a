/*
 * Checks where the app looks for its document runtime, using temporary folders in which only one
 * place holds the marker file. The expected paths are relative to that folder.
 */
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFile } from "@kyr/test-kit/write-files.ts";
import { expect, test } from "vitest";
import { resolveDocumentRuntimeDir } from "./document-runtime-dir.ts";

/** The runtime folder that the app finds when only `runtime` is one. */
function found(runtime: string, env = {}, isPackaged = true) {
  const root = temporaryFolder();
  const marker = join(root, runtime, "packages.json");
  putFile(marker, "{}");
  // Cuts off the root and its separator. The resolver's null becomes undefined here through `?.`.
  return resolveDocumentRuntimeDir({
    env,
    isPackaged,
    resourcesPath: join(root, "resources"),
    execPath: join(root, "tessary"),
    harnessBinPath: join(root, "dist/harness-linux-x64.mjs"),
  })?.slice(root.length + 1);
}

test("an installed app finds its runtime in its resources, else beside its program", () => {
  expect(found("resources/runtime")).toBe("resources/runtime");
  expect(found("tessary-config/runtime")).toBe("tessary-config/runtime");
  expect(found("elsewhere")).toBeUndefined();
});

test("a working copy finds its runtime beside the harness bundle", () => {
  // The bundle's name loses its .mjs before "-config" is added, whereas an installed app's program
  // path is used whole.
  const runtime = "dist/harness-linux-x64-config/runtime";
  expect(found(runtime, {}, false)).toBe(runtime);
});

test("a named runtime is taken unchecked", () => {
  // The other places can stay empty, because the variable is read before any of them.
  const places = { isPackaged: false, resourcesPath: undefined, execPath: "", harnessBinPath: "" };
  expect(resolveDocumentRuntimeDir({ env: { VELTRANE_DOC_RUNTIME: "/no" }, ...places })).toBe(
    "/no",
  );
});
