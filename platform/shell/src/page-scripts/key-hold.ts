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
  /** Holds every key in this frame until `kyrNextKeys` finds none. */
  var kyrHoldAllKeys: () => void;
  /** Ends that, and hands out what was held. */
  var kyrEndHold: () => Promise<HeldKey[]>;
  /** Waits a moment for the keyboard, which something else may have. */
  var kyrAwaitKeyboard: () => Promise<void>;
  /** Lets these keys pass, which are about to be pressed once more. Returns whether they would still come here. */
  var kyrLetPass: (keys: readonly HeldKey[]) => boolean;
  /** Waits until those keys have passed. Returns the ones that were held since, and with none ends the hold. */
  var kyrNextKeys: () => Promise<HeldKey[]>;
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
  /** A frame whose keys don't come, or whose main process is stuck, must not stay deaf. */
  const LONGEST_HOLD_MS = 3000;
  /** A page that can't be seen draws no frames. */
  const LONGEST_FRAMES_MS = 300;
  const MODIFIERS =
    /^(Shift|Control|Alt|AltGraph|Meta|CapsLock|NumLock|Fn|Dead|Process|Unidentified)$/;
  /** What was pressed on the element with the attribute, and the attribute's value then. */
  let kept: { token: string | null; keys: HeldKey[] } = { token: null, keys: [] };
  let heldInFrame: HeldKey[] = [];
  let passing: string[] = [];
  let holdsAll = false;
  let holdEnd = 0;

  const nameOf = ({ code, key }: Pick<HeldKey, "code" | "key">) => `${code} ${key}`;

  const soon = () => new Promise((resolve) => setTimeout(resolve, 2));

  /**
   * Waits for the keys that were pressed before the keyboard went elsewhere. They come by way of the thread
   * that also begins the frames, and the main process's commands overtake them on a busy machine.
   */
  function lastKeys(): Promise<unknown> {
    const frame = () => new Promise((resolve) => requestAnimationFrame(resolve));
    const isHidden = new Promise((resolve) => setTimeout(resolve, LONGEST_FRAMES_MS));
    return Promise.race([frame().then(frame).then(soon), isHidden]);
  }

  function isOverdue(): boolean {
    if (performance.now() > holdEnd) holdsAll = false;
    return !holdsAll;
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
    const isHolding = holdsAll && !isOverdue();
    if (isHolding && passing[0] === nameOf(event)) {
      passing.shift();
      return false;
    }
    const keys = keysOfElement(event);
    if (keys) {
      // The page can let somebody leave who has typed nothing yet.
      if (event.key === "Escape" && keys.length === 0) return false;
      keys.push(recordOf(event));
      return true;
    }
    const isHeld = isHolding || (isWindow && !/^(Tab|Escape)$/.test(event.key));
    if (isHeld) heldInFrame = [...heldInFrame.slice(-999), recordOf(event)];
    return isHeld;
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
  globalThis.kyrHoldAllKeys = () => {
    holdsAll = true;
    holdEnd = performance.now() + LONGEST_HOLD_MS;
    if (!isWindow) heldInFrame = [];
    passing = [];
  };
  globalThis.kyrEndHold = async () => {
    await lastKeys();
    holdsAll = false;
    return heldInFrame.splice(0);
  };
  globalThis.kyrAwaitKeyboard = async () => {
    while (!document.hasFocus() && !isOverdue()) await soon();
  };
  globalThis.kyrLetPass = (keys) => {
    passing = keys.map(nameOf);
    holdEnd = performance.now() + LONGEST_HOLD_MS;
    // A busy page may have got so far only after the hold was over.
    holdsAll = document.hasFocus();
    return holdsAll;
  };
  globalThis.kyrNextKeys = async () => {
    while (passing.length > 0 && !isOverdue()) await soon();
    const keys = heldInFrame.splice(0);
    holdsAll &&= keys.length > 0;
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
