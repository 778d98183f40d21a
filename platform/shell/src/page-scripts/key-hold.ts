import type { WindowMessage } from "../frame-page/window-document.ts";

/** A key as the person has pressed it. */
export interface HeldKey {
  readonly key: string;
  readonly code: string;
  readonly keyCode: number;
  readonly location: number;
  readonly isRepeated: boolean;
  /** 1 for Alt, 2 for Control, 4 for Meta and 8 for Shift, added up. */
  readonly modifiers: number;
  /** When it was pressed, in milliseconds since 1970, as all pages of the window count. */
  readonly time: number;
}

declare global {
  /** Keeps a pressed key, if the frame holds keys. Returns whether it has done so. */
  var kyrHoldKey: (event: KeyboardEvent) => boolean;
  /** Whether the person waits for this choice, or for any, and has turned to nothing else in the page. */
  var kyrIsAwaited: (chosenAt?: number) => boolean;
  /** Hands out what the element has kept since this choice, and ends that. Null if it isn't awaited any more. */
  var kyrTakeKeys: (chosenAt: number) => Promise<HeldKey[] | null>;
  /** Holds every key in this frame until `kyrEndHold`, or until `kyrNextKeys` finds none. */
  var kyrHoldAllKeys: () => void;
  /** Ends that, and hands out what was held. */
  var kyrEndHold: () => Promise<HeldKey[]>;
  /** Waits for the keyboard, which a dialog or another window may have, until the hold ends. */
  var kyrAwaitKeyboard: () => Promise<void>;
  /** Waits until the person has turned to something else than this choice. */
  var kyrAwaitLeaving: (chosenAt: number) => Promise<void>;
  /**
   * Returns all keys that are to be pressed in this frame, these first, and lets those pass. With none the hold is
   * over. Keys go where the keyboard is: if the person has taken it elsewhere since, there are none.
   */
  var kyrNextKeys: (earlier: readonly HeldKey[]) => Promise<HeldKey[]>;
}

/**
 * Keeps the keys that somebody presses before the page that they are meant for can take them. They are
 * pressed there again, in their order, ahead of those that are pressed meanwhile.
 *
 * Injected as source text: it must not refer to anything outside itself.
 */
export function startKeyHold({
  attribute,
  isWindow,
}: {
  attribute: string;
  /** The window's own document gets keys only while the keyboard moves from one page to another. */
  isWindow: boolean;
}): void {
  /** Keys that are pressed once more can go elsewhere. The frame must not stay deaf for that. */
  const LONGEST_PASSING_MS = 3000;
  /** A page that can't be seen draws no frames. */
  const LONGEST_FRAMES_MS = 300;
  const MODIFIERS =
    /^(Shift|Control|Alt|AltGraph|Meta|CapsLock|NumLock|Fn|Dead|Process|Unidentified)$/;
  /** What was pressed on the element with the attribute, and the attribute's value then. */
  let kept: { token: string | null; keys: HeldKey[] } = { token: null, keys: [] };
  let heldInFrame: HeldKey[] = [];
  let passing: string[] = [];
  let holdsAll = false;

  const nameOf = ({ code, key }: Pick<HeldKey, "code" | "key">) => `${code} ${key}`;

  const soon = (delay = 2) => new Promise((resolve) => setTimeout(resolve, delay));

  /**
   * Waits for the keys that were pressed before the keyboard went elsewhere. They come by way of the thread
   * that also begins the frames, and the main process's commands overtake them on a busy machine.
   */
  function lastKeys(): Promise<unknown> {
    const frame = () => new Promise((resolve) => requestAnimationFrame(resolve));
    const isHidden = new Promise((resolve) => setTimeout(resolve, LONGEST_FRAMES_MS));
    return Promise.race([
      frame()
        .then(frame)
        .then(() => soon()),
      isHidden,
    ]);
  }

  function recordOf(event: KeyboardEvent): HeldKey {
    const { key, code, keyCode, location, repeat: isRepeated } = event;
    const held = [event.altKey, event.ctrlKey, event.metaKey, event.shiftKey];
    const modifiers = held.reduce((sum, isHeld, bit) => sum + (isHeld ? 2 ** bit : 0), 0);
    const time = performance.timeOrigin + event.timeStamp;
    return { key, code, keyCode, location, isRepeated, modifiers, time };
  }

  /**
   * The keys of the element with the attribute, if it has the focus. It lacks that for a moment, and the body gets
   * the keys, when the page that had the keyboard before is hidden.
   */
  function keysOfElement({ target }: Event): HeldKey[] | undefined {
    const element = target === document.body ? document.querySelector(`[${attribute}]`) : target;
    const token = element instanceof Element ? element.getAttribute(attribute) : null;
    if (token === null) return undefined;
    if (kept.token !== token) kept = { token, keys: [] };
    return kept.keys;
  }

  globalThis.kyrHoldKey = (event) => {
    if (MODIFIERS.test(event.key)) return false;
    // The window's dialogs and menus have keys of their own.
    const isOnItsWay = event.target instanceof Element && event.target.matches("body, iframe");
    if (isWindow && !isOnItsWay) return false;
    if (passing[0] === nameOf(event)) {
      passing.shift();
      // What comes now is in its order.
      if (passing.length === 0 && heldInFrame.length === 0) holdsAll = false;
      return false;
    }
    const keys = keysOfElement(event);
    if (keys) {
      // The page can let somebody leave who has typed nothing yet.
      if (event.key === "Escape" && keys.length === 0) return false;
      keys.push(recordOf(event));
      return true;
    }
    if (!holdsAll && isWindow && !/^(Tab|Escape)$/.test(event.key)) {
      holdsAll = true;
      kyrPost(JSON.stringify({ kind: "stray-key" } satisfies WindowMessage));
    }
    if (holdsAll) heldInFrame = [...heldInFrame.slice(-999), recordOf(event)];
    return holdsAll;
  };
  // A dialog takes the focus from the element only for a while.
  const holderSince = (chosenAt?: number) =>
    document.querySelector(chosenAt ? `[${attribute}="${chosenAt}"]` : `[${attribute}]`);
  globalThis.kyrIsAwaited = (chosenAt) => holderSince(chosenAt) !== null;
  globalThis.kyrTakeKeys = async (chosenAt) => {
    await lastKeys();
    const holder = holderSince(chosenAt);
    if (!holder) return null;
    holder.removeAttribute(attribute);
    const { token, keys } = kept;
    kept = { token: null, keys: [] };
    return token === String(chosenAt) ? keys : [];
  };
  // This drops no keys: an earlier hand-over may still be pressing some here.
  globalThis.kyrHoldAllKeys = () => {
    holdsAll = true;
  };
  globalThis.kyrEndHold = async () => {
    await lastKeys();
    holdsAll = false;
    return heldInFrame.splice(0);
  };
  globalThis.kyrAwaitKeyboard = async () => {
    while (!document.hasFocus() && holdsAll) await soon(10);
  };
  globalThis.kyrAwaitLeaving = async (chosenAt) => {
    while (holderSince(chosenAt)) await soon(50);
  };
  globalThis.kyrNextKeys = async (earlier) => {
    const end = performance.now() + LONGEST_PASSING_MS;
    heldInFrame.unshift(...earlier);
    const isIdle = () => passing.length > 0 && heldInFrame.length === 0;
    while (isIdle() && document.hasFocus() && performance.now() < end) await soon();
    const held = heldInFrame.splice(0);
    const keys = document.hasFocus() ? held : [];
    // A busy document takes them late, but whoever turns to another can no longer lose them.
    passing = keys.length > 0 ? [...passing, ...keys.map(nameOf)] : [];
    holdsAll = keys.length > 0;
    return keys;
  };

  // Whoever turns to something else in the page has given up what the keys were for.
  addEventListener(
    "focusin",
    ({ target }) => {
      if (target instanceof Element && !target.hasAttribute(attribute))
        document.querySelector(`[${attribute}]`)?.removeAttribute(attribute);
    },
    true,
  );
}
