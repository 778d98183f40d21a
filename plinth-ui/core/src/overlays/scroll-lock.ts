import { type RefObject, useLayoutEffect } from "react";
import {
  getNonce,
  getScrollParent,
  isIOS,
  isScrollable,
  isWebKit,
} from "../utils/widget-internals.ts";
import {
  mayShowKeyboard,
  waitForKeyboardChange,
  waitForKeyboardSettle,
  willOpenKeyboard,
} from "./virtual-keyboard.ts";

type Restore = () => void;

interface ScrollLockOptions {
  readonly isDisabled?: boolean;
  /** The element that stops scrolling; the document's root element by default. */
  readonly root?: HTMLElement | null;
  /** Scrolls a focused field into view above the keyboard, in place of the browser. */
  readonly UNSTABLE_overrideFocus?: boolean;
}

const locks = new WeakMap<Document, { count: number; readonly restore: Restore }>();

/** Keeps the page behind an overlay from scrolling until the last lock on its document is gone. */
export function useScrollLock(
  { isDisabled = false, root, UNSTABLE_overrideFocus = false }: ScrollLockOptions,
  ref: RefObject<Element | null>,
): void {
  useLayoutEffect(() => {
    const page = root?.ownerDocument ?? ref.current?.ownerDocument;
    if (isDisabled || !page) return;
    const lock = locks.get(page) ?? {
      count: 0,
      restore: scrollsByTouch()
        ? lockScrollTouch(page)
        : lockScrollStandard(root ?? page.documentElement, UNSTABLE_overrideFocus),
    };
    locks.set(page, lock);
    lock.count += 1;
    return () => {
      lock.count -= 1;
      if (lock.count > 0) return;
      lock.restore();
      locks.delete(page);
    };
  }, [isDisabled, root, UNSTABLE_overrideFocus, ref]);
}

/** Hides an element's overflow. The scrollbar's space is kept, so the layout doesn't shift. */
export function lockScrollStandard(element: HTMLElement, overrideFocus: boolean): Restore {
  const page = element.ownerDocument;
  const scrollbar = (page.defaultView?.innerWidth ?? 0) - element.clientWidth;
  const undo: Restore[] = [];
  if (element === page.documentElement && scrollbar > 0) {
    undo.push(
      CSS.supports("scrollbar-gutter", "stable")
        ? setStyle(element, "scrollbar-gutter", "stable")
        : setStyle(element, "padding-right", `${scrollbar}px`),
    );
  }
  undo.push(setStyle(element, "overflow", "hidden"));
  if (overrideFocus) {
    undo.push(overrideFocusScrolling(page));
    if (mayShowKeyboard()) undo.push(keepFocusOnTextEntry(page));
  }
  return () => runAll(undo);
}

/**
 * For browsers that scroll a page by touch even when its overflow is hidden: allows touch scrolling
 * only in scrollable elements within the page.
 */
export function lockScrollTouch(page: Document): Restore {
  const listeners = new AbortController();
  const options = { capture: true, passive: false, signal: listeners.signal };
  let scrollable: Element | null = null;
  let isMoveAllowed = false;
  page.addEventListener(
    "touchstart",
    (event) => {
      const target = event.composedPath()[0] as Element;
      scrollable = isScrollable(target, true) ? target : getScrollParent(target, true);
      isMoveAllowed = movesSomethingElse(event, target);
    },
    options,
  );
  page.addEventListener(
    "touchmove",
    (event) => {
      const isPinch = event.touches.length === 2;
      if (!isPinch && !isMoveAllowed && !canScroll(scrollable)) event.preventDefault();
    },
    options,
  );
  const undo = [
    setStyle(page.documentElement, "overflow", "hidden"),
    containOverscroll(page),
    overrideFocusScrolling(page),
    keepFocusOnTextEntry(page),
    () => listeners.abort(),
  ];
  return () => runAll(undo);
}

/**
 * Makes every element of a window scroll into view by `scrollIntoViewAboveKeyboard` when it is focused,
 * once the keyboard is there. The browser would move the whole page.
 */
function overrideFocusScrolling(page: Document): Restore {
  const prototype = (page.defaultView ?? window).HTMLElement.prototype;
  const { focus } = prototype;
  prototype.focus = function focusInPlace(this: HTMLElement, options?: FocusOptions) {
    focus.call(this, { ...options, preventScroll: true });
    if (options?.preventScroll) return;
    const scroll = () => {
      if (page.activeElement === this) scrollIntoViewAboveKeyboard(this, page);
    };
    waitForKeyboardChange((isOpen) => {
      if (isOpen) scroll();
      else waitForKeyboardSettle(scroll);
    });
  };
  return () => {
    prototype.focus = focus;
  };
}

/** Scrolls each container around an element, but never the page, until the element can be seen. */
export function scrollIntoViewAboveKeyboard(element: Element, page: Document): void {
  let node: Element | null = element;
  while (node?.isConnected && node !== page.scrollingElement) {
    const container: Element = getScrollParent(node);
    const isPage = container === page.documentElement || container === page.body;
    if (!isPage && container !== node) centreWithin(container, node, page);
    node = container.parentElement;
  }
}

/** Keeps the focus in a dialog when the keyboard moves it on or is put away. */
function keepFocusOnTextEntry(page: Document): Restore {
  const onBlur = ({ target, relatedTarget }: FocusEvent) => {
    if (relatedTarget instanceof HTMLElement) {
      // Calls `focus` explicitly, because it scrolls to the field and the browser would not.
      if (willOpenKeyboard(relatedTarget)) relatedTarget.focus();
      return;
    }
    const parent = (target as Element | null)?.parentElement;
    parent?.closest<HTMLElement>("[tabindex]")?.focus({ preventScroll: true });
  };
  page.addEventListener("blur", onBlur, true);
  return () => page.removeEventListener("blur", onBlur, true);
}

function scrollsByTouch(): boolean {
  return isIOS() && isWebKit();
}

function centreWithin(container: Element, node: Element, page: Document): void {
  const outer = container.getBoundingClientRect();
  const inner = node.getBoundingClientRect();
  if (inner.top >= outer.top && inner.bottom <= outer.top + node.clientHeight) return;
  const viewport = page.defaultView?.visualViewport;
  const visibleBottom = viewport
    ? Math.min(outer.bottom, viewport.offsetTop + viewport.height)
    : outer.bottom;
  const adjustment = inner.top - outer.top - ((visibleBottom - outer.top) / 2 - inner.height / 2);
  const furthest = container.scrollHeight - container.clientHeight;
  const top = Math.max(0, Math.min(furthest, container.scrollTop + adjustment));
  container.scrollTo({ top, behavior: "smooth" });
}

/** Whether a touch adjusts a selection or a slider instead of scrolling. */
function movesSomethingElse(event: TouchEvent, target: Element): boolean {
  const selection = target.ownerDocument.getSelection();
  if (selection && !selection.isCollapsed && selection.containsNode(target, true)) return true;
  const path = event.composedPath();
  if (path.some((each) => each instanceof HTMLInputElement && each.type === "range")) return true;
  const { selectionStart, selectionEnd } = target as HTMLInputElement;
  const isFocused = target.ownerDocument.activeElement === target;
  return isFocused && (selectionStart ?? 0) < (selectionEnd ?? 0);
}

function canScroll(element: Element | null): boolean {
  if (!element) return false;
  const { documentElement, body } = element.ownerDocument;
  if (element === documentElement || element === body) return false;
  return element.scrollHeight > element.clientHeight || element.scrollWidth > element.clientWidth;
}

/** Prevents scroll chaining to the page. The page's own rules take precedence. */
function containOverscroll(page: Document): Restore {
  const sheet = page.createElement("style");
  const nonce = getNonce(page);
  if (nonce) sheet.nonce = nonce;
  sheet.textContent = "@layer { * { overscroll-behavior: contain; } }";
  page.head.prepend(sheet);
  return () => sheet.remove();
}

function setStyle(element: HTMLElement, property: string, value: string): Restore {
  const previous = element.style.getPropertyValue(property);
  element.style.setProperty(property, value);
  return () => element.style.setProperty(property, previous);
}

function runAll(restores: readonly Restore[]): void {
  for (const restore of restores) restore();
}
