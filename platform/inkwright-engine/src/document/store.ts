import type { ExportFormat, Imported } from "../formats/formats.ts";
import type { FontFinder } from "../formats/pdf-fonts.ts";
import type { PackageState } from "../package/package.ts";

/** Who is editing. Members beside `author` are kept as they are given. */
export interface Participant {
  author: string;
  /** When an agent that edits for the person began its work, in milliseconds since 1970. */
  agentSince?: number | undefined;
  [member: string]: unknown;
}

/** The author of changes and comments until another is set. */
export const DEFAULT_AUTHOR = "Anonymous";

/** The changing state behind a document, which its transactions and its editors share. */
export class DocumentStore implements Imported {
  readonly lossyFormat: ExportFormat | null;
  /** The name of the file that the document was imported from. */
  readonly fileName: string | undefined;
  readonly findFont: FontFinder;
  participant: Participant = { author: DEFAULT_AUTHOR };
  /** The last state whose fields read what they say. */
  renewed: PackageState;
  /** How many transactions are running. */
  transactions = 0;
  #state: PackageState;
  readonly #listeners = new Set<(previous: PackageState) => void>();

  constructor({ state, lossyFormat }: Imported, findFont: FontFinder, fileName?: string) {
    this.findFont = findFont;
    this.fileName = fileName;
    this.#state = state;
    this.renewed = state;
    this.lossyFormat = lossyFormat;
  }

  get state(): PackageState {
    return this.#state;
  }

  /** Whether an editor shows the document. */
  get isShown(): boolean {
    return this.#listeners.size > 0;
  }

  /** Moves to another state, and calls the listeners. */
  commit(state: PackageState): void {
    const previous = this.#state;
    if (state === previous) return;
    this.#state = state;
    if (this.isShown) this.renewed = state;
    for (const listener of [...this.#listeners]) listener(previous);
  }

  /** Calls the listener after each change. Returns the function that ends that. */
  subscribe(listener: (previous: PackageState) => void): () => void {
    this.renewed = this.#state;
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }
}
