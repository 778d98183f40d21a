// Runs under whatever Node the machine has: plain JavaScript, no packages.
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { BROWSER_SETTING, findChromium } from "../platform/shell/src/find-chromium.mjs";
import { ROOT } from "./files.mjs";

const TOOLS = join(ROOT, "node_modules", ".bin");
export const PINNED_NODE = join(TOOLS, "node");
const CLAIM_PINNED_NODE = join(ROOT, "scripts", "claim-pinned-node.cjs");
const STAMP = join(ROOT, "node_modules", ".installed");

/** pdf.js calls functions that older versions lack. */
const OLDEST_CHROMIUM = 147;
/** Names the browser whose version was checked last, because it takes a while to tell. */
const CHECKED_BROWSER = join(ROOT, "node_modules", ".checked-browser");

/**
 * What the project needs of npm, whatever the person's own settings say. Without `--no-save`, older
 * versions of npm rewrite the lock file.
 */
const NPM_OPTIONS = [
  "--no-save",
  "--include=dev",
  "--include=optional",
  "--include=peer",
  "--legacy-peer-deps=false",
  "--install-strategy=hoisted",
  "--ignore-scripts=false",
  "--bin-links=true",
  "--package-lock=true",
  "--loglevel=error",
];

/** The build fails in a folder whose path has one of these, and the tests' pages fail with more. */
const UNUSABLE_IN_PATHS = { built: /['#?*]/, tested: /['#?*%]/ };

/** A piece that is missing and can't be installed: its message is all that the person needs. */
class MissingPieceError extends Error {}

/**
 * Installs what is missing: packages, the pinned Node, and a browser. Does nothing where nothing has
 * changed since the last time.
 * @param {{ forTests?: boolean }} [options] tests also want a display server to open windows on
 */
export function setUp({ forTests = false } = {}) {
  const use = forTests ? "tested" : "built";
  const unusable = UNUSABLE_IN_PATHS[use].exec(ROOT);
  if (unusable)
    throw new MissingPieceError(
      `Tessary can't be ${use} in ${ROOT} because of the ${unusable[0]} in this path: rename or move the folder.`,
    );
  if (process.platform === "linux") {
    requireDebianPackage("libatomic1", () => runs(PINNED_NODE) || hasLibrary("libatomic.so.1"), {
      otherwise: "The project's own Node needs a library: install the package libatomic1.",
    });
  }
  installPackages();
  requirePinnedNode();
  const browser = process.env[BROWSER_SETTING];
  if (browser && !findChromium())
    throw new MissingPieceError(`${BROWSER_SETTING} names no program that can be run: ${browser}`);
  requireDebianPackage("chromium", () => findChromium() !== undefined, {
    otherwise: `Tessary needs the Chromium browser: install it, or name its program in ${BROWSER_SETTING}.`,
  });
  requireBrowserVersion();
  if (forTests && process.platform === "linux") {
    requireDebianPackage("xvfb", () => isOnPath("Xvfb"), {
      otherwise: "The tests need the display server Xvfb: install the package xvfb.",
    });
    requireDebianPackage("x11-utils", () => isOnPath("xprop") && isOnPath("xwininfo"), {
      otherwise: "The tests need xprop and xwininfo: install the package x11-utils.",
    });
  }
}

/**
 * Runs one of the project's own scripts or tools with the pinned Node, and returns its exit code.
 * @param {string} program a tool of the packages, or "node"
 * @param {string[]} args
 */
export function runPinned(program, args) {
  const { status } = spawnSync(join(TOOLS, program), args, {
    cwd: ROOT,
    stdio: "inherit",
    env: pinnedEnvironment(),
  });
  return status ?? 1;
}

/** The environment in which "node" is the pinned one. */
function pinnedEnvironment() {
  return { ...process.env, PATH: TOOLS + delimiter + (process.env.PATH ?? "") };
}

/**
 * Ends the process with one sentence where a piece is missing, and passes every other failure on.
 * @param {() => number | Promise<number>} main answers the exit code
 */
export async function runScript(main) {
  try {
    process.exitCode = await main();
  } catch (error) {
    if (!(error instanceof MissingPieceError)) throw error;
    console.error(error.message);
    process.exitCode = 1;
  }
}

function installPackages() {
  const lock = readFileSync(join(ROOT, "package-lock.json"));
  const wanted = createHash("sha256").update(lock).update(NPM_OPTIONS.join()).digest("hex");
  const installed = existsSync(STAMP) ? readFileSync(STAMP, "utf8") : undefined;
  if (installed === wanted) return;
  // An installation that is killed leaves packages without some of their files. `npm install` takes
  // those for complete, so without a stamp everything is installed anew.
  rmSync(STAMP, { force: true });
  console.log("Installing packages …");
  const { version } = JSON.parse(lock.toString()).packages["node_modules/node"];
  const status = runNpm([installed ? "install" : "ci"], {
    TESSARY_PINNED_NODE: `v${version}`,
    NODE_OPTIONS: `${process.env.NODE_OPTIONS ?? ""} --require=${JSON.stringify(CLAIM_PINNED_NODE)}`,
  });
  if (status !== 0) {
    // After an error of its own, unlike when it is killed, npm puts the earlier packages back.
    if (status !== null && installed) writeFileSync(STAMP, installed);
    throw new MissingPieceError("The packages could not be installed: see above.");
  }
  writeFileSync(STAMP, wanted);
}

function requirePinnedNode() {
  if (runs(PINNED_NODE)) return;
  runNpm(["rebuild", "node"]);
  if (runs(PINNED_NODE)) return;
  throw new MissingPieceError(
    "The project's own Node could not be installed: run `npm rebuild node` and see what it says.",
  );
}

function requireBrowserVersion() {
  const path = /** @type {string} */ (findChromium());
  const browser = `${OLDEST_CHROMIUM} ${path} ${statSync(path).mtimeMs}`;
  if (existsSync(CHECKED_BROWSER) && readFileSync(CHECKED_BROWSER, "utf8") === browser) return;
  const { stdout } = spawnSync(path, ["--version"], { encoding: "utf8" });
  const version = Number(/(\d+)\.\d/.exec(stdout)?.[1]);
  if (version < OLDEST_CHROMIUM)
    throw new MissingPieceError(
      `Tessary needs Chromium ${OLDEST_CHROMIUM} or newer, and ${path} is version ${version}: update it, or name another one in ${BROWSER_SETTING}.`,
    );
  writeFileSync(CHECKED_BROWSER, browser);
}

/**
 * @param {string[]} command
 * @param {NodeJS.ProcessEnv} [env]
 */
function runNpm(command, env) {
  const { status } = spawnSync("npm", [...command, ...NPM_OPTIONS], {
    cwd: ROOT,
    stdio: "inherit",
    env: { ...process.env, ...env },
  });
  return status;
}

/**
 * @param {string} name
 * @param {() => boolean} isThere
 * @param {{ otherwise: string }} messages
 */
function requireDebianPackage(name, isThere, { otherwise }) {
  if (isThere()) return;
  if (process.getuid?.() === 0 && isOnPath("apt-get")) {
    console.log(`Installing ${name} …`);
    aptGet("update");
    aptGet("install", "-y", name);
  }
  if (!isThere()) throw new MissingPieceError(otherwise);
}

/** @param {string[]} args */
function aptGet(...args) {
  spawnSync("apt-get", ["-qq", ...args], {
    stdio: ["ignore", "ignore", "inherit"],
    env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" },
  });
}

/** @param {string} program */
function isOnPath(program) {
  return (process.env.PATH ?? "")
    .split(delimiter)
    .some((folder) => folder !== "" && existsSync(join(folder, program)));
}

/**
 * True as well where the system keeps no list of its libraries.
 * @param {string} name
 */
function hasLibrary(name) {
  const { status, stdout } = spawnSync("/sbin/ldconfig", ["--print-cache"], { encoding: "utf8" });
  return status !== 0 || stdout.includes(name);
}

/** @param {string} program */
function runs(program) {
  return spawnSync(program, ["--version"]).status === 0;
}
