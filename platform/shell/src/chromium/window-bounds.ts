import type { Protocol } from "devtools-protocol/types/protocol.js";
import type { DevToolsSession } from "./devtools.ts";

type Bounds = Required<Protocol.Browser.Bounds>;

/** Place, size and state of the window on the screen. */
export class WindowBounds {
  /** False on a display where nobody but the app itself moves and sizes windows. */
  hasManager = true;
  readonly #withDocument: (use: (session: DevToolsSession) => unknown) => void;
  /** Where the window was before it filled the screen, when there is no window manager. */
  #before: Bounds | undefined;
  /** Each change starts from what the one before has led to. */
  #lastChange: Promise<unknown> = Promise.resolve();

  constructor(withDocument: (use: (session: DevToolsSession) => unknown) => void) {
    this.#withDocument = withDocument;
  }

  setState(windowState: "normal" | "minimized"): void {
    this.#change(() => ({ windowState }));
  }

  /** Makes a window that is larger than the screen as large as it, so that its buttons are in sight. */
  fitScreen(): void {
    this.#change(({ left, top, width, height }, screen) => {
      const fitting = {
        width: Math.min(width, screen.width),
        height: Math.min(height, screen.height),
      };
      if (fitting.width === width && fitting.height === height) return undefined;
      return {
        ...fitting,
        left: Math.min(left, screen.width - fitting.width),
        top: Math.min(top, screen.height - fitting.height),
      };
    });
  }

  /** Puts the window above all others, with the keyboard. */
  bringToFront(): void {
    this.#inTurn((session) => session.send("Page.bringToFront"));
  }

  /** Makes the window as large as the screen, or as it was before. */
  toggle(windowState: "maximized" | "fullscreen"): void {
    if (this.hasManager) {
      this.#change((bounds) => ({
        windowState: bounds.windowState === windowState ? "normal" : windowState,
      }));
      // A window that leaves the full screen may end up behind others.
      this.bringToFront();
      return;
    }
    this.#change((bounds, screen) => {
      const before = this.#before;
      this.#before = before ? undefined : bounds;
      return before ?? screen;
    });
  }

  move(x: number, y: number): void {
    this.#change(({ left, top }) => ({ left: left + x, top: top + y }));
  }

  grow(x: number, y: number): void {
    this.#change(({ width, height }) => ({ width: width + x, height: height + y }));
  }

  #change(change: BoundsChange): void {
    this.#inTurn((session) => apply(session, change));
  }

  #inTurn(act: (session: DevToolsSession) => Promise<unknown>): void {
    this.#withDocument((session) => {
      this.#lastChange = this.#lastChange.then(() => act(session)).catch(() => {});
    });
  }
}

/** Gives the new bounds, or nothing to leave them. */
type BoundsChange = (
  bounds: Bounds,
  screen: Omit<Bounds, "windowState">,
) => Protocol.Browser.Bounds | undefined;

async function apply(session: DevToolsSession, change: BoundsChange): Promise<void> {
  const { windowId, bounds } = await session.send("Browser.getWindowForTarget");
  const { result: screen } = await session.send("Runtime.evaluate", {
    expression: "({ left: 0, top: 0, width: screen.availWidth, height: screen.availHeight })",
    returnByValue: true,
  });
  const changed = change(bounds as Bounds, screen.value);
  if (changed) await session.send("Browser.setWindowBounds", { windowId, bounds: changed });
}
