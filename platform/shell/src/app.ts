import type { ShellPage } from "./page.ts";

/** The app's process: its name, folders and life cycle. */
export interface DesktopApp {
  readonly name: string;
  readonly version: string;
  /** Whether this is an installed build and not a working copy of the sources. */
  readonly isPackaged: boolean;
  /** The folder that holds the app's package.json. */
  readonly appFolder: string;
  /** The folder of files shipped beside the app; only an installed build has one. */
  readonly resourcesFolder: string | undefined;
  /**
   * The executable that runs the app. Given a script as its argument, it runs only that script.
   */
  readonly executablePath: string;
  /** The folder in which the system keeps every app's data. */
  readonly applicationDataFolder: string;
  /**
   * The folder of this app's data: at first the app's name in `applicationDataFolder`. Move it
   * before the app is ready; it is not created here.
   */
  userDataFolder: string;
  readonly versions: ShellVersions;
  /**
   * The user agent of all pages. Set it before the first window. Using it blocks while the browser
   * prints its version.
   */
  userAgent: string;

  /**
   * Resolves when windows can be created, never before the current turn of the event loop ends. Call it
   * once the app has its listeners: addresses to open and changed settings wait for this call.
   */
  whenReady(): Promise<void>;
  /** How many windows are open. */
  windowCount(): number;
  /**
   * Does the window's last work, which may call the quit off. Otherwise emits "before-quit", closes the
   * window and ends the process with code 0.
   */
  quit(): void;
  /** Ends the process at once, without "before-quit". */
  exit(code: number): void;
  /**
   * Starts the app again, with the same arguments, once this process has ended. A quit that is called
   * off calls this off too.
   */
  relaunch(): void;

  on<Event extends keyof AppEvents>(
    event: Event,
    listener: (detail: AppEvents[Event]) => void,
  ): () => void;
}

export interface AppEvents {
  /**
   * A page was created and has loaded nothing yet. Emitted before the page is returned to its
   * creator.
   */
  "page-created": { readonly page: ShellPage };
  /** The last window has closed. The app runs on until `quit` is called. */
  "window-all-closed": undefined;
  /** The app is about to quit. Nothing waits for the listeners' promises. */
  "before-quit": undefined;
  /**
   * The app was activated in the macOS Dock. This shell never emits it: the Dock icon is the
   * browser's, and disappears with the window.
   */
  activate: undefined;
  /**
   * The app was started with an address, such as a deep link, as its argument. If the app is
   * running already, that instance gets the event and the new process exits.
   */
  "open-url": OpenUrlEvent;
  /**
   * The program that started the app has changed these variables of the environment. `process.env` still
   * has the old values.
   */
  "settings-changed": Readonly<Record<string, string>>;
  /** A process of the browser has ended unexpectedly. */
  "process-gone": ProcessGone;
}

export interface OpenUrlEvent {
  readonly url: string;
  /** Marks the address as handled. */
  preventDefault(): void;
}

export interface ProcessGone {
  /** Which process: the whole browser, or the one that draws a page. */
  readonly kind: "browser" | "page";
  readonly reason: "abnormal-exit" | "crashed" | "oom" | "launch-failed" | "killed";
  readonly exitCode: number;
}

export interface ShellVersions {
  /** Version of this shell. */
  readonly shell: string;
  /** Version of the browser, such as "156.0.8078.159". The first call runs the browser for it. */
  browser(): Promise<string>;
  /** Version of the script runtime, such as "26.15.1". */
  readonly runtime: string;
  /** Version of the operating system. */
  readonly system: string;
}
