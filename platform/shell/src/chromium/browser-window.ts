import type { DrawnMenu, EditCommand } from "../application-menu.ts";
import { EventHub } from "../event-hub.ts";
import type { WindowButton } from "../frame-page/window-buttons.ts";
import {
  type WindowDocument,
  type WindowMessage,
  windowDocument,
} from "../frame-page/window-document.ts";
import type { ShellImage } from "../image.ts";
import { callText } from "../page-scripts/script-text.ts";
import type {
  EmbeddedView,
  PageSettings,
  ShellWindow,
  WindowEvents,
  WindowOptions,
} from "../window.ts";
import { WINDOW_ORIGIN } from "./addresses.ts";
import { BrowserPage, type PageHolder } from "./browser-page.ts";
import type { BrowserProcess } from "./browser-process.ts";
import type { DevToolsSession } from "./devtools.ts";
import { FocusTracker } from "./focus-tracker.ts";
import { interceptSystemClose, LastWork } from "./last-work.ts";
import { type PageServices, prepareTarget } from "./page-services.ts";
import type { FrameRequests } from "./request-rules.ts";
import { runScript } from "./script-runner.ts";
import { PAGE_LIMITS } from "./transfers.ts";
import { WindowBounds } from "./window-bounds.ts";
import { WindowDialogs } from "./window-dialogs.ts";

/** What a window asks of the shell that opened it. */
export interface WindowOwner {
  readonly services: PageServices;
  newPageId(): number;
  pageCreated(page: BrowserPage): void;
  chooseMenuItem(id: number): void;
  chooseAccelerator(keys: string): void;
  /** The window's document is there, before its first page. */
  windowShown(session: DevToolsSession): void;
  /** The window has ended, with a failure when it could not open at all. */
  windowClosed(failure?: Error): void;
}

const PAGE_CRASHED = "The process that draws the window has crashed or was killed.";

const EDIT_KEYS: Record<EditCommand, { key: string; code: string; shift?: true }> = {
  undo: { key: "z", code: "KeyZ" },
  redo: { key: "z", code: "KeyZ", shift: true },
  cut: { key: "x", code: "KeyX" },
  copy: { key: "c", code: "KeyC" },
  paste: { key: "v", code: "KeyV" },
  selectAll: { key: "a", code: "KeyA" },
};

/** The window: a browser's app window, whose document holds the app's pages. */
export class BrowserWindow implements ShellWindow, PageHolder {
  readonly page: BrowserPage;
  /** The parts of the window's document. Their calls happen there, in order, and give nothing back. */
  readonly parts: WindowDocument;
  readonly dialogs: WindowDialogs;
  readonly bounds = new WindowBounds((use) => this.#withDocument(use));
  readonly lastWork = new LastWork();
  readonly #owner: WindowOwner;
  readonly #options: WindowOptions;
  readonly #events = new EventHub<WindowEvents>();
  readonly #pages = new Set<BrowserPage>();
  readonly #focus = new FocusTracker<BrowserPage>();
  readonly #adopted = Promise.withResolvers<void>();
  readonly #document = Promise.withResolvers<DevToolsSession>();
  #browser: BrowserProcess | undefined;
  #isShown = false;
  #isDestroyed = false;
  #isHidden = false;
  #focusRestored: Promise<void> | undefined;

  constructor(owner: WindowOwner, options: WindowOptions) {
    this.#owner = owner;
    this.#options = options;
    // A window may be closed before anything waits for its document.
    this.#document.promise.catch(() => {});
    this.parts = remoteParts((expression) =>
      this.#withDocument((session) => session.post("Runtime.evaluate", { expression })),
    );
    this.dialogs = new WindowDialogs(this.parts);
    this.page = this.#addPage(options.page, "on-top");
    this.page.on("loaded", () => this.parts.views.focusIfUnclaimed(this.page.id));
    this.page.on("loaded", () => void this.#takeTitle());
    this.page.on("crashed", () => this.#events.emit("crashed", { reason: PAGE_CRASHED }));
  }

  isDestroyed(): boolean {
    return this.#isDestroyed;
  }

  isMinimized(): boolean {
    return this.#isHidden;
  }

  show(): void {
    this.focus();
  }

  restore(): void {
    this.bounds.setState("normal");
  }

  focus(): void {
    this.bounds.bringToFront();
  }

  close(): void {
    if (this.lastWork.isEmpty()) this.#end();
    else void this.lastWork.finish().then(() => this.#end());
  }

  beforeClose(work: () => Promise<void>): void {
    this.lastWork.add(work);
    this.#withDocument((session) => interceptSystemClose(session, () => this.close()));
  }

  on<Event extends keyof WindowEvents>(
    event: Event,
    listener: (detail: WindowEvents[Event]) => void,
  ) {
    return this.#events.on(event, listener);
  }

  async capture(): Promise<ShellImage> {
    const session = await this.#document.promise;
    const { data } = await session.send("Page.captureScreenshot", { format: "png" });
    return imageOf(Buffer.from(data, "base64"));
  }

  /** Scales a picture of any kind that the browser knows, so that its longer side has this length. */
  async resize(picture: Uint8Array, longerSide: number): Promise<ShellImage> {
    const session = await this.#document.promise;
    const base64 = Buffer.from(picture).toString("base64");
    const source = callText(resizePicture, { base64, longerSide });
    const { transfers } = this.#owner.services;
    return imageOf(
      (await runScript({ session, limits: PAGE_LIMITS }, source, transfers)) as Uint8Array,
    );
  }

  addView(settings: PageSettings, placement: "on-top" | "underneath"): EmbeddedView {
    const page = this.#addPage(settings, placement);
    const { id } = page;
    const { views } = this.parts;
    let size = { width: 0, height: 0 };
    const tellPage = () =>
      page.shownAs(!page.isHidden && size.width > 0 && size.height > 0 ? size : undefined);
    return {
      page,
      setBounds: ({ x, y, width, height }) => {
        views.place(id, { x, y, width, height });
        size = { width, height };
        tellPage();
      },
      setVisible: (visible) => {
        views.show(id, visible);
        page.isHidden = !visible;
        if (!visible) this.#releaseFocus(page);
        tellPage();
      },
      setBackgroundColor: (color) => views.color(id, color),
      moveToTop: () => views.raise(id),
    };
  }

  showMenus(menus: DrawnMenu[]): void {
    this.parts.menu.show(menus);
  }

  /** Acts on the selection of the page that has the keyboard, as its keys would. */
  edit(command: EditCommand): void {
    const { key, code, shift } = EDIT_KEYS[command];
    const modifiers = (process.platform === "darwin" ? 4 : 2) + (shift ? 8 : 0);
    this.#withDocument(async (session) => {
      await this.#focusRestored;
      const event = {
        key,
        code,
        modifiers,
        windowsVirtualKeyCode: key.toUpperCase().charCodeAt(0),
      };
      session.post("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [command], ...event });
      session.post("Input.dispatchKeyEvent", { type: "keyUp", ...event });
    });
  }

  frameSession(): Promise<DevToolsSession> {
    return this.#document.promise;
  }

  remove(page: BrowserPage): void {
    this.#pages.delete(page);
    this.parts.views.remove(page.id);
    this.#releaseFocus(page);
    if (page === this.page) this.close();
  }

  zoom(page: BrowserPage, factor: number): void {
    this.parts.views.zoom(page.id, factor);
  }

  grantPermissions(page: BrowserPage, origin: string): void {
    const permission = "clipboard-sanitized-write";
    const isGranted = this.#owner.services.session.mayDo({ page, permission, isMainFrame: true });
    this.#browser?.connection.browser.post("Browser.setPermission", {
      permission: { name: "clipboard-write" },
      setting: isGranted ? "granted" : "denied",
      origin: WINDOW_ORIGIN,
      embeddedOrigin: origin,
    });
  }

  get focusedPage(): BrowserPage {
    return this.#focus.page ?? this.page;
  }

  focusPage(page: BrowserPage): void {
    if (page.isHidden) return;
    this.#focus.moveTo(page);
    this.parts.views.focus(page.id);
  }

  onFrameFocus(page: BrowserPage, frameKey: string, hasFocus: boolean): void {
    const before = this.#focus.page;
    this.#focus.report(page, frameKey, hasFocus);
    if (this.#focus.page !== before) this.parts.views.noteFocus(this.focusedPage.id);
  }

  chooseAccelerator(keys: string): void {
    this.#owner.chooseAccelerator(keys);
  }

  /**
   * The window's document. It is held back until the conversation with it is prepared, so that
   * nothing that it says is lost.
   */
  async html(options: { icon: string | undefined; drawsButtons: boolean }): Promise<string> {
    await this.#adopted.promise;
    return windowDocument({ title: this.#options.title, ...options });
  }

  /** Shows the window in a browser that has just been started for it. */
  open(browser: BrowserProcess): void {
    this.#browser = browser;
    const root = browser.connection.browser;
    let documentId: string | undefined;
    root.takeTargets((target, { type, targetId }) => {
      if (type !== "page") target.post("Runtime.runIfWaitingForDebugger");
      // Whatever window the browser opens by itself, the app has none of it.
      else if (documentId) root.post("Target.closeTarget", { targetId });
      else {
        documentId = target.id;
        this.#adopt(target);
      }
    });
    root.on("Target.detachedFromTarget", ({ sessionId }) => {
      if (sessionId === documentId) this.#end();
    });
    root.post("Browser.setDownloadBehavior", { behavior: "deny" });
    void browser.exited.then((gone) => {
      if (!gone) return this.#end();
      if (this.#isShown || gone.reason === "killed")
        return this.#crash(`The browser that draws the window has ended (${gone.reason}).`);
      const reason = "The browser that draws the window can't run here.";
      this.fail(new Error(`${reason}\n${browser.complaint()}`));
    });
  }

  /** The window can't open. Whoever loads a page in it hears why. */
  fail(reason: Error): void {
    this.#end(reason);
  }

  /** Resolves when the system has given the new window the keyboard, or if it doesn't, after a second. */
  async keyboardTaken(): Promise<void> {
    const taken = `new Promise((resolve) => {
      if (document.hasFocus()) resolve();
      addEventListener("focus", () => resolve(), { once: true });
      setTimeout(resolve, 1000);
    })`;
    const session = await this.#document.promise.catch(() => undefined);
    await session
      ?.send("Runtime.evaluate", { expression: taken, awaitPromise: true })
      .catch(() => {});
  }

  /** Runs an expression of the shell in every frame of the window. */
  evaluateInFrames(expression: string): void {
    for (const page of this.#pages) page.evaluateInFrames(expression);
  }

  applyMedia(): void {
    for (const page of this.#pages) page.applyMedia();
    const media = this.#owner.services.emulatedMedia();
    this.#withDocument((session) => session.post("Emulation.setEmulatedMedia", media));
  }

  #addPage(settings: PageSettings, placement: "on-top" | "underneath"): BrowserPage {
    const identity = { id: this.#owner.newPageId(), site: this.#freeSite(), settings };
    const page = new BrowserPage(identity, this.#owner.services, this);
    this.#pages.add(page);
    page.on("crashed", () => this.parts.views.blur(page.id));
    this.#owner.pageCreated(page);
    this.#withDocument(async (session) => {
      const { result } = await session.send("Runtime.evaluate", {
        expression: callOf("views", "add", [page.id, placement]),
      });
      const { node } = await session.send("DOM.describeNode", { objectId: result.objectId });
      session.post("Runtime.releaseObject", { objectId: result.objectId! });
      page.place(node.frameId!);
    });
    return page;
  }

  /** The window's document hands the keyboard of a hidden or removed view to the window's page. */
  #releaseFocus(page: BrowserPage): void {
    if (this.#focus.page === page) this.#focus.moveTo(this.page);
  }

  /** The lowest number that no page has: 0 for the first, which is the window's own. */
  #freeSite(): number {
    const taken = new Set([...this.#pages].map(({ site }) => site));
    for (let site = 0; ; site++) if (!taken.has(site)) return site;
  }

  /** Prepares the conversation with the window's document, then lets it load. */
  #adopt(session: DevToolsSession): void {
    const { services } = this.#owner;
    session.takeTargets((target, { targetId }) => {
      const page = this.#pageOf(targetId);
      if (page) page.adopt(target, targetId);
      else target.post("Runtime.runIfWaitingForDebugger");
    });
    session.on("Runtime.bindingCalled", ({ payload }) => {
      if (payload.startsWith("!")) this.chooseAccelerator(payload.slice(1));
      else this.#receive(session, JSON.parse(payload));
    });
    // Without this document there is no window: nothing could bring its pages back.
    session.on("Inspector.targetCrashed", () => {
      services.pageCrashed();
      this.#crash(PAGE_CRASHED);
    });
    // A page's first document is asked for before the page has a target of its own.
    const frames: FrameRequests = {
      // Reloading the window's document would lose all its pages.
      mayLoad: (request) => this.#pageOf(request.frameId)?.mayLoad(request) ?? !this.#isShown,
      loadFailed: (frameId, url, failure) =>
        this.#pageOf(frameId)?.loadFailed(frameId, url, failure),
      originOf: (frameId) => this.#pageOf(frameId)?.originOf(frameId) ?? "null",
    };
    const { page: settings } = this.#options;
    prepareTarget(session, { kind: "window", settings, frames }, services);
    session.post("Runtime.runIfWaitingForDebugger");
    this.#adopted.resolve();
  }

  #pageOf(frameId: string): BrowserPage | undefined {
    return [...this.#pages].find((page) => page.owns(frameId));
  }

  #receive(session: DevToolsSession, message: WindowMessage): void {
    switch (message.kind) {
      case "ready":
        this.#owner.windowShown(session);
        this.#isShown = true;
        this.#document.resolve(session);
        break;
      case "visibility":
        this.#isHidden = message.hidden;
        break;
      case "page-focused":
        this.#focusRestored = [...this.#pages]
          .find((page) => page.id === message.id)
          ?.restoreFocus();
        break;
      case "menu-item":
        this.#owner.chooseMenuItem(message.id);
        break;
      case "message-answer":
        this.dialogs.onMessageAnswer(message.id, message.button);
        break;
      case "picker":
        this.dialogs.onPickerRequest(message.id, message.request);
        break;
      case "button":
        this.#pressButton(message.button);
        break;
      default:
        this.bounds[message.kind](message.x, message.y);
    }
  }

  #pressButton(button: WindowButton): void {
    if (button === "closeWindow") this.close();
    else this.bounds.toggle("maximized");
  }

  /** The window is called what its page calls itself. */
  async #takeTitle(): Promise<void> {
    const title = await this.page.runScript("document.title").catch(() => "");
    if (title) this.parts.title.set(String(title));
  }

  #withDocument(use: (session: DevToolsSession) => unknown): void {
    void this.#document.promise.then(use).catch(() => {
      // The window has closed, and what was to happen in it is void.
    });
  }

  #crash(reason: string): void {
    if (this.#isDestroyed) return;
    this.#end(new Error(reason));
    this.#events.emit("crashed", { reason });
  }

  #end(failure?: Error): void {
    if (this.#isDestroyed) return;
    this.#isDestroyed = true;
    this.#document.reject(failure ?? new Error("The window has closed."));
    this.dialogs.dismissAll();
    for (const page of this.#pages) page.markDestroyed(failure);
    this.#pages.clear();
    this.#browser?.close();
    this.#events.emit("closed", undefined);
    this.#owner.windowClosed(failure);
  }
}

function imageOf(png: Uint8Array): ShellImage {
  const header = new DataView(png.buffer, png.byteOffset);
  return { png, width: header.getUint32(16), height: header.getUint32(20) };
}

/** Runs in the window's document. */
async function resizePicture(options: { base64: string; longerSide: number }): Promise<Uint8Array> {
  const picture = await createImageBitmap(new Blob([Uint8Array.fromBase64(options.base64)]));
  const scale = options.longerSide / Math.max(picture.width, picture.height);
  const width = Math.max(1, Math.round(picture.width * scale));
  const height = Math.max(1, Math.round(picture.height * scale));
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext("2d")!;
  context.imageSmoothingQuality = "high";
  context.drawImage(picture, 0, 0, width, height);
  const png = await canvas.convertToBlob({ type: "image/png" });
  return new Uint8Array(await png.arrayBuffer());
}

function remoteParts(run: (expression: string) => void): WindowDocument {
  const part = (name: string) =>
    new Proxy(
      {},
      {
        get:
          (_, operation) =>
          (...values: unknown[]) =>
            run(callOf(name, String(operation), values)),
      },
    );
  return new Proxy({}, { get: (_, name) => part(String(name)) }) as WindowDocument;
}

/** An expression that calls an operation of the window's document. */
function callOf(part: string, operation: string, values: unknown[]): string {
  return `kyrWindow.${part}.${operation}(${values.map((value) => JSON.stringify(value)).join(", ")})`;
}
