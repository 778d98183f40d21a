import type { Snapshot } from "../edits/snapshot.ts";
import { element, iconButton } from "./element.ts";
import type { Pages } from "./pages.ts";
import { FindState } from "./pdfjs.ts";
import { TypedMarks } from "./typed-marks.ts";

interface Progress {
  state?: number;
  matchesCount: { current: number; total: number };
}

/** The bar that finds text in the document. */
export class SearchBar {
  readonly #pages: Pages;
  readonly #typedMarks: TypedMarks;
  readonly #currentEdits: () => Snapshot;
  readonly #query = element("input", { placeholder: "Find in document", ariaLabel: "Find" });
  readonly #count = element("span", { className: "Ormskel-Hint", role: "status" });
  readonly element = element("div", {
    className: "Ormskel-Popover Ormskel-Search",
    role: "search",
    hidden: true,
  });

  constructor(pages: Pages, currentEdits: () => Snapshot) {
    this.#pages = pages;
    this.#typedMarks = new TypedMarks(pages);
    this.#currentEdits = currentEdits;
    this.element.append(
      this.#query,
      this.#count,
      iconButton("up", "Previous match", () => this.findAgain(true)),
      iconButton("down", "Next match", () => this.findAgain(false)),
      iconButton("close", "Close search", () => this.close()),
    );
    this.#query.addEventListener("input", () => this.#find(""));
    this.#query.addEventListener("keydown", (event) => {
      if (event.key === "Enter" && !event.isComposing) this.findAgain(event.shiftKey);
    });
    for (const name of ["updatefindmatchescount", "updatefindcontrolstate"]) {
      pages.events.on(name, (progress: Progress) => this.#showProgress(progress));
    }
  }

  get isOpen(): boolean {
    return !this.element.hidden;
  }

  open(): void {
    const isReopened = !this.isOpen;
    this.element.hidden = false;
    // This also ends typing on a page, so that the search finds all of it.
    this.#query.focus();
    this.#query.select();
    if (isReopened && this.#query.value) this.#find("highlightallchange");
  }

  close(): void {
    this.element.hidden = true;
    this.#pages.events.dispatch("findbarclose", { source: this });
    this.#pages.scroller.focus();
  }

  findAgain(backwards: boolean): void {
    this.element.hidden = false;
    this.#find("again", backwards);
  }

  /** Hides the marks in typed text that has been changed or moved since. */
  followEdits(): void {
    if (!this.#pages.finder.knows(this.#currentEdits())) this.#typedMarks.clear();
  }

  #find(type: string, findPrevious = false): void {
    const query = this.#query.value;
    this.#pages.finder.learn(this.#currentEdits());
    this.#pages.events.dispatch("find", {
      source: this,
      type,
      query,
      findPrevious,
      highlightAll: true,
    });
  }

  #showProgress({ state, matchesCount: { current, total } }: Progress): void {
    if (!this.#query.value) this.#count.textContent = "";
    else if (state === FindState.NOT_FOUND) this.#count.textContent = "No matches";
    else if (total > 0 && current > 0) this.#count.textContent = `${current} of ${total}`;
  }
}
