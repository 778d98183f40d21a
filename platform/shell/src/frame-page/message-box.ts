import type { MessageBoxOptions } from "../dialogs.ts";
import type { element as makeElement } from "./element.ts";
import type { KeepFocus } from "./focus-keeper.ts";

/** Questions with a few buttons, shown over the window's pages. */
export interface MessageBoxes {
  ask(id: number, options: MessageBoxOptions): void;
}

export interface MessageBoxesOptions {
  element: typeof makeElement;
  keepFocus: KeepFocus;
  answer(id: number, button: number): void;
}

/**
 * The window's document gets the source text of this function, so it may use nothing from outside of
 * itself.
 */
export function createMessageBoxes({
  element,
  keepFocus,
  answer,
}: MessageBoxesOptions): MessageBoxes {
  const SIGNS = { warning: "!", info: "i", error: "×" };

  return {
    ask(id, { type, buttons, defaultButton, cancelButton, message, detail }) {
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
          oncancel: (event: Event) => {
            event.preventDefault();
            finish(cancelButton);
          },
        },
        element("span", { className: "sign", "aria-hidden": "true" }, SIGNS[type]),
        element(
          "div",
          { className: "text" },
          element("h1", { id: `message-${id}` }, message),
          element("p", { id: `detail-${id}` }, detail ?? ""),
        ),
        element("footer", {}, ...drawn),
      );
      const giveFocusBack = keepFocus();

      function finish(button: number): void {
        dialog.close();
        dialog.remove();
        giveFocusBack();
        answer(id, button);
      }

      document.body.append(dialog);
      window.focus();
      dialog.showModal();
      drawn[defaultButton]?.focus();
    },
  };
}
