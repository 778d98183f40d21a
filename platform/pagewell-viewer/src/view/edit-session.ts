import type { OpenPdf } from "../edits/documents.ts";
import { RevisionWriter } from "../edits/revision-writer.ts";
import type { ScriptTarget } from "../edits/script-operations.ts";
import type { Snapshot } from "../edits/snapshot.ts";
import type { CommentManager } from "./comments.ts";
import { coverUntilRedrawn } from "./curtain.ts";
import { EditWatcher } from "./edit-watcher.ts";
import type { Pages } from "./pages.ts";
import type { PlaceKeeper } from "./place.ts";
import { Protection } from "./protection.ts";
import { Tools } from "./tools.ts";
import { TypingPlace } from "./typing-place.ts";
import type { ViewStateStore } from "./view-state.ts";

export interface EditSessionParts {
  open: OpenPdf;
  /** The file that the pages show. */
  bytes: Uint8Array;
  pages: Pages;
  comments: CommentManager;
  place: PlaceKeeper;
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
  #lastWork: Promise<unknown> = Promise.resolve();

  constructor(parts: EditSessionParts) {
    const { open, bytes, pages, state, emit } = parts;
    this.#parts = parts;
    this.#writer = new RevisionWriter(open, bytes);
    this.#watcher = new EditWatcher(pages, emit);
    this.protection = new Protection(pages, state, () =>
      this.#enqueue(() => this.#writer.tryWriting()),
    );
    const mayAnnotate = async () => (await this.protection.confirmedAccess()) === "all";
    this.tools = new Tools(pages, state, mayAnnotate);
  }

  /** All edits so far, but for what is being typed. */
  get current(): Snapshot {
    return this.#watcher.current;
  }

  /** The file with all edits so far. The caller must not change the bytes. */
  export(): Promise<Uint8Array> {
    return this.#afterPendingEdits(async () => this.#writer.export());
  }

  /** Emits the event for a change that no input event announces. */
  lookForEdits(): void {
    this.#watcher.checkSoon();
  }

  read: ScriptTarget["read"] = (work) => this.#afterPendingEdits(() => this.#writer.read(work));

  /** pdf.js has editors only on drawn pages, so the change goes into the file, which is reloaded. */
  change: ScriptTarget["change"] = async (event, plan) => {
    const { access, reason = "The viewer is read-only." } = this.protection;
    if (access === "none" || (access === "fields" && event !== "formFieldValues.update")) {
      throw new Error(`${reason} Nothing was changed.`);
    }
    return this.#enqueue(() =>
      withoutInput(this.#parts.pages, async () => {
        // The reload would take the annotation away from under the dialog.
        if (document.querySelector("dialog[open]")) {
          throw new Error("The person is writing a comment. Nothing was changed; try again later.");
        }
        await this.#writePendingEdits();
        const places = await this.#writer.apply(await this.#writer.read(plan));
        try {
          await this.#reload();
        } finally {
          this.#parts.emit(event);
        }
        return places;
      }),
    );
  };

  async #reload(): Promise<void> {
    const { open, pages, place } = this.#parts;
    const previous = pages.document;
    const next = await open(new Uint8Array(this.#writer.bytes));
    const here = place.current;
    coverUntilRedrawn(pages);
    const shown = pages.show(next);
    place.goTo(here);
    await shown;
    place.goTo(here);
    await previous.loadingTask.destroy();
  }

  #afterPendingEdits<T>(work: () => Promise<T>): Promise<T> {
    return this.#enqueue(async () => {
      await this.#writePendingEdits();
      return work();
    });
  }

  #writePendingEdits(): Promise<void> {
    const commitTyping = () => {
      this.tools.commitTyping();
      this.#parts.comments.commitTyping();
    };
    return this.#writer.write(this.#watcher.settle(commitTyping));
  }

  #enqueue<T>(work: () => Promise<T>): Promise<T> {
    const result = this.#lastWork.then(work);
    this.#lastWork = result.catch(() => {});
    return result;
  }
}

/**
 * Blocks input during the work, because an edit made between the last write and the reload would be
 * lost. What the person types into a form field meanwhile is entered afterwards.
 */
async function withoutInput<T>(pages: Pages, work: () => Promise<T>): Promise<T> {
  const done = new AbortController();
  const typingPlace = new TypingPlace(pages);
  const swallow = (event: Event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
    if (event instanceof KeyboardEvent) typingPlace.noteKey(event);
  };
  for (const type of ["keydown", "beforeinput", "pointerdown", "pointerup", "click", "paste"]) {
    addEventListener(type, swallow, { capture: true, signal: done.signal });
  }
  try {
    return await work();
  } finally {
    await typingPlace.restore();
    done.abort();
    typingPlace.typeMissedText();
  }
}
