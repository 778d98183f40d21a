import type { Rectangle } from "../window.ts";

/** The pages in the window, as the window's document places them. */
export interface Views {
  /** Adds a page, the window's own when it is the first, else a view over it. Gives its frame. */
  add(id: number, placement: "on-top" | "underneath"): HTMLIFrameElement;
  remove(id: number): void;
  place(id: number, bounds: Rectangle): void;
  show(id: number, visible: boolean): void;
  color(id: number, background: string): void;
  raise(id: number): void;
  zoom(id: number, factor: number): void;
  /** Gives a page the keyboard, unless something else has it. */
  focus(id: number): void;
  /** Takes the keyboard from a page that can no longer use it, so that the menu's keys work. */
  blur(id: number): void;
  /** A page has the keyboard. The document itself sees only that one of them has. */
  noteFocus(id: number): void;
  /** The page that has the keyboard. */
  focused(): HTMLIFrameElement | undefined;
  idOf(frame: HTMLIFrameElement): number;
}

/**
 * Places pages by their style alone: a frame that is moved in the document would load anew.
 *
 * The window's document gets the source text of this function, so it may use nothing from outside of
 * itself.
 */
export function createViews(content: HTMLElement): Views {
  /** What a page in the window may do at all; pages are asked no questions and open no windows. */
  const SANDBOX = "allow-scripts allow-same-origin allow-forms";
  const frames = new Map<number, HTMLIFrameElement>();
  /** From the lowest to the highest. */
  let order: number[] = [];
  let lastFocused: HTMLIFrameElement | undefined;

  const elementOf = (id: number): HTMLIFrameElement => {
    const frame = frames.get(id);
    if (!frame) throw new Error(`There is no page ${id} in this window.`);
    return frame;
  };

  function stack(): void {
    for (const [index, id] of order.entries()) elementOf(id).style.zIndex = String(index);
  }

  function focused(): HTMLIFrameElement | undefined {
    const { activeElement } = document;
    if (!(activeElement instanceof HTMLIFrameElement)) return undefined;
    // When a click moves the keyboard from one page to another, the first stays the active element.
    return lastFocused ?? activeElement;
  }

  /** Takes the keyboard from a page. False when the page doesn't have it. */
  function takeFocus(frame: HTMLIFrameElement): boolean {
    if (focused() !== frame) return false;
    (document.activeElement as HTMLIFrameElement).blur();
    return true;
  }

  /** A page that goes out of sight leaves the keyboard to the window's own page. */
  function leaveFocus(frame: HTMLIFrameElement): void {
    if (takeFocus(frame)) frames.get(order[0]!)?.focus();
  }

  return {
    add(id, placement) {
      const frame = document.createElement("iframe");
      frame.setAttribute("sandbox", SANDBOX);
      frame.allow = "clipboard-write *";
      frame.dataset.id = String(id);
      frames.set(id, frame);
      // The window's own page stays below all views.
      const [page, ...views] = order;
      if (page === undefined) order = [id];
      else order = placement === "on-top" ? [page, ...views, id] : [page, id, ...views];
      stack();
      content.append(frame);
      return frame;
    },
    remove(id) {
      const frame = elementOf(id);
      leaveFocus(frame);
      if (lastFocused === frame) lastFocused = undefined;
      frame.remove();
      frames.delete(id);
      order = order.filter((other) => other !== id);
    },
    place(id, { x, y, width, height }) {
      const { style } = elementOf(id);
      style.left = `${x}px`;
      style.top = `${y}px`;
      style.setProperty("--width", `${width}px`);
      style.setProperty("--height", `${height}px`);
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
    zoom(id, factor) {
      const { style } = elementOf(id);
      style.setProperty("--zoom", String(factor));
      style.transform = factor === 1 ? "" : `scale(${factor})`;
    },
    focus(id) {
      if (document.activeElement === document.body) elementOf(id).focus();
    },
    blur(id) {
      takeFocus(elementOf(id));
    },
    noteFocus(id) {
      lastFocused = elementOf(id);
    },
    focused,
    idOf: (frame) => Number(frame.dataset.id),
  };
}
