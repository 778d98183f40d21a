import { spawn } from "node:child_process";
import { once } from "node:events";
import { stat } from "node:fs/promises";
import type { Automation } from "./automation.ts";
import type { ShellImage } from "./image.ts";
import type { SystemPrograms } from "./system.ts";

const OPENERS: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: ["open"],
  win32: ["rundll32", "url.dll,FileProtocolHandler"],
};

/** How long the opener is watched for a failure; it may live as long as the program that it started. */
const OPENING_TIME_MS = 3_000;

/** The system's own programs, reached by its command that opens things. */
export class DesktopSystem implements SystemPrograms {
  readonly #automation: Automation | undefined;
  readonly #drawThumbnail: (path: string, longerSide: number) => Promise<ShellImage>;

  constructor(
    automation: Automation | undefined,
    drawThumbnail: (path: string, longerSide: number) => Promise<ShellImage>,
  ) {
    this.#automation = automation;
    this.#drawThumbnail = drawThumbnail;
  }

  async openExternal(url: string): Promise<void> {
    if (!/^[a-z][a-z0-9+.-]*:/i.test(url)) throw new Error(`"${url}" is no address.`);
    if (this.#automation?.onOpen) return this.#automation.onOpen({ url });
    await openWithSystem(url);
  }

  async openPath(path: string): Promise<string> {
    try {
      await stat(path);
      if (this.#automation?.onOpen) this.#automation.onOpen({ path });
      else await openWithSystem(path);
      return "";
    } catch (error) {
      return (error as Error).message;
    }
  }

  thumbnail(path: string, longerSide: number): Promise<ShellImage> {
    return this.#drawThumbnail(path, longerSide);
  }
}

/** Hands an address or an absolute path over, and fails when the system says that it can't open it. */
async function openWithSystem(target: string): Promise<void> {
  const [command, ...options] = OPENERS[process.platform] ?? ["xdg-open"];
  const child = spawn(command!, [...options, target], { detached: true, stdio: "ignore" });
  child.unref();
  const started = AbortSignal.timeout(OPENING_TIME_MS);
  const [code] = await Promise.race([once(child, "exit"), once(started, "abort").then(() => [0])]);
  if (code !== 0) throw new Error(`The system found no program to open ${target}.`);
}
