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
 * Draws a title, buttons and drag handles on a display without a window manager. There is no button
 * to minimise, because nothing could restore the window.
 *
 * Injected as source text: it must not refer to anything outside itself.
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

  /** Calls `by` with each movement of a drag. */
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
