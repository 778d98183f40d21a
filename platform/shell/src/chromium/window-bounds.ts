import type { Protocol } from "devtools-protocol/types/protocol.js";
import type { DevToolsSession } from "./devtools.ts";

type Bounds = Required<Protocol.Browser.Bounds>;

/** The position, size and state of the window. */
export class WindowBounds {
  /** False on a display without a window manager. */
  hasManager = true;
  readonly #withDocument: (use: (session: DevToolsSession) => unknown) => void;
  /** Where the window was before it filled the screen, when there is no window manager. */
  #before: Bounds | undefined;
  /** Changes are queued, because each starts from the result of the one before. */
  #lastChange: Promise<unknown> = Promise.resolve();

  constructor(withDocument: (use: (session: DevToolsSession) => unknown) => void) {
    this.#withDocument = withDocument;
  }

  setState(windowState: "normal" | "minimized"): void {
    this.#change(() => ({ windowState }));
  }

  /** Shrinks a window that is larger than the screen, so that its buttons stay visible. */
  fitScreen(): void {
    this.#change(({ left, top, width, height }, screen) => {
      const fitting = {
        width: Math.min(width, screen.width),
        height: Math.min(height, screen.height),
      };
      if (fitting.width === width && fitting.height === height) return undefined;
      return {
        ...fitting,
        left: Math.min(left, screen.left + screen.width - fitting.width),
        top: Math.min(top, screen.top + screen.height - fitting.height),
      };
    });
  }

  /** Raises and focuses the window. */
  bringToFront(): void {
    this.#inTurn((session) => session.send("Page.bringToFront"));
  }

  /** Maximises the window or makes it full screen, or restores it. */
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

/** Returns the new bounds, or undefined for no change. */
type BoundsChange = (
  bounds: Bounds,
  screen: Omit<Bounds, "windowState">,
) => Protocol.Browser.Bounds | undefined;

async function apply(session: DevToolsSession, change: BoundsChange): Promise<void> {
  const { windowId, bounds } = await session.send("Browser.getWindowForTarget");
  const { result: screen } = await session.send("Runtime.evaluate", {
    // Beside another screen, this one begins elsewhere than at 0.
    expression: `({
      left: screen.availLeft, top: screen.availTop,
      width: screen.availWidth, height: screen.availHeight
    })`,
    returnByValue: true,
  });
  const changed = change(bounds as Bounds, screen.value);
  if (changed) await session.send("Browser.setWindowBounds", { windowId, bounds: changed });
}
