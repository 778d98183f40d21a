import { accessSync, constants, readFileSync, realpathSync, statSync } from "node:fs";
import { basename, delimiter, join } from "node:path";

/** The environment variable that names a browser, for machines without one on the PATH. */
export const BROWSER_SETTING = "TESSARY_CHROMIUM";

const NAMES = ["chromium", "chromium-browser", "google-chrome-stable", "google-chrome", "chrome"];

const SNAP_BROWSER = "/snap/bin/chromium";

const MAC_BROWSERS = [
  "/Applications/Chromium.app/Contents/MacOS/Chromium",
  "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
];

/**
 * The full path of the Chromium to run, or undefined where the machine has none. The setting wins, even
 * when it names nothing that can run. A snap, which may use few folders, is only taken without another.
 */
export function findChromium() {
  const named = process.env[BROWSER_SETTING];
  if (named) return (named.includes("/") ? [named] : onPath(named)).find(isExecutable);
  const others = process.platform === "darwin" ? MAC_BROWSERS : [SNAP_BROWSER];
  const found = [...onPath(...NAMES), ...others].filter(isExecutable);
  return found.find((path) => !isSnap(path)) ?? found.find((path) => !isSnapInstaller(path));
}

/**
 * Whether the browser is a snap.
 * @param {string} path
 */
export function isSnap(path) {
  return basename(realpathSync(path)) === "snap" || isSnapInstaller(path);
}

/**
 * Ubuntu's own `chromium-browser` is a short script that runs the snap, or says that it is missing.
 * @param {string} path
 */
function isSnapInstaller(path) {
  return statSync(path).size < 10_000 && readFileSync(path, "utf8").includes(SNAP_BROWSER);
}

/** @param {string[]} names */
function onPath(...names) {
  return (process.env.PATH ?? "")
    .split(delimiter)
    .filter(Boolean)
    .flatMap((folder) => names.map((name) => join(folder, name)));
}

/** @param {string} path */
function isExecutable(path) {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

/** The extra options for the superuser, for whom Chromium refuses to run with its sandbox. */
export function superuserOptions() {
  return process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : [];
}
