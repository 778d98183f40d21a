/**
 * The desktop shell: a window, its pages and the system around them, for a main process that runs
 * in Node.
 *
 * `createDesktopShell` (create-desktop-shell.ts) gives one `DesktopShell`. The entry of the main
 * process makes it and hands its parts to the services as arguments, so that a test can hand them
 * plain objects instead. Bridge scripts use `page-endpoint.ts` and nothing else of this package.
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
 * | automation.ts     | what a test driver may do in place of the person                          |
 *
 * Addresses are always the app's own (`kyr-app://host/`), in every argument, event and answer; how
 * the browser underneath names them is the shell's own business.
 *
 * Listeners are added with `on(event, listener)`, which returns the function that removes them.
 * Whatever returns nothing takes effect in the order of the calls, without waiting.
 *
 * Rules that hold for every page, always, and therefore have no operation:
 * - The bridge script runs in a context that page scripts can't reach; pages have no Node.
 * - A page can't open a window, and nothing that it embeds can replace the page around it.
 * - WebRTC sends nothing past the proxy.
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
import type { ShellWindow, WindowOptions } from "./window.ts";

/** What `createDesktopShell` is told about the app. */
export interface ShellOptions {
  name: string;
  version: string;
  appFolder: string;
  /** Names the folder of shipped files, and with it says that this is an installed build. */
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
  /** Names the app's own URL schemes, all of them at once, before the app is ready. */
  registerSchemes(schemes: SchemePrivileges[]): void;
  /**
   * Opens the window. It can be used at once: what is asked of it before the browser is there
   * happens when it is. The app shows one window at a time; a second one is refused.
   */
  createWindow(options: WindowOptions): ShellWindow;
  /** Replaces the menu of the window, or of the next one. */
  setApplicationMenu(template: MenuTemplate): void;
  /** Whether pages see a light or a dark system; "system" follows the system's own setting. */
  setThemeSource(source: "system" | "light" | "dark"): void;
}
