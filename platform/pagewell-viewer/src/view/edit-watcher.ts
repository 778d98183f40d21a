import {
  annotationEntries,
  differences,
  type Entry,
  eventFor,
  fieldEntries,
  type Snapshot,
} from "../edits/snapshot.ts";
import type { Pages } from "./pages.ts";
import type { Tools } from "./tools.ts";

/** After each of these, the annotations may have changed. */
const INPUT_EVENTS = [
  "input",
  "change",
  "click",
  "pointerup",
  "keydown",
  "focusout",
  "cut",
  "paste",
];

/** What is typed here reaches the annotation storage only when it is committed. */
const COMMENT_DIALOG = ".Ormskel-CommentDialog";

/**
 * Finds the person's edits by comparing snapshots of the annotation storage, and emits an event for
 * them. pdf.js's own signals miss recolouring, moving and comments.
 */
export class EditWatcher {
  readonly #pages: Pages;
  readonly #tools: Tools;
  readonly #emit: (name: string) => void;
  #snapshot: Snapshot = new Map();
  /** Read only after input in a form, because merely showing a page can add form entries. */
  #fields: Snapshot = new Map();
  #wasFormUsed = false;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(pages: Pages, tools: Tools, emit: (name: string) => void) {
    this.#pages = pages;
    this.#tools = tools;
    this.#emit = emit;
    for (const type of INPUT_EVENTS) addEventListener(type, (event) => this.#onInput(event), true);
    pages.events.on("editingstateschanged", () => this.checkSoon());
    pages.events.on("annotationeditorparamschanged", () => this.checkSoon());
    pages.events.on("pagesdestroy", () => {
      this.#snapshot = this.#fields = new Map();
    });
  }

  get current(): Snapshot {
    this.check();
    return this.#snapshot;
  }

  /**
   * Returns all edits so far. What `commit` brings into the storage is not reported again: it was
   * reported when it was typed.
   */
  settle(commit: () => void): Snapshot {
    this.check();
    commit();
    this.#snapshot = this.#read();
    return this.#snapshot;
  }

  #onInput({ type, target }: Event): void {
    const within = (selector: string) => target instanceof Element && target.closest(selector);
    if (type === "input" && within(COMMENT_DIALOG)) this.#emit("annotations.update");
    const fillsForm =
      type === "click"
        ? within(".pushButton")
        : (type === "input" || type === "change") && within(".annotationLayer");
    if (fillsForm) this.#wasFormUsed = true;
    this.checkSoon();
  }

  /** Looks for edits once pdf.js's own listeners for the current event have run. */
  checkSoon(): void {
    this.#timer ??= setTimeout(() => this.check());
  }

  /** Emits the event for each edit that has not been reported. */
  check(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const previous = this.#snapshot;
    this.#snapshot = this.#read();
    for (const name of new Set(differences(previous, this.#snapshot).map(eventFor))) {
      this.#emit(name);
    }
  }

  #read(): Snapshot {
    this.#tools.storeUnfinished();
    const storage: Iterable<[string, Entry]> =
      this.#pages.viewer.pdfDocument?.annotationStorage.serializable.map ?? [];
    if (this.#wasFormUsed) this.#fields = fieldEntries(storage);
    this.#wasFormUsed = false;
    return new Map([...this.#fields, ...annotationEntries(storage)]);
  }
}
