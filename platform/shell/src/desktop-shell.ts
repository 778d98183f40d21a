/**
 * The desktop shell: a window, its pages and the system around them, for a main process that runs
 * in Node.
 *
 * `createDesktopShell` (create-desktop-shell.ts) returns a `DesktopShell`. The entry of the main
 * process passes its parts to the services as arguments, so that tests can pass plain objects
 * instead. Bridge scripts use only `page-endpoint.ts`.
 *
 * | module            | what it states                                                            |
 * |-------------------|---------------------------------------------------------------------------|
 * | app.ts            | names, folders and versions; ready, quitting, relaunching, deep links     |
 * | window.ts         | the window, its page, the views that lie over that page                   |
 * | page.ts           | one page: loading, messages, scripts, frames, events, navigation guards   |
 * | session.ts        | rules for all pages: proxy, permissions, requests, URL schemes, storage   |
 * | page-messages.ts  | the main process's end of the messages between it and its pages           |
 * | page-endpoint.ts  | the page's end, for bridge scripts: calls, events, globals, dropped files |
 * | dialogs.ts        | message boxes, file and folder pickers, the error box                     |
 * | menu.ts           | the application menu and its accelerators                                 |
 * | system.ts         | what other programs do: open an address, open a file, draw a thumbnail    |
 * | data-folder.ts    | which entries of the user-data folder are the shell's                     |
 * | automation.ts     | what a test driver may do in place of the person                          |
 *
 * Every argument, event and result uses the app's own addresses (`kyr-app://host/`). The browser's
 * form of them stays inside the shell.
 *
 * Listeners are added with `on(event, listener)`, which returns the function that removes them.
 * Operations that return nothing take effect asynchronously, in the order of the calls.
 *
 * Rules that hold for every page, always, and therefore have no operation:
 * - The bridge script runs in a context that page scripts can't reach; pages have no Node.
 * - A page can't open a window, and nothing that it embeds can replace the page around it.
 * - WebRTC sends nothing past the proxy, and the browser resolves no host names.
 * - A frame that a page embeds is not trusted: it has no cookies, its console is not relayed, its
 *   results are limited in size, and it gets the keyboard only by the person's click or Tab.
 * - The browser keeps its process sandbox, unless the superuser starts the app.
 *
 * On macOS the Dock, the title bar and the window's opacity are the browser's own, so nothing here
 * changes them.
 */
import type { DesktopApp } from "./app.ts";
import type { Automation } from "./automation.ts";
import type { Dialogs } from "./dialogs.ts";
import type { MenuTemplate } from "./menu.ts";
import type { PageMessages } from "./page-messages.ts";
import type { SchemePrivileges, ShellSession } from "./session.ts";
import type { SystemPrograms } from "./system.ts";
import type { ShellWindow, WindowFrame, WindowOptions } from "./window.ts";

/** The options of `createDesktopShell`. */
export interface ShellOptions {
  name: string;
  version: string;
  appFolder: string;
  /** The folder of shipped files. Setting it marks the app as an installed build. */
  resourcesFolder?: string;
  automation?: Automation;
}

export interface DesktopShell {
  readonly app: DesktopApp;
  /** The session that every page belongs to. */
  readonly session: ShellSession;
  readonly messages: PageMessages;
  readonly dialogs: Dialogs;
  readonly system: SystemPrograms;
  /** Registers all of the app's URL schemes. Call it before the app is ready. */
  registerSchemes(schemes: SchemePrivileges[]): void;
  /**
   * Starts the browser for the first window ahead of `createWindow`, which then gets the same frame.
   * Resolves when its process runs, or can't; `createWindow` reports why.
   */
  prepareWindow(frame: WindowFrame): Promise<void>;
  /**
   * Opens the window. It can be used at once: calls are queued until the browser has started.
   * Throws while another window is open.
   */
  createWindow(options: WindowOptions): ShellWindow;
  /** The app's form of an address that a page names, as in a stack. Other addresses stay as they are. */
  toAppAddress(url: string): string;
  /** Replaces the menu of the window, or of the next one. */
  setApplicationMenu(template: MenuTemplate): void;
  /** Whether pages see a light or a dark system; "system" follows the system's own setting. */
  setThemeSource(source: "system" | "light" | "dark"): void;
}
