/** Helpers that wait for a size or a place to stop changing. */

/** How long a layout must stand still, beyond its animation, to count as settled. */
const SETTLE_CUSHION_MS = 50;

/** How long `settledWindowRect` waits by default for an element that keeps moving. */
const SETTLE_RECT_TIMEOUT_MS = 500;

/** A pane's size in whole CSS pixels. */
export interface PaneSize {
  readonly width: number;
  readonly height: number;
}

/** The rounded size of a rectangle; null when it is absent or has no area. */
export function measuredGeometry(rect: PaneSize | undefined): PaneSize | null {
  if (!rect || rect.width === 0 || rect.height === 0) return null;
  return { width: Math.round(rect.width), height: Math.round(rect.height) };
}

/** Converts a CSS time such as "240ms" or ".24s" to milliseconds. */
export function cssTimeMs(value: string): number {
  const [, amount, unit] = /^(\d*\.?\d+)(ms|s)$/.exec(value.trim()) ?? [];
  if (!amount) throw new Error(`Not a CSS time: ${JSON.stringify(value)}`);
  return Number(amount) * (unit === "s" ? 1000 : 1);
}

/** The milliseconds after which a pane animation around the element has ended. */
export function motionSettleMs(element: Element): number {
  const duration = getComputedStyle(element).getPropertyValue("--motion-layout");
  if (duration.trim() === "") {
    throw new Error("--motion-layout is not defined where the viewer pane is mounted");
  }
  return cssTimeMs(duration) + SETTLE_CUSHION_MS;
}

interface SettledSizeOptions {
  readonly debounceMs?: number;
  readonly setTimer?: (callback: () => void, delayMs: number) => number;
  readonly clearTimer?: (timer: number) => void;
}

/** A trailing debounce: `onSettled` receives the last size pushed, once no other has followed it. */
export function createSettledSizeTracker<Size>(
  onSettled: (size: Size) => void,
  {
    debounceMs = SETTLE_CUSHION_MS,
    setTimer = (callback, delayMs) => window.setTimeout(callback, delayMs),
    clearTimer = (timer) => window.clearTimeout(timer),
  }: SettledSizeOptions = {},
): { push(size: Size): void; cancel(): void } {
  let timer: number | undefined;
  const cancel = () => {
    if (timer !== undefined) clearTimer(timer);
    timer = undefined;
  };
  return {
    cancel,
    push(size) {
      cancel();
      timer = setTimer(() => onSettled(size), debounceMs);
    },
  };
}

interface SettledRectOptions {
  /** Calls back at the next frame. */
  readonly requestFrame?: (callback: () => void) => unknown;
  readonly now?: () => number;
  /** Waits at least this long, however still the element stands. */
  readonly minWaitMs?: number;
  /** How long the rectangle must stay the same. */
  readonly stableForMs?: number;
  readonly timeoutMs?: number;
}

interface WindowRect extends PaneSize {
  readonly x: number;
  readonly y: number;
}

/** Resolves with the element's unrounded rectangle once it stops moving, or at the timeout. */
export async function settledWindowRect(
  element: Pick<Element, "getBoundingClientRect">,
  {
    requestFrame = (callback) => requestAnimationFrame(callback),
    now = Date.now,
    minWaitMs = 0,
    stableForMs = SETTLE_CUSHION_MS,
    timeoutMs = Math.max(SETTLE_RECT_TIMEOUT_MS, minWaitMs + 250),
  }: SettledRectOptions = {},
): Promise<WindowRect> {
  const measure = (): WindowRect => {
    const { left, top, width, height } = element.getBoundingClientRect();
    return { x: left, y: top, width, height };
  };
  const start = now();
  let rect = measure();
  let changedAt = start;
  while (now() < start + timeoutMs) {
    await new Promise<void>((resolve) => requestFrame(resolve));
    const previous = rect;
    rect = measure();
    const time = now();
    if (JSON.stringify(rect) !== JSON.stringify(previous)) changedAt = time;
    if (time - start >= minWaitMs && time - changedAt >= stableForMs) break;
  }
  return rect;
}
