import type { Snapshot } from "../edits/snapshot.ts";
import { element, iconButton } from "./element.ts";
import type { Pages } from "./pages.ts";
import { focusText } from "./passage-focus.ts";
import { FindState } from "./pdfjs.ts";
import { TypedMarks } from "./typed-marks.ts";
import type { ViewStateStore } from "./view-state.ts";

interface Progress {
  state?: number;
  matchesCount: { current: number; total: number };
}

/** The bar that finds text in the document. */
export class SearchBar {
  readonly #pages: Pages;
  readonly #state: ViewStateStore;
  readonly #typedMarks: TypedMarks;
  readonly #currentEdits: () => Snapshot;
  readonly #query = element("input", { placeholder: "Find in document", ariaLabel: "Find" });
  #progress: Progress = { matchesCount: { current: 0, total: 0 } };
  readonly #count = element("span", { className: "Ormskel-Hint", role: "status" });
  readonly element = element("div", {
    className: "Ormskel-Popover Ormskel-Search",
    role: "search",
    hidden: true,
  });

  constructor(pages: Pages, state: ViewStateStore, currentEdits: () => Snapshot) {
    this.#pages = pages;
    this.#state = state;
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
    pages.finder.onRead = () => this.#showProgress();
    for (const name of ["updatefindmatchescount", "updatefindcontrolstate"]) {
      pages.events.on(name, (progress: Progress) => {
        this.#progress = { ...this.#progress, ...progress };
        this.#showProgress();
      });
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

  /**
   * Leaves the current match selected, so that it can be highlighted or copied without a mouse. Whoever types or draws
   * on the pages goes on with that.
   */
  close(): void {
    const { events, scroller } = this.#pages;
    this.element.hidden = true;
    const { interactionMode: tool } = this.#state.current;
    const match = !tool || tool === "TEXT_HIGHLIGHTER" ? matchIn(scroller) : undefined;
    if (match) {
      // The highlighter, which is in hand after each highlight, marks whatever is selected.
      this.#state.update({ interactionMode: null });
      // The marks go with this event, and the text that they were drawn in is made anew.
      events.on("updatetextlayermatches", () => this.#selectOnceShown(match), { once: true });
    }
    events.dispatch("findbarclose", { source: this });
    scroller.focus();
  }

  /** A page with annotations is drawn anew when a tool is put down, and hides its text until then. */
  #selectOnceShown(match: [TextPlace, TextPlace]): void {
    if (match[0].line.checkVisibility()) select(match);
    else {
      const { events, scroller } = this.#pages;
      const goOn = () => scroller.matches(":focus") && this.#selectOnceShown(match);
      events.on("textlayerrendered", goOn, { once: true });
    }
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

  #showProgress(): void {
    const words = this.#progressInWords();
    // Screen readers read it out whenever it is set.
    if (words !== this.#count.textContent) this.#count.textContent = words;
  }

  #progressInWords(): string {
    const { state, matchesCount } = this.#progress;
    const { current, total } = matchesCount;
    const isReading = this.#pages.finder.isReading;
    if (!this.#query.value) return "";
    if (total > 0 && current > 0) return `${current} of ${total}${isReading ? " so far…" : ""}`;
    if (isReading) return "Searching…";
    return state === FindState.NOT_FOUND ? "No matches" : this.#count.textContent;
  }
}

/** An offset in a line of a page's text. */
interface TextPlace {
  line: HTMLElement;
  offset: number;
}

/** Where the current match begins and ends, unless it is in typed text. */
function matchIn(scroller: Element): [TextPlace, TextPlace] | undefined {
  const marks = scroller.querySelectorAll(".textLayer .highlight.selected");
  const [first, last] = [marks[0], marks[marks.length - 1]];
  if (!first || !last) return undefined;
  const end = placeOf(last);
  return [placeOf(first), { ...end, offset: end.offset + last.textContent.length }];
}

function placeOf(mark: Element): TextPlace {
  const line = mark.parentElement!;
  const before = document.createRange();
  before.setStart(line, 0);
  before.setEndBefore(mark);
  return { line, offset: String(before).length };
}

/** Selects text, and takes the keyboard there: its page's buttons for selected text come next. */
function select([from, to]: [TextPlace, TextPlace]): void {
  const [start, end] = [from.line.firstChild, to.line.firstChild];
  if (!start || !end) return;
  getSelection()?.setBaseAndExtent(start, from.offset, end, to.offset);
  focusText(from.line);
}
