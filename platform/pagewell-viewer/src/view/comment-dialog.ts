import { element, textButton } from "./element.ts";

/** Asks for the text of a comment. */
export class CommentDialog {
  readonly #text = element("textarea", { rows: 4, ariaLabel: "Comment", placeholder: "Comment" });
  readonly element = element("dialog", { className: "Ormskel-Popover Ormskel-CommentDialog" });

  constructor() {
    const save = textButton("Save", () => this.element.close("save"));
    save.classList.add("Ormskel-Primary");
    const cancel = textButton("Cancel", () => this.element.close());
    this.element.ariaLabel = "Comment";
    this.element.append(this.#text, element("footer", {}, cancel, save));
    this.element.addEventListener("keydown", (event) => {
      // pdf.js would take Backspace and the arrows for commands on the selected annotation.
      event.stopPropagation();
      if (event.key === "Enter" && (event.ctrlKey || event.metaKey)) save.click();
    });
  }

  /** What is being written; undefined once the caller of `ask` has its answer. */
  get typing(): string | undefined {
    return this.element.onclose ? this.#text.value.trim() : undefined;
  }

  /** Opens at a point of the window, and calls back with the new text, or the current if cancelled. */
  ask(current: string, x: number, y: number, onClose: (text: string) => void): void {
    this.#text.value = current;
    this.element.returnValue = "";
    // The event comes a moment after the dialog has closed.
    this.element.onclose = () => {
      this.element.onclose = null;
      onClose(this.element.returnValue === "save" ? this.#text.value.trim() : current);
    };
    this.element.showModal();
    placeNear(this.element, x, y);
  }
}

/** Moves a fixed element below a point of the window, as far as it stays wholly visible. */
export function placeNear(floating: HTMLElement, x: number, y: number): void {
  const margin = 8;
  const clamp = (start: number, room: number) => Math.max(margin, Math.min(start, room - margin));
  floating.style.left = `${clamp(x - 2 * margin, innerWidth - floating.offsetWidth)}px`;
  floating.style.top = `${clamp(y + margin, innerHeight - floating.offsetHeight)}px`;
}
