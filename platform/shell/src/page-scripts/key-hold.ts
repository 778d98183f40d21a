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

/** What an element has kept, and since when. */
export interface KeptKeys {
  readonly since: number;
  readonly keys: readonly HeldKey[];
}

declare global {
  /** Keeps a pressed key, if the frame holds keys. Returns whether it has done so. */
  var kyrHoldKey: (event: KeyboardEvent) => boolean;
  /** Whether an element still has the attribute: the person has turned to nothing else in the page. */
  var kyrIsAwaited: () => boolean;
  /** Hands out what the element with the attribute has kept, and ends that. */
  var kyrTakeKeys: () => Promise<KeptKeys>;
  /** Holds every key in this frame until `kyrNextKeys` finds none. */
  var kyrHoldAllKeys: () => void;
  /** Ends that, and hands out what was held. */
  var kyrEndHold: () => Promise<HeldKey[]>;
  /** Waits a moment for the keyboard. Resolves to false if something else has it. */
  var kyrHasKeyboard: () => Promise<boolean>;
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
    if (holdsAll && !isOverdue()) {
      if (passing[0] === nameOf(event)) {
        passing.shift();
        return false;
      }
      heldInFrame.push(recordOf(event));
      return true;
    }
    if (isWindow) {
      if (/^(Tab|Escape)$/.test(event.key)) return false;
      heldInFrame = [...heldInFrame.slice(-99), recordOf(event)];
      return true;
    }
    const keys = keysOfElement(event);
    // The page can let somebody leave who has typed nothing yet.
    if (!keys || (event.key === "Escape" && keys.length === 0)) return false;
    keys.push(recordOf(event));
    return true;
  };
  // A dialog takes the focus from the element only for a while.
  globalThis.kyrIsAwaited = () => document.querySelector(`[${attribute}]`) !== null;
  globalThis.kyrTakeKeys = async () => {
    await lastKeys();
    const holder = document.querySelector(`[${attribute}]`);
    const { token, keys } = kept;
    kept = { token: null, keys: [] };
    const isCurrent = holder !== null && holder.getAttribute(attribute) === token;
    const since = Number(holder?.getAttribute(attribute) ?? Infinity);
    holder?.removeAttribute(attribute);
    return { since, keys: isCurrent ? keys : [] };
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
  globalThis.kyrHasKeyboard = async () => {
    while (!document.hasFocus() && !isOverdue()) await soon();
    holdsAll &&= document.hasFocus();
    return holdsAll;
  };
  globalThis.kyrLetPass = (keys) => {
    passing = keys.map(nameOf);
    holdEnd = performance.now() + LONGEST_HOLD_MS;
    holdsAll &&= document.hasFocus();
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
