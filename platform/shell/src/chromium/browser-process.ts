import { execFile, execFileSync, type StdioOptions, spawn } from "node:child_process";
import { homedir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import type { Readable, Writable } from "node:stream";
import { promisify } from "node:util";
import { killGroup } from "@kyr/node-kit/processes.ts";
import type { ProcessGone } from "../app.ts";
import { BROWSER_SETTING, findChromium, isSnap, superuserOptions } from "../find-chromium.mjs";
import { claimProfile } from "./browser-profile.ts";
import { DevToolsConnection } from "./devtools.ts";

export interface BrowserOptions {
  /** The document that the window shows. */
  url: string;
  /** The window class, by which the system names the app. */
  name: string;
  /** The browser's profile folder. */
  dataFolder: string;
  proxyPort: number;
  userAgent: string | undefined;
  width: number;
  height: number;
  headless: boolean;
  devToolsPort: number | undefined;
  /** Environment variables that differ from those of this process. */
  env: Readonly<Record<string, string>>;
}

export interface BrowserProcess {
  /** Undefined when the process could not start. */
  readonly pid: number | undefined;
  readonly connection: DevToolsConnection;
  /** Resolves when the process has ended; to undefined after a normal exit. */
  readonly exited: Promise<Omit<ProcessGone, "kind"> | undefined>;
  /** The browser's path, and the last lines of its standard error. */
  errorOutput(): string;
  /** Asks the browser to quit, and kills its process group if it doesn't. */
  close(): void;
}

const run = promisify(execFile);

const ERROR_OUTPUT_LINES = 8;

/** How long the browser may take to end by itself. */
const CLOSING_TIME_MS = 3_000;

/** Whether the person can see a window on this machine. */
export function hasDisplay(): boolean {
  const { env, platform } = process;
  return platform !== "linux" || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY);
}

export function browserPath(): string {
  const path = findChromium();
  if (path) return path;
  throw new Error(`No Chromium was found. Install one, or name one in ${BROWSER_SETTING}.`);
}

/** The browser's version, such as "156.0.8078.159". */
export async function browserVersion(): Promise<string> {
  const { stdout } = await run(browserPath(), ["--version"]);
  return versionIn(stdout);
}

/** The browser's version for callers that can't wait. Blocks while the browser prints it. */
export function browserVersionSync(): string {
  const stdio: StdioOptions = ["ignore", "pipe", "ignore"];
  return versionIn(execFileSync(browserPath(), ["--version"], { encoding: "utf8", stdio }));
}

function versionIn(text: string): string {
  return /\d+(\.\d+)+/.exec(text)?.[0] ?? "";
}

/**
 * The environment variables with which the browser can read the names of all files. It reads them as the
 * system's locale says. When that is unset, or not installed, names with letters such as "ä" are lost.
 */
export async function fileNameLocale(): Promise<Record<string, string>> {
  if (process.platform !== "linux") return {};
  // Systems without this program know only UTF-8.
  const { stdout } = await run("locale", ["charmap"]).catch(() => ({ stdout: "UTF-8\n" }));
  return stdout === "UTF-8\n" ? {} : { LC_ALL: "C.UTF-8" };
}

/** Starts the browser with its window. It ends by itself when this process does. */
export function startBrowser(options: BrowserOptions): BrowserProcess {
  const path = browserPath();
  const profile = claimProfile(isSnap(path) ? snapFolder(options.name) : options.dataFolder);
  const child = spawn(path, browserArguments(options, profile), {
    env: { ...process.env, ...options.env },
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
    // A group of its own, so that all its processes can be ended together.
    detached: true,
  });
  const connection = new DevToolsConnection(child.stdio[3] as Writable, child.stdio[4] as Readable);
  let lines: string[] = [];
  createInterface(child.stderr as Readable).on("line", (line) => {
    lines = [...lines.slice(1 - ERROR_OUTPUT_LINES), line];
  });
  const kill = () => killGroup(child);
  process.on("exit", kill);
  const exited = new Promise<Omit<ProcessGone, "kind"> | undefined>((resolve) => {
    child.on("error", () => resolve({ reason: "launch-failed", exitCode: -1 }));
    child.on("exit", (code, signal) => resolve(unexpectedExit(code, signal)));
  });
  exited.then(() => {
    process.off("exit", kill);
    connection.close();
  });
  const close = () => {
    connection.browser.post("Browser.close");
    const timer = setTimeout(kill, CLOSING_TIME_MS);
    void exited.then(() => clearTimeout(timer));
  };
  const errorOutput = () => [path, ...lines].join("\n");
  return { pid: child.pid, connection, exited, errorOutput, close };
}

function unexpectedExit(
  code: number | null,
  signal: string | null,
): Omit<ProcessGone, "kind"> | undefined {
  if (code === 0) return undefined;
  if (signal === "SIGKILL" || signal === "SIGTERM") return { reason: "killed", exitCode: -1 };
  return signal
    ? { reason: "crashed", exitCode: -1 }
    : { reason: "abnormal-exit", exitCode: code ?? -1 };
}

/** A snap may not write to the hidden folders of the home folder, where apps keep their data. */
function snapFolder(name: string): string {
  return join(homedir(), "snap", "chromium", "common", name, "pages");
}

function browserArguments(options: BrowserOptions, profile: string): string[] {
  return [
    `--app=${options.url}`,
    `--user-data-dir=${profile}`,
    `--window-size=${options.width},${options.height}`,
    `--class=${options.name}`,
    "--remote-debugging-pipe",
    // All traffic passes the app's proxy, loopback included.
    `--proxy-server=http://127.0.0.1:${options.proxyPort}`,
    "--proxy-bypass-list=<-loopback>",
    "--webrtc-ip-handling-policy=disable_non_proxied_udp",
    "--disable-quic",
    // The proxy resolves all names. The browser's own look-ups (WebRTC) could carry data out.
    "--host-resolver-rules=MAP * ^NOTFOUND, EXCLUDE 127.0.0.1",
    // Hides the warning bar about such options.
    "--test-type",
    `--enable-features=${WANTED_FEATURES.join(",")}`,
    // Without these two the window shows a status bubble over links, and has a browser's commands.
    // The id belongs to no installed app.
    "--force-app-mode",
    `--app-id=${"a".repeat(32)}`,
    ...QUIET_BROWSER,
    ...(options.userAgent === undefined ? [] : [`--user-agent=${options.userAgent}`]),
    ...(options.devToolsPort === undefined
      ? []
      : [`--remote-debugging-port=${options.devToolsPort}`]),
    ...(options.headless ? ["--headless"] : []),
    ...superuserOptions(),
  ];
}

const WANTED_FEATURES = [
  // A script can take the keyboard focus only in frames whose permissions policy allows it.
  "BlockingFocusWithoutUserActivation",
  // The proxy requests one process per origin with the Origin-Agent-Cluster header. Without this
  // feature the browser discards the process it has prepared when it sees the header, and starts another.
  "OriginKeyedProcessesByDefault",
  // By default, network requests run in a process of their own. When that process dies, pages that are
  // loading and large messages on their way are lost.
  "NetworkServiceInProcess2",
];

const UNWANTED_FEATURES = [
  // Pages would never get the compiled scripts that the browser has stored, and parse them at each start.
  "BackgroundResourceFetch",
  // In a process of its own, a sandboxed `srcdoc` frame would start before the shell's guards.
  "IsolateSandboxedIframes",
  "LocalNetworkAccessChecks",
  "MediaRouter",
  "OptimizationHints",
  "Translate",
  // These load parts of a browser's toolbar ahead of time, in processes of their own.
  "PreloadTopChromeWebUI",
  "WebUIOmniboxAimPopup",
  "WebUIOmniboxPopup",
];

/** Turns off browser features that an app's window has no use for. */
const QUIET_BROWSER = [
  "--no-first-run",
  "--no-default-browser-check",
  "--no-service-autorun",
  "--noerrdialogs",
  "--hide-crash-restore-bubble",
  "--disable-background-networking",
  "--disable-breakpad",
  "--disable-component-update",
  "--disable-default-apps",
  "--disable-domain-reliability",
  "--disable-extensions",
  "--disable-search-engine-choice-screen",
  "--disable-sync",
  `--disable-features=${UNWANTED_FEATURES.join(",")}`,
  // Agents work in pages while the person looks at other windows.
  "--disable-backgrounding-occluded-windows",
  "--disable-renderer-backgrounding",
  // Avoids a prompt to unlock the key ring; the browser stores no secrets.
  "--password-store=basic",
  "--use-mock-keychain",
];
