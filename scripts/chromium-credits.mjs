// Reads the notices of Chromium's components from the browser that the app runs on.
import { execFile } from "node:child_process";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { superuserOptions } from "../platform/shell/src/find-chromium.mjs";

const SOURCE =
  "Chromium's source code is published at https://chromium.googlesource.com/chromium/src.";
const TIME_LIMIT_MS = 60_000;

/** All that the browser escapes when it writes a document out. @type {Record<string, string>} */
const ENTITIES = { amp: "&", lt: "<", gt: ">", quot: '"', nbsp: "\u00a0" };

/**
 * The content of the credits file. Rejects when the browser lists no components.
 * @param {string} browser
 */
export async function readChromiumCredits(browser) {
  const components = componentsOf(await dumpCreditsPage(browser));
  if (components.length === 0) throw new Error(`${browser} lists no credits`);
  return { source: SOURCE, components };
}

/**
 * The components on the credits page that have a name and a notice.
 * @param {string} html
 */
function componentsOf(html) {
  return html
    .split('<div class="product">')
    .slice(1)
    .map((product) => ({
      name: textAt(/class="title">([^<]*)/, product),
      homepage: textAt(/class="homepage"><a href="([^"]*)/, product) || undefined,
      text: textAt(/<pre>([^<]*)/, product),
    }))
    .filter(({ name, text }) => name && text.trim());
}

/**
 * @param {RegExp} pattern
 * @param {string} html
 */
function textAt(pattern, html) {
  const escaped = pattern.exec(html)?.[1] ?? "";
  return escaped.replace(/&(\w+);/g, (entity, name) => ENTITIES[name] ?? entity).trimEnd();
}

/** @param {string} browser */
async function dumpCreditsPage(browser) {
  const profile = await mkdtemp(join(tmpdir(), "tessary-credits-"));
  const options = [
    ...superuserOptions(),
    "--headless",
    "--disable-background-networking",
    `--user-data-dir=${profile}`,
    "--allow-chrome-scheme-url",
    "--dump-dom",
  ];
  try {
    const limits = { maxBuffer: 1 << 28, timeout: TIME_LIMIT_MS };
    return (await promisify(execFile)(browser, [...options, "chrome://credits"], limits)).stdout;
  } finally {
    await rm(profile, { recursive: true, force: true, maxRetries: 5 });
  }
}
