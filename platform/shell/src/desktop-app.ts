import { spawn } from "node:child_process";
import { homedir, release } from "node:os";
import { join } from "node:path";
import { endProcess } from "@kyr/node-kit/end-process.ts";
import packageFile from "../package.json" with { type: "json" };
import type { AppEvents, DesktopApp, ShellVersions } from "./app.ts";
import { browserVersion, browserVersionSync } from "./chromium/browser-process.ts";
import type { ShellOptions } from "./desktop-shell.ts";
import { EventHub } from "./event-hub.ts";
import { connectLauncher, environmentBeforeLauncher } from "./launcher-link.ts";
import type { LastWorkDecision } from "./window.ts";

const A_DAY_MS = 24 * 60 * 60 * 1000;

/** The operations that quitting needs from the rest of the shell. */
export interface AppEnding {
  /** Does what the window must do before it closes, which may decide to keep the app running. */
  settleLastWork(): Promise<LastWorkDecision>;
  /** Does the same without the person, within half a minute. */
  finishLastWork(): Promise<void>;
  /** Closes the window and the browser, within a few seconds at most. */
  close(): Promise<void>;
  windowCount(): number;
}

/** Implements the app with the current process. */
export class AppProcess implements DesktopApp {
  readonly name: string;
  readonly version: string;
  readonly appFolder: string;
  readonly resourcesFolder: string | undefined;
  readonly executablePath = process.execPath;
  readonly applicationDataFolder = applicationDataFolder();
  readonly versions: ShellVersions = new Versions();
  userDataFolder: string;
  readonly #events = new EventHub<AppEvents>();
  readonly #ready = Promise.withResolvers<void>();
  readonly #listening = Promise.withResolvers<void>();
  /** Resolves when the app has its listeners, which it shows by calling `whenReady`. */
  readonly listening = this.#listening.promise;
  readonly #ending: AppEnding;
  /** For the app's next start and for other programs, which must not get the settings of this run. */
  readonly initialEnvironment = environmentBeforeLauncher();
  readonly #askLauncher = connectLauncher({
    onGone: () => this.#quitUnattended(),
    onSettings: (changed) => this.#events.emit("settings-changed", changed),
    listening: this.listening,
  });
  #userAgent: string | undefined;
  #isQuitting = false;

  constructor({ name, version, appFolder, resourcesFolder }: ShellOptions, ending: AppEnding) {
    this.name = name;
    this.version = version;
    this.appFolder = appFolder;
    this.resourcesFolder = resourcesFolder;
    this.userDataFolder = join(this.applicationDataFolder, name);
    this.#ending = ending;
    for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const)
      process.on(signal, () => this.#quitUnattended());
  }

  get isPackaged(): boolean {
    return this.resourcesFolder !== undefined;
  }

  get userAgent(): string {
    return this.#userAgent ?? this.#browserUserAgent();
  }

  set userAgent(userAgent: string) {
    this.#userAgent = userAgent === this.#browserUserAgent() ? undefined : userAgent;
  }

  /** The user agent to pass to the browser; undefined for its default. */
  get changedUserAgent(): string | undefined {
    return this.#userAgent;
  }

  whenReady(): Promise<void> {
    this.#listening.resolve();
    return this.#ready.promise;
  }

  windowCount(): number {
    return this.#ending.windowCount();
  }

  quit(): void {
    if (this.#isQuitting) return;
    void this.#ending.settleLastWork().then((decision) => {
      if (decision === "leave") this.#end();
      else process.off("exit", this.#startAgain);
    });
  }

  #quitUnattended(): void {
    void this.#ending.finishLastWork().then(() => this.#end());
  }

  #end(): void {
    if (this.#isQuitting) return;
    this.#isQuitting = true;
    this.#events.emit("before-quit", undefined);
    void this.#ending.close().finally(() => endProcess());
  }

  exit(code: number): void {
    process.exit(code);
  }

  relaunch(): void {
    process.off("exit", this.#startAgain);
    process.on("exit", this.#startAgain);
  }

  readonly #startAgain = (): void => {
    if (this.#askLauncher) {
      this.#askLauncher();
      return;
    }
    const line = [...process.execArgv, ...process.argv.slice(1)];
    const env = this.initialEnvironment;
    spawn(process.execPath, line, { env, detached: true, stdio: "inherit" }).unref();
  };

  on<Event extends keyof AppEvents>(event: Event, listener: (detail: AppEvents[Event]) => void) {
    return this.#events.on(event, listener);
  }

  emit<Event extends keyof AppEvents>(event: Event, detail: AppEvents[Event]): void {
    this.#events.emit(event, detail);
  }

  /** Resolves `whenReady`, and keeps the process alive until it quits, with or without a window. */
  becomeReady(): void {
    setInterval(() => {}, A_DAY_MS);
    this.#ready.resolve();
  }

  failToStart(error: unknown): void {
    // The app may call `whenReady` only later, and learns of the failure then.
    this.#ready.promise.catch(() => {});
    this.#ready.reject(error);
  }

  #browserUserAgent(): string {
    const major = browserVersionSync().split(".")[0];
    const system = {
      darwin: "Macintosh; Intel Mac OS X 10_15_7",
      win32: "Windows NT 10.0; Win64; x64",
    };
    const platform = system[process.platform as keyof typeof system] ?? "X11; Linux x86_64";
    return `Mozilla/5.0 (${platform}) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/${major}.0.0.0 Safari/537.36`;
  }
}

class Versions implements ShellVersions {
  readonly shell = packageFile.version;
  readonly runtime = process.versions.node;
  readonly system = release();
  #browser: Promise<string> | undefined;

  browser(): Promise<string> {
    this.#browser ??= browserVersion();
    return this.#browser;
  }
}

function applicationDataFolder(): string {
  if (process.platform === "darwin") return join(homedir(), "Library", "Application Support");
  if (process.platform === "win32")
    return process.env.APPDATA ?? join(homedir(), "AppData", "Roaming");
  return process.env.XDG_CONFIG_HOME || join(homedir(), ".config");
}
