// Places the two acknowledgements files beside the page.
import { copyFileSync, existsSync, mkdirSync, statSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { findChromium } from "../platform/shell/src/find-chromium.mjs";
import { readChromiumCredits } from "./chromium-credits.mjs";
import { ROOT } from "./files.mjs";
import { noticesOf } from "./package-notices.mjs";

const PAGE_FOLDER = join(ROOT, "out/renderer");
const CREDITS_FILE = "acknowledgements-chromium.json";

/** Tools that write code or styles of their own into the bundles, which are no module's. */
const GENERATORS = ["rolldown", "tailwindcss", "vite"].map((name) => `node_modules/${name}`);

/**
 * Asks the browser for its credits, once for each installed version, and keeps them outside the page's
 * folder, which every build of the page empties. The app runs without them, so a failure only warns.
 * @returns {Promise<{ file: string, isNew: boolean } | undefined>}
 */
export async function gatherChromiumCredits() {
  try {
    const browser = findChromium();
    if (!browser) throw new Error("no Chromium was found");
    const { mtimeMs, size } = statSync(browser);
    const file = join(ROOT, "out/.inputs", `credits-${mtimeMs}-${size}.json`);
    if (existsSync(file)) return { file, isNew: false };
    const credits = await readChromiumCredits(browser);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, JSON.stringify(credits));
    return { file, isNew: true };
  } catch (error) {
    console.warn(`The Chromium credits are missing from this build: ${error}`);
    return undefined;
  }
}

/**
 * @param {string[]} packageFolders of every bundle, relative to the root
 * @param {string | undefined} creditsFile
 */
export async function writeAcknowledgements(packageFolders, creditsFile) {
  const { ACKNOWLEDGEMENTS_FILE } = await import("@kyr/desktop-protocol/acknowledgements.ts");
  const folders = [...new Set([...packageFolders, ...GENERATORS])];
  const notices = noticesOf(folders.map((folder) => join(ROOT, folder)));
  const content = JSON.stringify({ chromium: CREDITS_FILE, notices });
  writeFileSync(join(PAGE_FOLDER, ACKNOWLEDGEMENTS_FILE), content);
  if (creditsFile) copyFileSync(creditsFile, join(PAGE_FOLDER, CREDITS_FILE));
}
