import type { element as makeElement } from "./element.ts";

export type WindowButton = "toggleMaximised" | "closeWindow";

export interface WindowButtonsOptions {
  /** The strip at the top of the window. */
  strip: HTMLElement;
  element: typeof makeElement;
  press(button: WindowButton): void;
  /** Moves the window by this many pixels. */
  move(x: number, y: number): void;
  /** Makes the window this many pixels larger. */
  grow(x: number, y: number): void;
}

/**
 * A title, buttons and handles for a window that nobody else gives any: a display without a window
 * manager. Without one a window can't be minimised either: nothing would bring it back.
 *
 * The window's document gets the source text of this function, so it may use nothing from outside of
 * itself.
 */
export function drawWindowButtons({
  strip,
  element,
  press,
  move,
  grow,
}: WindowButtonsOptions): void {
  const button = (label: string, sign: string, name: WindowButton) =>
    element(
      "button",
      { type: "button", title: label, "aria-label": label, onclick: () => press(name) },
      sign,
    );

  /** Tells how far the pointer has been dragged since the last time. */
  function drag(handle: HTMLElement, by: (x: number, y: number) => void): void {
    let last: PointerEvent | undefined;
    handle.onpointerdown = (event) => {
      if (event.target !== handle) return;
      handle.setPointerCapture(event.pointerId);
      last = event;
    };
    handle.onpointermove = (event) => {
      if (!last) return;
      by(event.screenX - last.screenX, event.screenY - last.screenY);
      last = event;
    };
    handle.onpointerup = () => {
      last = undefined;
    };
  }

  const title = element("div", { className: "title" }, document.title);
  title.ondblclick = () => press("toggleMaximised");
  new MutationObserver(() => title.replaceChildren(document.title)).observe(document.head, {
    subtree: true,
    childList: true,
    characterData: true,
  });
  const corner = element("div", { className: "corner" });
  drag(title, move);
  drag(corner, grow);
  strip.append(
    title,
    element(
      "div",
      { className: "window-buttons" },
      button("Maximize", "□", "toggleMaximised"),
      button("Close", "×", "closeWindow"),
    ),
  );
  strip.hidden = false;
  document.body.append(corner);
}
