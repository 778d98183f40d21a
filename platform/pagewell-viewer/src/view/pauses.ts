/** After a key or a press, the next stroke or entry may follow within this time. */
const LONGEST_BREAK_MS = 3000;
const LOOK_MS = 100;

/** All input that can change the document. Some of it comes without a key or a press. */
const WORK_EVENTS = ["keydown", "pointerdown", "pointerup", "click", "input", "cut", "paste"];

/**
 * Has the focus while somebody writes on a page. A field of a form is no such place: after Tab, the caret is always
 * in one, what was typed there is kept, and the caret is put back.
 */
const TYPING_PLACE =
  '.page :is(input, select, textarea, [contenteditable="true"]):not([data-element-id])';

/**
 * Finds the pauses in which the document may be replaced, because whatever the person has begun on
 * its pages would be lost. Whoever has left the view makes a pause, too.
 */
export class Pauses {
  #nextInput = new AbortController();
  #lastInput = Number.NEGATIVE_INFINITY;
  #isPressed = false;

  constructor() {
    const follow = (types: string[], listener: (event: Event) => void) => {
      for (const type of types) addEventListener(type, listener, { capture: true, passive: true });
    };
    follow(WORK_EVENTS, () => {
      this.#nextInput.abort();
      this.#nextInput = new AbortController();
      this.#lastInput = performance.now();
    });
    follow(["pointerdown", "pointermove", "pointerup", "pointercancel"], (event) => {
      this.#isPressed = (event as PointerEvent).buttons > 0;
    });
    // The end of a press may go to another window.
    addEventListener("blur", () => (this.#isPressed = false));
  }

  /** Aborted when the person does something that can change the document, before pdf.js hears of it. */
  get nextInput(): AbortSignal {
    return this.#nextInput.signal;
  }

  /** Calls this when the person next comes back to the view, unless a press brings them elsewhere in it. */
  onReturn(callback: () => void): void {
    addEventListener("focus", () => this.#isPressed || callback(), { once: true });
  }

  get isPause(): boolean {
    return !(
      this.#isPressed ||
      performance.now() - this.#lastInput < LONGEST_BREAK_MS ||
      document.querySelector("dialog[open]") ||
      (document.hasFocus() && document.activeElement?.matches(TYPING_PLACE))
    );
  }

  /** Resolves in the next pause. Throws when none has come by the deadline (`performance.now`). */
  async next(deadline: number): Promise<void> {
    while (!this.isPause) {
      if (performance.now() >= deadline) {
        throw new Error(
          "The person is typing or drawing in this PDF, or has left the caret in it. Nothing was changed; try again later.",
        );
      }
      await new Promise((resolve) => setTimeout(resolve, LOOK_MS));
    }
  }
}
