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

/** What a frame has held. */
export interface HeldKeys {
  readonly keys: readonly HeldKey[];
  /** Whether keys that are pressed once more would come to something in the frame that takes them. */
  readonly hasKeyboard: boolean;
  /** When the person first pressed the mouse beside the text for which keys are. Later ones are for another place. */
  readonly leftAt?: number | undefined;
}

/** What was pressed for a choice. */
export interface KeptKeys {
  readonly keys: readonly HeldKey[];
  /** Whether the person has turned to nothing else in the page since. */
  readonly isAwaited: boolean;
}

declare global {
  /**
   * Keeps a pressed key, if the frame holds keys. Returns whether it has done so. A key of the app's menu waits only
   * for those that were pressed before it.
   */
  var kyrHoldKey: (event: KeyboardEvent, isForApp: boolean) => boolean;
  /** The time of the choice that the person waits for. Null if there is none, or they have turned to something else. */
  var kyrAwaitedChoice: () => number | null;
  /** Hands out what was pressed for a choice, and ends the waiting for it. */
  var kyrTakeKept: (chosenAt: number) => Promise<KeptKeys>;
  /** Holds every key in this frame, until the last was taken from it. */
  var kyrHoldAllKeys: () => void;
  /** Hands out what was held. Without any, the frame holds no more, unless others are to come before later keys. */
  var kyrTakeHeld: (othersCome: boolean) => HeldKeys;
  /** Ends the holding in a frame that the keyboard has left, and hands out what was held. */
  var kyrEndHold: () => Promise<readonly HeldKey[]>;
  /** Waits for the keyboard, which a dialog or another window may have, until the hold ends. Returns whether it came. */
  var kyrAwaitKeyboard: () => Promise<boolean>;
  /** Waits until the person has turned to something else than this choice. */
  var kyrAwaitLeaving: (chosenAt: number) => Promise<void>;
}

/**
 * Keeps the keys that somebody presses before the place that they are meant for can take them. The main process
 * presses them there once more.
 *
 * Injected as source text: it must not refer to anything outside itself.
 */
export function startKeyHold({
  attribute,
  keptAttribute,
  isWindow,
  isForeign,
}: {
  /** Only the app's own scripts can set it. */
  attribute: string;
  /** Gets the first attribute's value once something was pressed for that choice. */
  keptAttribute: string;
  /** The window's own document gets keys only while the keyboard moves from one page to another. */
  isWindow: boolean;
  /** Whether scripts may run in the frame that the app did not write. */
  isForeign: boolean;
}): void {
  /** A page that can't be seen draws no frames. */
  const LONGEST_FRAMES_MS = 300;
  const MOST_KEYS = 1000;
  const MODIFIERS =
    /^(Shift|Control|Alt|AltGraph|Meta|CapsLock|NumLock|Fn|Dead|Process|Unidentified)$/;
  /** What was pressed on the element with the attribute, by the attribute's value. */
  const kept = new Map<string, HeldKey[]>();
  let held: HeldKey[] = [];
  let holdsAll = false;
  let leftAt: number | undefined;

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
    const { key, code, keyCode, location, repeat: isRepeated, timeStamp } = event;
    const isPressed = [event.altKey, event.ctrlKey, event.metaKey, event.shiftKey];
    const modifiers = isPressed.reduce((sum, isHeld, bit) => sum + (isHeld ? 2 ** bit : 0), 0);
    // A key that comes back was pressed before all others.
    const time = timeStamp && performance.timeOrigin + timeStamp;
    return { key, code, keyCode, location, isRepeated, modifiers, time };
  }

  /**
   * The choice for which a key is: that of the element with the attribute, if it has the focus. It lacks that for a
   * moment, and the body gets the keys, when the page that had the keyboard before is hidden.
   */
  function choiceOf(target: EventTarget | null): string | null {
    if (isForeign) return null;
    const element = target === document.body ? document.querySelector(`[${attribute}]`) : target;
    return element instanceof Element ? element.getAttribute(attribute) : null;
  }

  const canTakeKeys = () =>
    !isWindow &&
    leftAt === undefined &&
    document.hasFocus() &&
    choiceOf(document.activeElement) === null;

  globalThis.kyrHoldKey = (event, isForApp) => {
    if (MODIFIERS.test(event.key)) return false;
    // The window's dialogs and menus have keys of their own.
    const isOnItsWay = event.target instanceof Element && event.target.matches("body, iframe");
    if (isWindow && !isOnItsWay) return false;
    // Only keys that are pressed once more have the time 0. One that comes too late goes back.
    if (event.timeStamp === 0) {
      if (canTakeKeys()) return false;
      held.push(recordOf(event));
      return true;
    }
    const choice = choiceOf(event.target);
    if (choice !== null) {
      const keys = kept.get(choice) ?? [];
      // The page can let somebody leave who has typed nothing yet.
      if ((isForApp || event.key === "Escape") && keys.length === 0) return false;
      kept.set(choice, [...keys.slice(1 - MOST_KEYS), recordOf(event)]);
      document.querySelector(`[${attribute}]`)?.setAttribute(keptAttribute, choice);
      return true;
    }
    if (isForApp && held.length === 0) return false;
    if (!holdsAll && isWindow && !/^(Tab|Escape)$/.test(event.key)) {
      holdsAll = true;
      kyrPost(JSON.stringify({ kind: "stray-key" } satisfies WindowMessage));
    }
    if (holdsAll) held = [...held.slice(1 - MOST_KEYS), recordOf(event)];
    return holdsAll;
  };
  // A dialog takes the focus from the element only for a while.
  const holderOf = (chosenAt: number) => document.querySelector(`[${attribute}="${chosenAt}"]`);
  globalThis.kyrAwaitedChoice = () => {
    const choice = document.querySelector(`[${attribute}]`)?.getAttribute(attribute);
    return choice === undefined ? null : Number(choice);
  };
  globalThis.kyrTakeKept = async (chosenAt) => {
    await lastKeys();
    const holder = holderOf(chosenAt);
    holder?.removeAttribute(attribute);
    const keys = kept.get(String(chosenAt)) ?? [];
    for (const choice of kept.keys()) if (Number(choice) <= chosenAt) kept.delete(choice);
    return { keys, isAwaited: holder !== null };
  };
  globalThis.kyrHoldAllKeys = () => {
    holdsAll = true;
  };
  globalThis.kyrTakeHeld = (othersCome) => {
    const keys = held.splice(0);
    holdsAll = othersCome || keys.length > 0;
    const taken = { keys, hasKeyboard: canTakeKeys(), leftAt };
    leftAt = undefined;
    return taken;
  };
  globalThis.kyrEndHold = async () => {
    await lastKeys();
    holdsAll = false;
    leftAt = undefined;
    return held.splice(0);
  };
  globalThis.kyrAwaitKeyboard = async () => {
    while (!document.hasFocus() && holdsAll) await soon(10);
    return document.hasFocus();
  };
  globalThis.kyrAwaitLeaving = async (chosenAt) => {
    while (holderOf(chosenAt)) await soon(50);
  };

  // The focus goes there at once, and with it would go the keys that are still on their way to the text.
  addEventListener(
    "pointerdown",
    ({ target, timeStamp }) => {
      const { activeElement } = document;
      const isInText =
        activeElement?.matches("input, textarea, [contenteditable]") &&
        activeElement.contains(target as Node);
      if (holdsAll && !isForeign && !isInText) leftAt ??= performance.timeOrigin + timeStamp;
    },
    true,
  );

  // Whoever turns to something else in the page has given up waiting.
  addEventListener(
    "focusin",
    ({ target }) => {
      if (target instanceof Element && !target.hasAttribute(attribute))
        document.querySelector(`[${attribute}]`)?.removeAttribute(attribute);
    },
    true,
  );
}
