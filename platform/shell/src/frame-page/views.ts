import type { Rectangle } from "../window.ts";

/** The pages in the window, as the window's document places them. */
export interface Views {
  /** Adds a page and returns its frame. The first is the window's own; the others are views over it. */
  add(id: number, placement: "on-top" | "underneath", name: string): HTMLIFrameElement;
  remove(id: number): void;
  /**
   * Sets whether the documents that a page loads from now on may write to the clipboard, and whether
   * their scripts may take the keyboard.
   */
  permit(id: number, allowed: { copying: boolean; focusing: boolean }): void;
  place(id: number, bounds: Rectangle): void;
  /** Lets what lies below a page show through a part of the window; null closes it. */
  cutOut(id: number, opening: Rectangle | null): void;
  show(id: number, visible: boolean): void;
  color(id: number, background: string): void;
  raise(id: number): void;
  /** Gives a page the keyboard, unless something else has it. */
  focusIfUnclaimed(id: number): void;
  /** Gives a visible page the keyboard; while a dialog or a menu has it, when that closes. */
  focus(id: number): void;
  /** Takes the keyboard from a page that can no longer use it, so that the menu's keys work. */
  blur(id: number): void;
  /**
   * Records which page has the keyboard, and in which embedded frame: the n-th of its n-th, and so on. The
   * document itself only sees that one of the pages has it.
   */
  noteFocus(id: number, path: readonly number[]): void;
  /** Whether the keyboard is in one of the pages. */
  isInPage(): boolean;
  /** Returns the keyboard to the page that had it last. */
  restoreFocus(): void;
}

/**
 * Stacks pages by style alone, because a frame that is moved in the document reloads.
 *
 * Injected as source text: it must not refer to anything outside itself.
 */
export function createViews(
  content: HTMLElement,
  onFocusGiven: (id: number, path: readonly number[]) => void,
): Views {
  /** No prompts and no new windows. The browser refuses every download, but the bridge sees it start. */
  const SANDBOX = "allow-scripts allow-same-origin allow-forms allow-downloads";
  const frames = new Map<number, HTMLIFrameElement>();
  /** From the lowest to the highest. */
  let order: number[] = [];
  let lastFocused: HTMLIFrameElement | undefined;
  let lastInDialog: HTMLElement | undefined;
  const boxes = new Map<number, Rectangle>();
  const openings = new Map<number, Rectangle>();
  /** Where the keyboard was last in each page. */
  const paths = new WeakMap<HTMLIFrameElement, readonly number[]>();

  const elementOf = (id: number): HTMLIFrameElement => {
    const frame = frames.get(id);
    if (!frame) throw new Error(`There is no page ${id} in this window.`);
    return frame;
  };

  function stack(): void {
    for (const [index, id] of order.entries()) {
      const { style } = elementOf(id);
      style.zIndex = String(index);
      // Tab leads from the window's page to the highest view, not through all that it covers.
      style.setProperty("reading-order", String(index === 0 ? 0 : order.length - index));
    }
  }

  /** Cuts a page's opening out of its box, in percent, because the page may be zoomed. */
  function openUp(id: number): void {
    const [box, opening] = [boxes.get(id), openings.get(id)];
    const { style } = elementOf(id);
    if (!box || !opening) {
      style.clipPath = "";
      return;
    }
    const [left, right] = [opening.x, opening.x + opening.width].map(
      (x) => `${((x - box.x) / box.width) * 100}%`,
    );
    const [top, bottom] = [opening.y, opening.y + opening.height].map(
      (y) => `${((y - box.y) / box.height) * 100}%`,
    );
    const outline = "0 0, 100% 0, 100% 100%, 0 100%, 0 0";
    const hole = `${left} ${top}, ${right} ${top}, ${right} ${bottom}, ${left} ${bottom}, ${left} ${top}`;
    style.clipPath = `polygon(evenodd, ${outline}, ${hole})`;
  }

  function focused(): HTMLIFrameElement | undefined {
    const { activeElement } = document;
    return activeElement instanceof HTMLIFrameElement ? activeElement : undefined;
  }

  function giveFocus(frame: HTMLIFrameElement | undefined): void {
    if (!frame) return;
    lastFocused = frame;
    const path = paths.get(frame) ?? [];
    // A page can't hand the keyboard on to an embedded frame: that would count as a theft by a script.
    // The frame may have gone, and asking a page of another origin for a missing frame throws.
    const frameIn = (parent: Window | undefined, n: number) =>
      parent && n < parent.length ? parent[n] : undefined;
    const page = frame.contentWindow!;
    if (!focused()) (document.activeElement as HTMLElement).blur();
    // A frame focused as an element would stay this document's active element after a click into another page,
    // and take the keyboard from that one when it is hidden.
    (path.reduce(frameIn, page) ?? page).focus();
    onFocusGiven(Number(frame.dataset.id), path);
  }

  /** A page that is hidden or removed hands the keyboard to the window's own page. */
  function leaveFocus(frame: HTMLIFrameElement): void {
    const own = frames.get(order[0]!);
    if (focused() === frame) giveFocus(own);
    else if (lastFocused === frame) lastFocused = own;
  }

  /** A press just before a dialog was drawn goes to the page below, and takes the keyboard there. */
  function returnToDialog(): void {
    const isInPage = document.activeElement instanceof HTMLIFrameElement;
    if (!isInPage || !lastInDialog?.closest("dialog[open]")) return;
    window.focus();
    lastInDialog.focus();
  }

  addEventListener("focusin", ({ target }) => {
    if (target instanceof HTMLElement && target.closest("dialog")) lastInDialog = target;
  });
  // The page may have reported its focus before this document knew of it.
  addEventListener("blur", () => setTimeout(returnToDialog));

  return {
    add(id, placement, name) {
      const frame = document.createElement("iframe");
      // As a title, it would also be shown to whoever rests the mouse there.
      frame.ariaLabel = name;
      frame.setAttribute("sandbox", SANDBOX);
      frame.dataset.id = String(id);
      frames.set(id, frame);
      // The window's own page stays below all views.
      const [page, ...views] = order;
      if (page === undefined) order = [id];
      else order = placement === "on-top" ? [page, ...views, id] : [page, id, ...views];
      stack();
      content.append(frame);
      // The frame's initial empty document has loaded already, so the next to load is the page.
      frame.addEventListener("load", () => frame.classList.add("loaded"));
      return frame;
    },
    remove(id) {
      const frame = elementOf(id);
      leaveFocus(frame);
      frame.remove();
      frames.delete(id);
      boxes.delete(id);
      openings.delete(id);
      order = order.filter((other) => other !== id);
    },
    permit(id, { copying, focusing }) {
      const sources = (isAllowed: boolean) => (isAllowed ? "*" : "'none'");
      elementOf(id).allow =
        `clipboard-write ${sources(copying)}; focus-without-user-activation ${sources(focusing)}`;
    },
    place(id, { x, y, width, height }) {
      const { style } = elementOf(id);
      style.setProperty("--left", `${x}px`);
      style.setProperty("--top", `${y}px`);
      style.setProperty("--width", `${width}px`);
      style.setProperty("--height", `${height}px`);
      boxes.set(id, { x, y, width, height });
      openUp(id);
    },
    cutOut(id, opening) {
      if (opening) openings.set(id, opening);
      else openings.delete(id);
      openUp(id);
    },
    show(id, visible) {
      const frame = elementOf(id);
      if (!visible) leaveFocus(frame);
      frame.style.visibility = visible ? "" : "hidden";
    },
    color(id, background) {
      elementOf(id).style.background = background;
    },
    raise(id) {
      order = [...order.filter((other) => other !== id), id];
      stack();
    },
    focusIfUnclaimed(id) {
      if (document.activeElement === document.body) elementOf(id).contentWindow!.focus();
    },
    focus(id) {
      const frame = elementOf(id);
      if (frame.style.visibility === "hidden") return;
      if (document.querySelector("dialog[open], #menus :focus")) lastFocused = frame;
      else giveFocus(frame);
    },
    blur(id) {
      if (focused() === elementOf(id)) elementOf(id).blur();
    },
    noteFocus(id, path) {
      lastFocused = elementOf(id);
      paths.set(lastFocused, path);
      returnToDialog();
    },
    isInPage: () => focused() !== undefined,
    restoreFocus: () => giveFocus(lastFocused ?? frames.get(order[0]!)),
  };
}
