import {
  getActiveElement,
  isAndroid,
  isIOS,
  isWebKit,
  willOpenKeyboard,
} from "../utils/widget-internals.ts";

/**
 * What is known of the keyboard on the screen. Browsers don't report it: it is read from the height
 * that the page loses after a text field takes focus.
 */
export const virtualKeyboardState = {
  /** The window without a keyboard: width and height in px, and the screen's angle in degrees. */
  screenWidth: 0,
  screenHeight: 0,
  screenAngle: 0,
  /** When a text field last took focus, by the page's clock. */
  startTimeStamp: 0,
  /** When the keyboard last appeared after that focus. */
  endTimeStamp: 0,
  screenTimeout: undefined as number | undefined,
  isOpen: false,
};

/** The least height, in px, that a keyboard takes. The browser's own bars take less. */
const KEYBOARD_HEIGHT = 150;

/** How long, in ms, the window may take to settle after a text field took focus. */
const SETTLE_WINDOW = 1000;

const POLL_INTERVAL = 50;
const POLL_BUDGET = 600;
const OPENING_BUDGET = 200;

type Waiter = (isOpen: boolean) => void;

const changeWaiters = new Set<Waiter>();
const settleWaiters = new Set<Waiter>();
let poll: number | undefined;

/** Classifies a change of the window's size as a keyboard, a rotation or a plain resize. */
export function trackVirtualKeyboard(): void {
  if (isKeyboardOverlaid()) return;
  const state = virtualKeyboardState;
  const now = performance.now();
  const view = readViewport();
  const elapsed = now - state.startTimeStamp;
  let lostHeight = state.screenHeight - view.screenHeight;
  if (hasTurned(view) && state.screenWidth - view.screenHeight < KEYBOARD_HEIGHT) {
    Object.assign(state, view);
    lostHeight = 0;
  }
  if (elapsed > SETTLE_WINDOW) {
    window.clearTimeout(state.screenTimeout);
    state.screenTimeout = window.setTimeout(takeSettledViewport, SETTLE_WINDOW);
  } else if (lostHeight >= KEYBOARD_HEIGHT) {
    state.endTimeStamp = now;
  }
  state.isOpen = lostHeight >= KEYBOARD_HEIGHT;
}

export function isVirtualKeyboardOpen(): boolean {
  return virtualKeyboardState.isOpen;
}

/**
 * Calls back once it is known whether the focused element has its keyboard, at the latest when the
 * keyboard starts to come or go. Returns a function that calls it off.
 */
export function waitForKeyboardChange(callback: Waiter): () => void {
  return waitForKeyboard(callback, changeWaiters, (isOpen, isNeeded) => isOpen || !isNeeded);
}

/** As `waitForKeyboardChange`, but calls back when the keyboard is where it will stay. */
export function waitForKeyboardSettle(callback: Waiter): () => void {
  return waitForKeyboard(callback, settleWaiters, (isOpen, isNeeded) => isOpen === isNeeded);
}

/** Whether focusing an element brings up a keyboard where there is one: it takes text. */
export { willOpenKeyboard };

/** Whether the device may show an on-screen keyboard; false on a desktop. */
export function mayShowKeyboard(): boolean {
  if (!isTouchPlatform() || isKeyboardOverlaid()) return false;
  const { isOpen, startTimeStamp, endTimeStamp } = virtualKeyboardState;
  const isSettling = performance.now() - startTimeStamp <= SETTLE_WINDOW;
  // A text field had focus and nothing came up: the person types on a real keyboard.
  return isOpen || startTimeStamp === 0 || endTimeStamp >= startTimeStamp || isSettling;
}

function waitForKeyboard(
  callback: Waiter,
  waiters: Set<Waiter>,
  isDone: (isOpen: boolean, isNeeded: boolean) => boolean,
): () => void {
  if (!mayShowKeyboard()) {
    callback(false);
    return () => {};
  }
  const start = () => {
    const isNeeded = willOpenKeyboard(getActiveElement());
    if (isDone(isVirtualKeyboardOpen(), isNeeded)) return callback(isNeeded);
    waiters.add(callback);
    startKeyboardPoll();
  };
  // Focus may still move on to a text field within the first frame.
  let frame = requestAnimationFrame(() => {
    frame = requestAnimationFrame(start);
  });
  return () => {
    cancelAnimationFrame(frame);
    waiters.delete(callback);
  };
}

/** Polls the keyboard's state for `budget` ms, unless polling is already running. */
function startKeyboardPoll(budget = POLL_BUDGET): void {
  if (poll !== undefined) return;
  const wasOpen = isVirtualKeyboardOpen();
  const deadline = performance.now() + budget;
  poll = window.setInterval(() => pollKeyboardWaiters(wasOpen, deadline), POLL_INTERVAL);
}

function pollKeyboardWaiters(wasOpen: boolean, deadline: number): void {
  const isOpen = isVirtualKeyboardOpen();
  const isTimedOut = performance.now() >= deadline;
  const isAnswered = isOpen !== wasOpen || isTimedOut;
  if (isAnswered) answer(changeWaiters, isOpen);
  // WebKit resizes the page at once, while the keyboard is still sliding in.
  if (!wasOpen && isOpen && !isTimedOut && isWebKit()) {
    stopKeyboardPoll();
    startKeyboardPoll(OPENING_BUDGET);
    return;
  }
  if (isAnswered) answer(settleWaiters, isOpen);
  if (isTimedOut || changeWaiters.size + settleWaiters.size === 0) stopKeyboardPoll();
}

function stopKeyboardPoll(): void {
  window.clearInterval(poll);
  poll = undefined;
}

function answer(waiters: Set<Waiter>, isOpen: boolean): void {
  const waiting = [...waiters];
  waiters.clear();
  for (const waiter of waiting) waiter(isOpen);
}

function takeSettledViewport(): void {
  const view = readViewport();
  const isInUse = virtualKeyboardState.isOpen && willOpenKeyboard(getActiveElement());
  if (hasTurned(view) || isInUse) return;
  Object.assign(virtualKeyboardState, view, { isOpen: false });
}

function hasTurned({ screenAngle }: { screenAngle: number }): boolean {
  return Math.abs(virtualKeyboardState.screenAngle - screenAngle) % 180 !== 0;
}

function readViewport() {
  return {
    screenWidth: window.visualViewport?.width ?? window.innerWidth,
    screenHeight: window.visualViewport?.height ?? window.innerHeight,
    screenAngle: window.screen.orientation.angle,
  };
}

function isTouchPlatform(): boolean {
  return isIOS() || isAndroid();
}

/** Whether the page asked for the keyboard to overlay it rather than resize it. */
function isKeyboardOverlaid(): boolean {
  const viewport = document.querySelector<HTMLMetaElement>('meta[name="viewport"]');
  return isAndroid() && (viewport?.content.includes("overlays-content") ?? false);
}

function noteFocus({ target }: FocusEvent): void {
  if (!(target instanceof Element) || !willOpenKeyboard(target)) return;
  window.clearTimeout(virtualKeyboardState.screenTimeout);
  virtualKeyboardState.startTimeStamp = performance.now();
}

if (typeof window !== "undefined" && isTouchPlatform()) {
  Object.assign(virtualKeyboardState, readViewport());
  window.visualViewport?.addEventListener("resize", trackVirtualKeyboard);
  window.addEventListener("focus", noteFocus, { capture: true, passive: true });
}
