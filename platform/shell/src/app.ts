import type { ShellPage } from "./page.ts";

/** The app as a process: what it is called, where its files lie, how it starts and ends. */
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
   * The program that runs the app. Started with a script as its argument it runs that script alone,
   * with inherited pipes.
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
  /** What pages call themselves to servers. Set it before the first window. */
  userAgent: string;

  /** Resolves when windows can be created, never before the current turn of the event loop ends. */
  whenReady(): Promise<void>;
  /** How many windows are open. */
  windowCount(): number;
  /** Tells "before-quit", closes the window and ends the process with code 0. */
  quit(): void;
  /** Ends the process at once, without "before-quit". */
  exit(code: number): void;
  /** Has the app start again, with the same arguments, once this process has ended. */
  relaunch(): void;

  on<Event extends keyof AppEvents>(
    event: Event,
    listener: (detail: AppEvents[Event]) => void,
  ): () => void;
}

export interface AppEvents {
  /** There is a new page, which has not loaded anything. Told before anybody else has the page. */
  "page-created": { readonly page: ShellPage };
  /** The last window has closed. The app runs on until `quit` is called. */
  "window-all-closed": undefined;
  /** The app is about to quit. Nothing waits for the listeners' promises. */
  "before-quit": undefined;
  /**
   * The person turned to the app again, in the Dock of macOS, where it may run without a window.
   * This shell never tells it: the browser has the place there, and it ends with the window.
   */
  activate: undefined;
  /**
   * The system opens an address with the app, such as a deep link: the app was started with it as an
   * argument. An app that runs already gets it too, and the new process ends.
   */
  "open-url": OpenUrlEvent;
  /** A process of the browser ended otherwise than by being closed. */
  "process-gone": ProcessGone;
}

export interface OpenUrlEvent {
  readonly url: string;
  /** Says that the app has taken care of the address. */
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
  /**
   * Version of the browser that draws the pages, such as "156.0.8078.159". The first look at it waits
   * for the browser's program to tell.
   */
  readonly browser: string;
  /** Version of the script runtime, such as "26.15.1". */
  readonly runtime: string;
  /** Version of the operating system. */
  readonly system: string;
}
