import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";

/** The environment variable that names a browser, for machines without one on the PATH. */
export const BROWSER_SETTING = "TESSARY_CHROMIUM";

const NAMES = ["chromium", "chromium-browser", "google-chrome-stable", "google-chrome", "chrome"];

const MAC_BROWSERS = [
  "/Applications/Chromium.app/Contents/MacOS/Chromium",
  "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
];

/** The full path of the Chromium to run, or undefined where the machine has none. */
export function findChromium() {
  const { env } = process;
  if (env[BROWSER_SETTING]) return env[BROWSER_SETTING];
  const onPath = (env.PATH ?? "")
    .split(delimiter)
    .filter(Boolean)
    .flatMap((folder) => NAMES.map((name) => join(folder, name)));
  return [...onPath, ...(process.platform === "darwin" ? MAC_BROWSERS : [])].find(isExecutable);
}

/** @param {string} path */
function isExecutable(path) {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/** The extra options for the superuser, for whom Chromium refuses to run with its sandbox. */
export function superuserOptions() {
  return process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : [];
}
