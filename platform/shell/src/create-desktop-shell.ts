/*
 * Ties the desktop shell together: it starts a proxy, passes a startup address on or opens it
 * itself, and shows the app's window in a browser process of its own. The constructor begins this
 * in the background, and browsers asked for early wait on a shared promise until they may start. A
 * browser starts before it is bound to a window; its request for the window document is held until
 * the window is handed over. Menu, theme and zoom changes act on the one current window. Closing
 * ends the browsers first, then the proxy and the inbox.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Protocol } from "devtools-protocol/types/protocol.js";
import { AddressInbox, addressToOpen, handOver } from "./address-inbox.ts";
import {
  type ApplicationMenu,
  createApplicationMenu,
  type MenuCommands,
} from "./application-menu.ts";
import { createAddressMap } from "./chromium/addresses.ts";
import type { BrowserPage } from "./chromium/browser-page.ts";
import {
  type BrowserProcess,
  fileNameLocale,
  hasDisplay,
  startBrowser,
} from "./chromium/browser-process.ts";
import { BrowserWindow, type WindowOwner } from "./chromium/browser-window.ts";
import type { DevToolsSession } from "./chromium/devtools.ts";
import { MessageRouter } from "./chromium/page-messages.ts";
import { PageProxy } from "./chromium/page-proxy.ts";
import type { PageServices } from "./chromium/page-services.ts";
import { RequestRules } from "./chromium/request-rules.ts";
import { BrowserSession } from "./chromium/shell-session.ts";
import {
  hasWindowManager,
  nameNextWindow,
  rememberFocusedWindow,
} from "./chromium/window-manager.ts";
import { AppProcess } from "./desktop-app.ts";
import { DesktopDialogs, notice } from "./desktop-dialogs.ts";
import type { DesktopShell, ShellOptions } from "./desktop-shell.ts";
import { DesktopSystem } from "./desktop-system.ts";
import type { ShellImage } from "./image.ts";
import type { MenuTemplate } from "./menu.ts";
import type { SchemePrivileges } from "./session.ts";
import { drawWithSystem } from "./thumbnails.ts";
import type { ShellWindow, WindowFrame, WindowOptions } from "./window.ts";

/** The zoom levels of the View menu. */
const ZOOM_FACTORS = [0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3];

/** Gives the keyboard to the application menu. */
const MENU_KEY = "F10";

/** How long quitting waits for stored data to be cleared. */
const CLEARING_TIME_MS = 1_000;

/** A browser that runs, and whose document waits for the window that it is to show. */
interface StartedBrowser {
  browser: BrowserProcess;
  /** Whether the document draws the title and the buttons that a window manager would. */
  drawsButtons: boolean;
  /**
   * Set only for a frame marked inactive. Returns the focus to the window that had it before the
   * browser started.
   */
  giveKeyboardBack: (() => Promise<void>) | undefined;
  /**
   * Resolves the promise that the document request waits for. Until it is called, the browser has
   * nothing to show.
   */
  show(window: BrowserWindow): void;
}

/** Starts the shell on this machine's Chromium. Call it once per process. */
export function createDesktopShell(options: ShellOptions): DesktopShell {
  return new ChromiumShell(options);
}

class ChromiumShell implements DesktopShell, WindowOwner {
  readonly app: AppProcess;
  readonly session: BrowserSession;
  readonly messages = new MessageRouter();
  readonly dialogs: DesktopDialogs;
  readonly system: DesktopSystem;
  readonly services: PageServices;
  readonly #options: ShellOptions;
  readonly #proxy: PageProxy;
  readonly #inbox = new AddressInbox((url) => this.#openUrl(url));
  /**
   * Every browser started and not yet exited, including those of small windows. A new one starts
   * only after these have gone, and closing waits for them too.
   */
  readonly #browsers = new Set<BrowserProcess>();
  /** Resolves when browsers can be started. */
  readonly #browsersCanStart = Promise.withResolvers<void>();
  /**
   * Taken by whichever window opens next and cleared at once, so that no two windows share a
   * browser.
   */
  #prepared: Promise<StartedBrowser> | undefined;
  /**
   * Stays 0 until the proxy listens, which createWindow takes as the sign that it is too early.
   */
  #proxyPort = 0;
  #schemes: SchemePrivileges[] = [];
  #window: BrowserWindow | undefined;
  #menu: ApplicationMenu;
  #lastPageId = 0;
  #theme: "system" | "light" | "dark" = "system";

  constructor(options: ShellOptions) {
    this.#options = options;
    this.app = new AppProcess(options, {
      settleLastWork: async () => this.#window?.lastWork.settle() ?? "leave",
      finishLastWork: async () => this.#window?.lastWork.finish(),
      close: () => this.#close(),
      windowCount: () => (this.#window ? 1 : 0),
    });
    // A function rather than a list, because registerSchemes replaces the array after the address
    // map and the services have been built.
    const schemes = () => this.#schemes.map(({ scheme }) => scheme);
    const addresses = createAddressMap(schemes);
    const proxy = new PageProxy(addresses);
    this.#proxy = proxy;
    const requests = new RequestRules(
      () => proxy.handledOrigins,
      (url) => proxy.addressOfHandled(url),
    );
    this.session = new BrowserSession(proxy, requests, addresses, () =>
      join(this.app.userDataFolder, "pages-to-clear.json"),
    );
    this.services = {
      addresses,
      requests,
      schemes,
      transfers: proxy.transfers,
      messages: this.messages,
      session: this.session,
      accelerators: () => this.#accelerators(),
      emulatedMedia: () => this.#emulatedMedia(),
      saveDownload: (download, folder) => void this.dialogs.saveDownload(download, folder),
      chooseFile: () => this.dialogs.chooseFile(),
      pageCrashed: () =>
        this.app.emit("process-gone", { kind: "page", reason: "crashed", exitCode: -1 }),
    };
    // An empty menu stands in until setApplicationMenu is called, so that a window and the
    // accelerators can rely on there being one.
    this.#menu = createApplicationMenu([], options.name, this.#menuCommands());
    this.dialogs = new DesktopDialogs(
      {
        // Without an owner, or with a destroyed one, the dialog goes to the app's current window,
        // if it has one.
        openWindow: (owner) =>
          owner?.isDestroyed() === false ? (owner as BrowserWindow) : this.#window,
        openSmallWindow: (title) => this.#openSmallWindow(title),
      },
      options.name,
      options.automation,
    );
    this.system = new DesktopSystem(
      this.app.initialEnvironment,
      options.automation,
      (path, longerSide) => this.#drawThumbnail(path, longerSide),
    );
    // Comes last, as it uses the members set above. It isn't awaited, and handles its own
    // failures.
    void this.#start();
  }

  registerSchemes(schemes: SchemePrivileges[]): void {
    this.#schemes = schemes;
  }

  async prepareWindow(frame: WindowFrame): Promise<void> {
    this.#prepared = this.#startBrowser(frame);
    // A failure is silenced only here. The stored promise still rejects, so the window that takes
    // it reports the error through fail.
    await this.#prepared.catch(() => {});
  }

  createWindow(options: WindowOptions): ShellWindow {
    if (this.#window) throw new Error("The app shows one window at a time, and it is open.");
    if (!this.#proxyPort) throw new Error("A window can be created once the app is ready.");
    const window = new BrowserWindow(this, options);
    this.#window = window;
    window.showMenus(this.#menu.menus);
    // Goes on for as long as the browser runs, so the window is returned before there is a browser
    // behind it.
    this.#open(window, options).catch((error) => window.fail(error));
    return window;
  }

  toAppAddress(url: string): string {
    return this.services.addresses.toApp(url);
  }

  setApplicationMenu(template: MenuTemplate): void {
    this.#menu = createApplicationMenu(template, this.app.name, this.#menuCommands());
    this.#window?.showMenus(this.#menu.menus);
    // Documents that are already loaded hold the previous list, so they are sent the new one.
    this.#window?.evaluateInFrames(`kyrSetAccelerators(${JSON.stringify(this.#accelerators())})`);
  }

  setThemeSource(source: "system" | "light" | "dark"): void {
    this.#theme = source;
    this.#window?.applyMedia();
  }

  newPageId(): number {
    return ++this.#lastPageId;
  }

  pageCreated(page: BrowserPage): void {
    this.app.emit("page-created", { page });
  }

  chooseMenuItem(id: number): void {
    this.#menu.choose(id);
  }

  chooseAccelerator(keys: string): void {
    if (keys === MENU_KEY) this.#window?.parts.menu.focus();
    else this.#menu.press(keys);
  }

  windowShown(session: DevToolsSession): void {
    this.session.connect(session).catch(() => {
      // The window has closed already; the next one clears the remaining origins.
    });
  }

  windowClosed(failure?: Error): void {
    // Cleared before the event is emitted, so that a listener can create the next window at once;
    // createWindow throws while one is set.
    this.#window = undefined;
    this.session.disconnect();
    if (!failure) this.app.emit("window-all-closed", undefined);
  }

  async #start(): Promise<void> {
    try {
      this.#proxyPort = await this.#proxy.listen();
      const { userDataFolder } = this.app;
      const url = addressToOpen();
      // Must come before browsers are allowed to start: a process that has handed over its address
      // exits without having opened one.
      if (url && (await handOver(url, userDataFolder))) return this.app.exit(0);
      this.#browsersCanStart.resolve();
      await this.app.listening;
      this.#inbox.open(userDataFolder);
      if (url) this.#openUrl(url);
      this.app.becomeReady();
    } catch (error) {
      // When no browser is waiting, nothing else would handle the rejection. Browsers that do wait
      // still get the error, and if the promise was resolved before the failure, rejecting it has
      // no effect.
      this.#browsersCanStart.promise.catch(() => {});
      this.#browsersCanStart.reject(error);
      this.app.failToStart(error);
    }
  }

  #openUrl(url: string): void {
    this.app.emit("open-url", { url, preventDefault: () => {} });
  }

  /** Shows a window in a browser of its own, which ends with it. */
  async #open(window: BrowserWindow, options: WindowOptions): Promise<void> {
    const started = this.#prepared ?? this.#startBrowser(options);
    this.#prepared = undefined;
    const { browser, drawsButtons, giveKeyboardBack, show } = await started;
    // The window may have been closed while its browser was starting. The browser then goes
    // without ever getting its document.
    if (window.isDestroyed()) return browser.close();
    window.open(browser);
    show(window);
    // Has to precede any toggle, which without a manager swaps between the screen's bounds and the
    // remembered ones instead of setting a window state.
    window.bounds.hasManager = !drawsButtons;
    if (hasDisplay()) window.bounds.fitScreen();
    // Waits until the new window has taken the focus; given back earlier, the focus would be taken
    // again.
    if (giveKeyboardBack) void window.untilFocused().then(giveKeyboardBack);
    const gone = await browser.exited;
    if (gone) this.app.emit("process-gone", { kind: "browser", ...gone });
  }

  async #startBrowser(frame: WindowFrame): Promise<StartedBrowser> {
    const headless = !hasDisplay();
    if (headless && !this.#options.automation)
      console.warn("[shell] There is no display here, so nobody can see the window.");
    // Without a display the query is skipped and hasManager is false, so the document draws the
    // buttons. The last entry yields no value; it only holds the start back, or fails it when the
    // shell couldn't start.
    const [hasManager, env] = await Promise.all([
      !headless && hasWindowManager(),
      fileNameLocale(),
      this.#browsersCanStart.promise,
    ]);
    const drawsButtons = !hasManager;
    // The browsers share one data folder, which Chromium lets only one process use at a time.
    await Promise.all([...this.#browsers].map((browser) => browser.exited));
    // Has to be asked before the browser starts, because its window may take the focus.
    const giveKeyboardBack = frame.inactive ? await rememberFocusedWindow() : undefined;
    const shown = Promise.withResolvers<BrowserWindow>();
    // The browser can request this address at once; the answer waits for show to supply the
    // window, whose html fills it.
    const url = this.#proxy.serveWindowDocument(async () =>
      (await shown.promise).html({ icon: iconAddress(frame.iconPath), drawsButtons }),
    );
    const browser = startBrowser({
      url,
      headless,
      name: this.app.name,
      dataFolder: join(this.app.userDataFolder, "pages"),
      proxyPort: this.#proxyPort,
      userAgent: this.app.changedUserAgent,
      width: frame.width,
      height: frame.height,
      devToolsPort: this.#options.automation?.devToolsPort,
      env,
    });
    this.#browsers.add(browser);
    void browser.exited.then(() => this.#browsers.delete(browser));
    // Only a window manager shows this title. The call isn't awaited, because it may watch the
    // display for up to a minute until the window appears.
    if (!drawsButtons && browser.pid) void nameNextWindow(browser.pid, frame.title);
    return { browser, drawsButtons, giveKeyboardBack, show: shown.resolve };
  }

  async #openSmallWindow(title: string): Promise<BrowserWindow | undefined> {
    if (!hasDisplay()) return undefined;
    await this.app.whenReady();
    const options: WindowOptions = { width: 560, height: 300, title, page: { devTools: false } };
    // The small window isn't the app's window: its owner ignores showing and closing, so that
    // neither the session nor #window changes and no window-all-closed is emitted.
    const owner: WindowOwner = {
      services: this.services,
      newPageId: () => this.newPageId(),
      pageCreated: (page) => this.pageCreated(page),
      chooseMenuItem: () => {},
      chooseAccelerator: () => {},
      windowShown: () => {},
      windowClosed: () => {},
    };
    const window = new BrowserWindow(owner, options);
    this.#open(window, options).catch((error) => window.fail(error));
    return window;
  }

  async #close(): Promise<void> {
    const time = new Promise((resolve) => setTimeout(resolve, CLEARING_TIME_MS));
    // Clearing gets at most a second, so that a stuck browser can't keep the app from quitting.
    await Promise.race([this.session.settled(), time]);
    this.#window?.end();
    // A dialog may have a small window, and so a browser, of its own.
    for (const browser of this.#browsers) browser.close();
    // The proxy closes only after the browsers have exited, since they load through it.
    await Promise.all([...this.#browsers].map((browser) => browser.exited));
    this.#proxy.close();
    this.#inbox.close();
  }

  async #drawThumbnail(path: string, longerSide: number): Promise<ShellImage> {
    const png = await drawWithSystem(path, longerSide);
    // Checked after the drawing, during which the window may have closed.
    if (!this.#window) throw new Error("There is no window to draw a thumbnail in.");
    return await this.#window.resize(png, longerSide);
  }

  #menuCommands(): MenuCommands {
    return {
      about: () => void this.#showAbout(),
      quit: () => this.app.quit(),
      closeWindow: () => this.#window?.close(),
      minimise: () => this.#window?.bounds.setState("minimized"),
      toggleMaximised: () => this.#window?.bounds.toggle("maximized"),
      toggleFullScreen: () => this.#window?.bounds.toggle("fullscreen"),
      reload: () => this.#window?.reload(),
      zoom: (step) => this.#zoom(step),
      edit: (command) => this.#window?.edit(command),
    };
  }

  async #showAbout(): Promise<void> {
    const { name, version } = this.app;
    await this.dialogs.showMessageBox(notice("info", name, `Version ${version}`), this.#window);
  }

  #zoom(step: -1 | 0 | 1): void {
    const window = this.#window;
    if (!window) return;
    const larger = ZOOM_FACTORS.find((factor) => factor > window.zoomFactor);
    const smaller = ZOOM_FACTORS.findLast((factor) => factor < window.zoomFactor);
    // From 1, a step up gives 1.1 and a step down 0.9; from 1.2, which isn't in the list, they
    // give 1.25 and 1.1. Step 0 resets to 1. At 3 there is no larger factor, so the zoom stays as
    // it is.
    window.zoomFactor = (step > 0 ? larger : step < 0 ? smaller : 1) ?? window.zoomFactor;
  }

  #accelerators(): string[] {
    // The menu key is listed even when the menu is empty; chooseAccelerator handles it before the
    // menu's own keys.
    return [MENU_KEY, ...this.#menu.accelerators];
  }

  /**
   * An empty list overrides nothing, so pages follow the system's colour scheme.
   */
  #emulatedMedia(): Protocol.Emulation.SetEmulatedMediaRequest {
    return {
      features:
        this.#theme === "system" ? [] : [{ name: "prefers-color-scheme", value: this.#theme }],
    };
  }
}

function iconAddress(path: string | undefined): string | undefined {
  if (!path || !existsSync(path)) return undefined;
  // Embedded in the document, the icon needs no request of its own. A missing file leaves the
  // window without an icon instead of failing it.
  return `data:image/png;base64,${readFileSync(path, "base64")}`;
}
