import type { OpenPdf } from "../edits/documents.ts";
import type { Place, Written } from "../edits/incremental-write.ts";
import { RevisionWriter } from "../edits/revision-writer.ts";
import type { ChangeEvent, ScriptTarget } from "../edits/script-operations.ts";
import type { Snapshot } from "../edits/snapshot.ts";
import type { CommentManager } from "./comments.ts";
import { EditWatcher } from "./edit-watcher.ts";
import { noteLeftCaret } from "./left-caret.ts";
import type { Pages } from "./pages.ts";
import { Pauses } from "./pauses.ts";
import { Protection } from "./protection.ts";
import { Tools } from "./tools.ts";
import type { ViewStateStore } from "./view-state.ts";

/** Scripts are given up after 30 s, and the change takes some time itself. */
const LONGEST_WAIT_MS = 10_000;

export interface EditSessionParts {
  open: OpenPdf;
  /** The file that the pages show. */
  bytes: Uint8Array;
  pages: Pages;
  comments: CommentManager;
  state: ViewStateStore;
  emit: (name: string) => void;
}

/** Brings the edits of the person and of scripts into the file, one write at a time. */
export class EditSession implements ScriptTarget {
  readonly protection: Protection;
  readonly tools: Tools;
  readonly #parts: EditSessionParts;
  readonly #writer: RevisionWriter;
  readonly #watcher: EditWatcher;
  readonly #pauses = new Pauses();
  #lastWork: Promise<unknown> = Promise.resolve();

  constructor(parts: EditSessionParts) {
    const { open, bytes, pages, state, emit } = parts;
    this.#parts = parts;
    this.#writer = new RevisionWriter(open, bytes);
    this.protection = new Protection(pages, state, () => this.#tryWriting());
    this.tools = new Tools(pages, state, () => this.#mayAnnotate());
    this.#watcher = new EditWatcher(pages, this.tools, emit);
    this.protection.follow(() => {
      if (this.protection.access !== "all") state.update({ interactionMode: null });
    });
  }

  /** All edits so far. */
  get current(): Snapshot {
    return this.#watcher.current;
  }

  /** The file with all edits so far. The caller must not change the bytes. */
  export(): Promise<Uint8Array> {
    return this.#afterPendingEdits(async () => this.#writer.export());
  }

  /** Resolves when the event of every edit that the person has asked for has been emitted. */
  async finishInput(): Promise<void> {
    await this.tools.untilReady();
    this.#watcher.check();
  }

  /** Emits the event for a change that no input event announces. */
  lookForEdits(): void {
    this.#watcher.checkSoon();
  }

  read: ScriptTarget["read"] = (work) => this.#afterPendingEdits(() => this.#writer.read(work));

  /** Resolves when `change` need not wait, or throws as it would. */
  untilPause: ScriptTarget["untilPause"] = (longestWaitMs = LONGEST_WAIT_MS) =>
    this.#pauses.next(performance.now() + longestWaitMs);

  /** Makes a script's change in the next pause of the person's work. */
  change: ScriptTarget["change"] = async (event, plan) => {
    this.#assertMayChange(event);
    const deadline = performance.now() + LONGEST_WAIT_MS;
    for (;;) {
      await this.#pauses.next(deadline);
      const places = await this.#enqueue(() =>
        this.#tryChange(event, plan, () => this.#pauses.isPause),
      );
      if (places) return places;
    }
  };

  /** Makes a change that the person has just asked for. */
  changeAtOnce: ScriptTarget["change"] = async (event, plan) =>
    (await this.#enqueue(() => this.#tryChange(event, plan, () => true))) ??
    this.change(event, plan);

  /**
   * Goes on with a newer version of the file, to which others have only appended, in the next pause of the
   * person's work. Resolves to false, and changes nothing, if they have done more, or the person has edits that
   * are in no file. Throws when no pause comes.
   */
  async takeIn(bytes: Uint8Array): Promise<boolean> {
    const deadline = performance.now() + LONGEST_WAIT_MS;
    for (;;) {
      await this.#pauses.next(deadline);
      const { nextInput } = this.#pauses;
      const isShown = await this.#enqueue(() => this.#tryTakingIn(bytes, nextInput));
      if (isShown || !nextInput.aborted) return isShown;
    }
  }

  async #tryTakingIn(bytes: Uint8Array, nextInput: AbortSignal): Promise<boolean> {
    await this.#writePendingEdits();
    if (!this.#writer.isContinuedBy(bytes)) return false;
    const newer = { bytes, places: new Map() };
    const isShown = await this.#show(newer, nextInput, () => this.#pauses.isPause);
    if (isShown) this.#writer.export();
    return isShown;
  }

  /**
   * pdf.js has editors only on drawn pages, so the change goes into the file, which then replaces the
   * shown document. Resolves to undefined, without a change, if the person goes on working meanwhile.
   */
  async #tryChange(
    ...[event, plan, mayReplace]: [...Parameters<ScriptTarget["change"]>, () => boolean]
  ): Promise<Map<string, Place> | undefined> {
    this.#assertMayChange(event);
    const { nextInput } = this.#pauses;
    await this.#writePendingEdits();
    const revision = await this.#writer.prepare(await this.#writer.read(plan));
    const { emit } = this.#parts;
    const isShown = await this.#show(revision, nextInput, mayReplace, () => emit(event));
    return isShown ? revision.places : undefined;
  }

  /** Puts a later revision in the place of the shown one, unless the person goes on working meanwhile. */
  async #show(
    revision: Written,
    nextInput: AbortSignal,
    mayReplace: () => boolean,
    onShown = () => {},
  ): Promise<boolean> {
    const { open, pages } = this.#parts;
    const previous = pages.document;
    const next = await open(new Uint8Array(revision.bytes));
    const putCaretBack = noteLeftCaret(this.tools, (key) => this.#writer.idOf(key));
    const isSameLength = next.numPages === previous.numPages;
    const isReplaced = isSameLength && (await pages.replace(next, nextInput, mayReplace));
    if (isReplaced) {
      this.#writer.rebase(revision);
      if (document.hasFocus()) putCaretBack?.();
      else if (putCaretBack) this.#pauses.onReturn(putCaretBack);
      onShown();
    }
    await (isReplaced ? previous : next).loadingTask.destroy();
    return isReplaced;
  }

  /** A tool works at once, because people begin at once. Whether its edits can be saved is found out meanwhile. */
  #mayAnnotate(): boolean {
    void this.protection.confirmedAccess();
    return this.protection.access === "all";
  }

  async #tryWriting(): Promise<void> {
    try {
      // Not queued, or the person would learn too late that nothing can be saved.
      await this.#writer.tryWriting();
    } catch (error) {
      void this.#enqueue(() => this.#writePendingEdits().catch(() => this.#discardEdits()));
      throw error;
    }
  }

  /** Shows the file without the edits since the last write. */
  async #discardEdits(): Promise<void> {
    const unedited = { bytes: this.#writer.bytes, places: new Map() };
    await this.#show(unedited, new AbortController().signal, () => true);
  }

  #assertMayChange(event: ChangeEvent): void {
    const { access, reason = "The viewer is read-only." } = this.protection;
    if (access === "none" || (access === "fields" && event !== "formFieldValues.update")) {
      throw new Error(`${reason} Nothing was changed.`);
    }
  }

  #afterPendingEdits<T>(work: () => Promise<T>): Promise<T> {
    return this.#enqueue(async () => {
      await this.#writePendingEdits();
      return work();
    });
  }

  #writePendingEdits(): Promise<void> {
    return this.#writer.write(this.#watcher.settle(() => this.#parts.comments.commitTyping()));
  }

  #enqueue<T>(work: () => Promise<T>): Promise<T> {
    const result = this.#lastWork.then(work);
    this.#lastWork = result.catch(() => {});
    return result;
  }
}
