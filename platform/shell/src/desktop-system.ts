import { spawn } from "node:child_process";
import { once } from "node:events";
import { stat } from "node:fs/promises";
import { isAbsolute } from "node:path";
import type { Automation } from "./automation.ts";
import { browserPath, hasDisplay } from "./chromium/browser-process.ts";
import { superuserOptions } from "./find-chromium.mjs";
import type { ShellImage } from "./image.ts";
import type { SystemPrograms } from "./system.ts";

const OPENERS: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: ["open"],
  win32: ["rundll32", "url.dll,FileProtocolHandler"],
};

/** How long a failure is waited for, as an opener may live as long as the program that it started. */
const OPENING_TIME_MS = 3_000;

/** Opens addresses and files with the system's opener command. */
export class DesktopSystem implements SystemPrograms {
  readonly #env: NodeJS.ProcessEnv;
  readonly #automation: Automation | undefined;
  readonly #drawThumbnail: (path: string, longerSide: number) => Promise<ShellImage>;

  /** @param env the environment of the programs that are opened */
  constructor(
    env: NodeJS.ProcessEnv,
    automation: Automation | undefined,
    drawThumbnail: (path: string, longerSide: number) => Promise<ShellImage>,
  ) {
    this.#env = env;
    this.#automation = automation;
    this.#drawThumbnail = drawThumbnail;
  }

  async openExternal(url: string): Promise<void> {
    if (!/^[a-z][a-z0-9+.-]*:/i.test(url)) throw new Error(`"${url}" is no address.`);
    if (this.#automation?.onOpen) return this.#automation.onOpen({ url });
    await this.#openWithSystem(url);
  }

  async openPath(path: string): Promise<string> {
    try {
      await stat(path);
      if (this.#automation?.onOpen) this.#automation.onOpen({ path });
      else await this.#openWithSystem(path);
      return "";
    } catch (error) {
      return (error as Error).message;
    }
  }

  thumbnail(path: string, longerSide: number): Promise<ShellImage> {
    return this.#drawThumbnail(path, longerSide);
  }

  /**
   * Opens an address or an absolute path. Throws when no program can. On a busy machine an opener may
   * fail later than that is waited for; the next program is then still tried.
   */
  #openWithSystem(target: string): Promise<void> {
    const isWaitedFor = once(AbortSignal.timeout(OPENING_TIME_MS), "abort").then(() => {});
    return Promise.race([this.#tryPrograms(target), isWaitedFor]);
  }

  async #tryPrograms(target: string): Promise<void> {
    const [command, ...options] = OPENERS[process.platform] ?? ["xdg-open"];
    if (await succeeds(command!, [...options, target], this.#env)) return;
    const isForBrowser = /^https?:|\.(pdf|md|txt)$/i.test(target);
    if (
      isForBrowser &&
      hasDisplay() &&
      (await succeeds(browserPath(), browserOptions(target), this.#env))
    )
      return;
    if (/^https?:/i.test(target)) {
      throw new Error(
        "No web browser could be opened. Choose a default browser in the system's settings, then try again.",
      );
    }
    const kind = isAbsolute(target) ? "files" : "links";
    throw new Error(`No program on this computer opens such ${kind}.`);
  }
}

/**
 * Arguments that open an ordinary window of the app's Chromium, for systems without a default
 * browser.
 */
function browserOptions(target: string): string[] {
  return [...superuserOptions(), "--no-first-run", "--no-default-browser-check", target];
}

/** Whether a program exits with 0. */
async function succeeds(
  command: string,
  options: readonly string[],
  env: NodeJS.ProcessEnv,
): Promise<boolean> {
  const child = spawn(command, options, { env, detached: true, stdio: "ignore" });
  child.unref();
  return once(child, "exit").then(
    ([code]) => code === 0,
    () => false,
  );
}
