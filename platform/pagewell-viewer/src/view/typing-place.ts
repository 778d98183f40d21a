import type { Pages } from "./pages.ts";

/** After this time the field isn't awaited any longer: its page may be one that can't be drawn. */
const LONGEST_WAIT_MS = 5000;

/** The form field in which the person types, across a reload of the document. */
export class TypingPlace {
  readonly #events: Pages["events"];
  readonly #field = fieldInUse();
  readonly #id = this.#field?.dataset.elementId;
  readonly #caret = [
    this.#field?.selectionStart ?? null,
    this.#field?.selectionEnd ?? null,
  ] as const;
  #missedText = "";

  constructor({ events }: Pages) {
    this.#events = events;
  }

  /** Keeps what a key would have typed. */
  noteKey({ key, ctrlKey, altKey, metaKey }: KeyboardEvent): void {
    if ([...key].length === 1 && !ctrlKey && !altKey && !metaKey) this.#missedText += key;
  }

  /** Gives the field the focus again once it has been drawn anew. */
  async restore(): Promise<void> {
    if (!this.#id || this.#field?.isConnected) return;
    const field = await this.#redrawnField(this.#id);
    if (!field || !document.hasFocus()) return;
    field.focus({ preventScroll: true });
    if (this.#caret[0] !== null) field.setSelectionRange(...this.#caret);
  }

  /** Types the text that was kept. */
  typeMissedText(): void {
    if (this.#id && this.#missedText) document.execCommand("insertText", false, this.#missedText);
  }

  #redrawnField(id: string): Promise<HTMLInputElement | null> {
    const find = () =>
      document.querySelector<HTMLInputElement>(`.page [data-element-id="${CSS.escape(id)}"]`);
    return new Promise((resolve) => {
      const look = () => {
        if (find()) finish();
      };
      const finish = () => {
        this.#events.off("annotationlayerrendered", look);
        removeEventListener("blur", finish);
        clearTimeout(timer);
        resolve(find());
      };
      const timer = setTimeout(finish, LONGEST_WAIT_MS);
      this.#events.on("annotationlayerrendered", look);
      // A view that is hidden loses the focus, and draws nothing.
      addEventListener("blur", finish);
      look();
    });
  }
}

/** The focused element, unless it is out of sight: its page would not be drawn anew. */
function fieldInUse(): HTMLInputElement | null {
  const element = document.activeElement as HTMLInputElement | null;
  if (!element || !document.hasFocus()) return null;
  const { top, bottom } = element.getBoundingClientRect();
  return bottom > 0 && top < innerHeight ? element : null;
}
