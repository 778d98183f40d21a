/*
 * Bundles the runtime installer while its download settings stand in the environment, removes
 * them, then installs from a stubbed download, so that the address, size and hash must come from
 * the bundle itself.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { sdkHome } from "@kyr/authoring/testing/engines.ts";
import { sha256Hex } from "@kyr/docbundle/renditions.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test, vi } from "vitest";

test("a built program knows the pinned engine package without any environment", async () => {
  const folder = temporaryFolder();
  mkdirSync(join(folder, "package"));
  sdkHome(join(folder, "package"));
  const tarball = execFileSync("tar", ["czf", "-", "-C", folder, "package"]);
  vi.stubEnv("TESSARY_RUNTIME_DOWNLOADS_URL", "https://packages.example/");
  vi.stubEnv("TESSARY_RUNTIME_PACKAGE_BYTES", String(tarball.length));
  vi.stubEnv("TESSARY_RUNTIME_PACKAGE_SHA256", sha256Hex(tarball));
  onTestFinished(() => void vi.unstubAllEnvs());
  // Imported only now, because `BUILD_SETTINGS` reads the environment once, when its module loads.
  // An import at the top would run before the stubs and miss their values.
  const { bundle } = await import("./bundle.mjs");
  const file = join(folder, "install-runtime.mjs");
  await bundle("runtime-packages/authoring/src/install-runtime.ts", "node", { file });
  // The stubs must last until the bundle is written; the hook above also removes them if bundling
  // throws.
  vi.unstubAllEnvs();

  const { installInkwrightRuntime } = await import(file);
  const fetchTarball = vi.fn(async () => tarball);
  expect(
    await installInkwrightRuntime({ cacheDir: join(folder, "cache"), fetchTarball }),
  ).toMatchObject({ installed: true, sha256: sha256Hex(tarball) });
  expect(fetchTarball).toHaveBeenCalledWith(
    "https://packages.example/releases/inkwright-2.1.0-package.tar.gz",
  );
});
