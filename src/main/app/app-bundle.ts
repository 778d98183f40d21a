import { existsSync } from "node:fs";
import { basename, dirname, join } from "node:path";

/** The file that marks a tools folder as valid. */
const TOOLS_MARKER = "PINNED.json";

/** The app's own folder of search tools, if it has one. */
export function resolveBundledToolsDir(places: {
  isPackaged: boolean;
  resourcesPath: string | undefined;
  appPath: string;
}): string | undefined {
  const { isPackaged, resourcesPath, appPath } = places;
  const folder = isPackaged
    ? resourcesPath && join(resourcesPath, "tools")
    : join(appPath, "build", "tools");
  return folder && existsSync(join(folder, TOOLS_MARKER)) ? folder : undefined;
}

/**
 * The Contents folder of an installed macOS app, to which sandboxed agents need access. An installed
 * app that is laid out otherwise is an error, because none of its agents could run a script.
 */
export function resolveAppBundleContentsDir(places: {
  isPackaged: boolean;
  platform: string;
  execPath: string;
  exists: (path: string) => boolean;
}): string | undefined {
  const { isPackaged, platform, execPath, exists } = places;
  if (!isPackaged || platform !== "darwin") return undefined;
  const contents = dirname(dirname(execPath));
  if (basename(contents) !== "Contents") {
    throw new Error(
      `apps/desktop: this packaged app's executable is ${execPath}, which does not sit in a macOS bundle's Contents/MacOS directory (derived ${contents}). The agent's interpreter shim runs the app's executable that lies beside it, and the sandbox has to be told which bundle that is, so this check cannot be skipped.`,
    );
  }
  if (!exists(contents)) {
    throw new Error(
      `apps/desktop: this packaged app's executable is ${execPath}, but the bundle directory ${contents} it names does not exist. The sandbox grant would name nothing, and every agent script would fail in the interpreter shim with a dyld error instead.`,
    );
  }
  return contents;
}
