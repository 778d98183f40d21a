import type { guardFromStrayPresses } from "@kyr/node-kit/press-guard.ts";
import type { MessageBoxOptions } from "../dialogs.ts";
import type { element as makeElement } from "./element.ts";
import type { OpenDialog } from "./modal-dialogs.ts";

/** Modal message boxes over the window's pages. */
export interface MessageBoxes {
  ask(id: number, options: MessageBoxOptions): void;
}

export interface MessageBoxesOptions {
  element: typeof makeElement;
  openDialog: OpenDialog;
  guardFromStrayPresses: typeof guardFromStrayPresses;
  answer(id: number, button: number): void;
}

/** Injected as source text: it must not refer to anything outside itself. */
export function createMessageBoxes({
  element,
  openDialog,
  guardFromStrayPresses,
  answer,
}: MessageBoxesOptions): MessageBoxes {
  const SIGNS = { warning: "!", info: "i", error: "×" };

  return {
    ask(id, { type, buttons, defaultButton, interrupts, cancelButton, message, detail }) {
      const drawn = buttons.map((label, index) =>
        element(
          "button",
          {
            type: "button",
            className: index === defaultButton ? "default" : "",
            onclick: () => finish(index),
          },
          label,
        ),
      );
      const dialog = element(
        "dialog",
        {
          className: `message ${type}`,
          role: "alertdialog",
          "aria-labelledby": `message-${id}`,
          "aria-describedby": `detail-${id}`,
        },
        element("span", { className: "sign", "aria-hidden": "true" }, SIGNS[type]),
        element(
          "div",
          { className: "text" },
          element("h1", { id: `message-${id}` }, message),
          element("p", { id: `detail-${id}` }, detail ?? ""),
        ),
        element("footer", { role: "none" }, ...drawn),
      );
      const close = openDialog(dialog, () => finish(cancelButton));

      function finish(button: number): void {
        close();
        answer(id, button);
      }

      // There is nothing to choose in a notice, so Enter closes it also while the dialog itself has the focus.
      if (drawn.length === 1)
        dialog.addEventListener("keydown", ({ key, target }) => {
          if (key === "Enter" && target === dialog) finish(0);
        });
      if (interrupts) guardFromStrayPresses(dialog, { isModal: true });
      else drawn[defaultButton]?.focus();
    },
  };
}
