import { readFileSync } from "node:fs";
import { join } from "node:path";
import { z } from "zod";

/**
 * An installed build is one folder: this marker file, the app's code in `APP_FOLDER`, and the files
 * that ship with it. An update archive holds the contents of such a folder.
 */
export const BUILD_MARKER = "installed-build.json";

/** The app's own folder inside an installed build. */
export const APP_FOLDER = "app";

const markerSchema = z.object({ version: z.string(), platform: z.string(), arch: z.string() });

/** What the marker file says. Platform and processor are named as in `process`. */
export type BuildMarker = z.infer<typeof markerSchema>;

/** The marker of a folder; undefined when it has none that can be read. */
export function readBuildMarker(folder: string): BuildMarker | undefined {
  try {
    return markerSchema.parse(JSON.parse(readFileSync(join(folder, BUILD_MARKER), "utf8")));
  } catch {
    return undefined;
  }
}

/** The installed build that an app folder belongs to; undefined for a working copy. */
export function installedFolderOf(appFolder: string): string | undefined {
  const folder = join(appFolder, "..");
  const isInstalled = join(folder, APP_FOLDER) === appFolder && readBuildMarker(folder);
  return isInstalled ? folder : undefined;
}
