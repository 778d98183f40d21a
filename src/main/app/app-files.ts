import { join, resolve } from "node:path";

/** The main bundle, relative to the app's folder. */
export const MAIN_ENTRY = "out/main/index.mjs";

/** The built files that the main process hands to the shell. */
export interface AppFiles {
  /** The folder that holds the app's package.json. */
  appFolder: string;
  icon: string;
  mainBridge: string;
  viewerBridge: string;
  /** The files of the app's page. */
  pageFolder: string;
  /** The files of the document SDKs, one subfolder for each. */
  sdkFolder: string;
  /** The script that extracts a changed document's text. */
  citationTextWorker: string;
  /** The thread that writes the copies of unsaved edits. */
  copyThread: string;
}

/** Locates those files relative to the folder of the main bundle. */
export function appFilesAround(mainFolder: string): AppFiles {
  const appFolder = resolve(mainFolder, "../..");
  return {
    appFolder,
    icon: join(appFolder, "build", "icon.png"),
    mainBridge: resolve(mainFolder, "../preload/index.js"),
    viewerBridge: resolve(mainFolder, "../preload/viewer.js"),
    pageFolder: resolve(mainFolder, "../renderer"),
    sdkFolder: resolve(mainFolder, "../sdk"),
    citationTextWorker: join(mainFolder, "current-citation-text-worker.mjs"),
    copyThread: join(mainFolder, "copy-thread.mjs"),
  };
}
