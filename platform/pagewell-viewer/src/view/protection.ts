import { type Restriction, UNWRITABLE } from "../edits/restriction.ts";
import type { Pages } from "./pages.ts";
import type { ViewStateStore } from "./view-state.ts";

const WIDGETS =
  ".textWidgetAnnotation, .choiceWidgetAnnotation, .buttonWidgetAnnotation, .xfaLayer :is(input, select, textarea, button)";

const UNCALCULATED =
  "This form's own sums aren't worked out here. Check its totals, and correct them yourself.";

/** What may be edited: everything, the form alone, or nothing. */
type Access = "all" | "fields" | "none";

/** Decides what may be edited, from the view state and from what the file allows. */
export class Protection {
  readonly #state: ViewStateStore;
  readonly #tryWriting: () => Promise<void>;
  readonly #listeners: (() => void)[] = [];
  #restriction: Restriction | null = null;
  #calculated: ReadonlySet<string> = new Set();
  #trial: Promise<void> | undefined;

  /** `tryWriting` rejects when nothing can be saved to the file. */
  constructor(pages: Pages, state: ViewStateStore, tryWriting: () => Promise<void>) {
    this.#state = state;
    this.#tryWriting = tryWriting;
    const guardWidgets = () => {
      for (const widget of pages.scroller.querySelectorAll<HTMLElement>(WIDGETS)) {
        if (this.#calculated.has(widget.dataset.annotationId!)) unlock(widget);
        setLocked(widget, this.access === "none");
      }
    };
    pages.events.on("annotationlayerrendered", guardWidgets);
    pages.events.on("xfalayerrendered", guardWidgets);
    this.follow(guardWidgets);
    state.follow("readOnly", () => this.#notify());
    for (const type of ["pointerover", "focusin"]) {
      pages.scroller.addEventListener(type, ({ target }) => {
        if ((target as Element).closest(WIDGETS)) void this.confirmedAccess();
      });
    }
  }

  get access(): Access {
    if (this.#state.current.readOnly) return "none";
    if (!this.#restriction) return "all";
    return this.#restriction.allowsFields ? "fields" : "none";
  }

  /** The sentence that says what the file itself forbids, if anything. */
  get reason(): string | undefined {
    return this.#restriction?.reason;
  }

  /** The sentences for the person. */
  get notice(): string {
    const isUncalculated = this.#calculated.size > 0 && this.access !== "none";
    return [this.reason, isUncalculated && UNCALCULATED].filter(Boolean).join(" ");
  }

  restrict(restriction: Restriction | null): void {
    this.#restriction = restriction;
    this.#notify();
  }

  /** Leaves these widgets to the person, because the scripts that would fill them in don't run. */
  openCalculated(widgets: ReadonlySet<string>): void {
    this.#calculated = widgets;
    this.#notify();
  }

  /** The access after a trial write, which is made once, when an edit is about to happen. */
  async confirmedAccess(): Promise<Access> {
    if (this.access !== "none") {
      this.#trial ??= this.#tryWriting().catch(() => this.restrict(UNWRITABLE));
    }
    await this.#trial;
    return this.access;
  }

  /** Calls the listener at once and whenever the access may have changed. */
  follow(listener: () => void): void {
    this.#listeners.push(listener);
    listener();
  }

  #notify(): void {
    for (const listener of this.#listeners) listener();
  }
}

function controlsIn(widget: HTMLElement): Iterable<HTMLInputElement> {
  const controls = "input, textarea, select, button";
  return widget.matches(controls)
    ? [widget as HTMLInputElement]
    : widget.querySelectorAll<HTMLInputElement>(controls);
}

/** Marks the controls that are locked here, and not by the form's author. */
const LOCKED = "data-locked";

/** Screen readers still read what a locked field says. */
function setLocked(widget: HTMLElement, isLocked: boolean): void {
  widget.inert = isLocked && widget.matches(".pushButton");
  for (const control of controlsIn(widget)) {
    const isLockedByAuthor = control.disabled && !control.hasAttribute(LOCKED);
    if (isLockedByAuthor) continue;
    control.disabled = isLocked;
    control.toggleAttribute(LOCKED, isLocked);
  }
}

/** Lets a field be typed into whose author has locked it. pdf.js shows such a field as a picture. */
function unlock(widget: HTMLElement): void {
  widget.classList.add("sandboxModified");
  for (const control of controlsIn(widget)) control.disabled = false;
}
