import { cpSync, globSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join, relative } from "node:path";
import { buffer } from "node:stream/consumers";
import { zipFiles } from "node:zlib";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { APP_FOLDER, BUILD_MARKER } from "@kyr/updater/installed-build.ts";
import { markerText } from "@kyr/updater/testing/builds.ts";
import packageFile from "../../../package.json" with { type: "json" };
import { MAIN_ENTRY } from "../app/app-files.ts";

/** The built app as it lies on a person's machine: away from the sources and their packages. */
export interface InstalledApp {
  folder: string;
  /** The script that starts it. */
  entry: string;
}

/** Lays the built app out as an installed one, under another version if need be. */
export function stageInstalledApp({
  name = "Tessary",
  version = packageFile.version,
} = {}): InstalledApp {
  const folder = join(temporaryFolder(), name);
  const harness = `veltrane-harness-${process.platform}-${process.arch}`;
  const copy = (from: string, to: string) =>
    cpSync(from, join(folder, to), {
      recursive: true,
      filter: (path) => path === from || !/\.map$|\.inputs$|-config$/.test(path),
    });
  mkdirSync(folder);
  copy("out", join(APP_FOLDER, "out"));
  copy("build", join(APP_FOLDER, "build"));
  copy("dist", ".");
  copy(`dist/${harness}-config/runtime`, "runtime");
  copy("resources/samples", "samples");
  writeFileSync(join(folder, BUILD_MARKER), markerText(version));

  const entry = join(folder, APP_FOLDER, MAIN_ENTRY);
  // The version is part of the bundle.
  const code = readFileSync(entry, "utf8").replaceAll(`"${packageFile.version}"`, `"${version}"`);
  writeFileSync(entry, code);
  return { folder, entry };
}

/** The update archive of an installed app. */
export function archiveOf({ folder }: InstalledApp): Promise<Buffer> {
  const files = globSync("**", { cwd: folder, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name));
  return buffer(zipFiles(files.map((path) => [path, relative(folder, path)] as const)));
}
