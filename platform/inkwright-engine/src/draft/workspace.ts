import type { Editing } from "../edits/editing.ts";
import type { Look } from "../edits/look.ts";
import { withoutOrphanedNotes } from "../edits/notes.ts";
import { withKeptRevisionIds } from "../edits/revision-ids.ts";
import { replaceElements } from "../edits/rewrite.ts";
import { storyPartsOf } from "../model/parts.ts";
import { OBJECT_CHARACTER, plainTextOf } from "../model/pieces.ts";
import { locate } from "../model/stories.ts";
import type { PackageState } from "../package/package.ts";
import type { XmlElement } from "../xml/tree.ts";

/** After this many searches in one state, an index of all its blocks is cheaper. */
const SEARCHES_BEFORE_INDEX = 16;

/** A handle's cached element, current as of `state`; without `state` its age is unknown. */
export interface Reference {
  element: XmlElement;
  state?: PackageState;
}

/**
 * The changing document behind a draft. Changed paragraphs wait in a map until the structure is read
 * or changed: copying the path to the root for each would make editing them all quadratic.
 */
export class Workspace {
  readonly editing: Editing;
  /** The author of replies. */
  readonly participant: string;
  /** The look that each paragraph added in this draft has borrowed, by key. */
  readonly borrowedLooks = new Map<number, Look>();
  #state: PackageState;
  readonly #changed = new Map<number, XmlElement>();
  #mayOrphanNotes = false;
  #index: Map<number, XmlElement> | undefined;
  #searches = 0;
  #isOpen = true;

  constructor(state: PackageState, editing: Editing, participant: string) {
    this.#state = state;
    this.editing = editing;
    this.participant = participant;
  }

  /** The state without the waiting paragraphs: right for styles, lists and the order of blocks. */
  get structure(): PackageState {
    return this.#state;
  }

  /** The state with all changes so far. */
  settled(): PackageState {
    if (this.#changed.size === 0) return this.#state;
    const folded = replaceElements(this.#state, this.#changed);
    this.#changed.clear();
    this.#moveTo(this.#mayOrphanNotes ? withoutOrphanedNotes(this.#state, folded) : folded);
    this.#mayOrphanNotes = false;
    return this.#state;
  }

  /** Makes a reference to an element of the current structure. */
  refer(element: XmlElement): Reference {
    return { element, state: this.#state };
  }

  /** The element as it is now; as it was last seen, if it has left the document. */
  read(reference: Reference): XmlElement {
    return this.#find(reference) ?? reference.element;
  }

  /** Changes a paragraph. */
  updateParagraph(reference: Reference, change: (paragraph: XmlElement) => XmlElement): void {
    this.#assertOpen();
    const old = this.#find(reference);
    if (!old) throw new Error("That paragraph is no longer in the document.");
    const paragraph = change(old);
    if (paragraph === old) return;
    this.#mayOrphanNotes ||= plainTextOf(old).includes(OBJECT_CHARACTER);
    this.#changed.set(old.key, paragraph);
  }

  /** Changes anything else. */
  update(change: (state: PackageState) => PackageState): void {
    this.#assertOpen();
    this.#moveTo(change(this.settled()));
  }

  /** Refuses changes from now on. */
  close(): void {
    this.#isOpen = false;
  }

  #assertOpen(): void {
    if (!this.#isOpen) throw new Error("The transaction has ended, so its draft can't be changed.");
  }

  #moveTo(state: PackageState): void {
    if (state === this.#state) return;
    this.#state = withKeptRevisionIds(this.#state, state);
    this.#index = undefined;
    this.#searches = 0;
  }

  #find(reference: Reference): XmlElement | undefined {
    const { key } = reference.element;
    const waiting = this.#changed.get(key);
    if (waiting || reference.state === this.#state) return waiting ?? reference.element;
    if (++this.#searches > SEARCHES_BEFORE_INDEX) this.#index ??= indexOf(this.#state);
    const found = this.#index?.get(key) ?? locate(this.#state, key)?.element;
    if (found) Object.assign(reference, { element: found, state: this.#state });
    return found;
  }
}

/** Indexes all elements down to paragraphs. Content of text boxes is not indexed, but searched. */
function indexOf(state: PackageState): Map<number, XmlElement> {
  const index = new Map<number, XmlElement>();
  const visit = (current: XmlElement) => {
    index.set(current.key, current);
    if (current.name === "w:p") return;
    for (const node of current.children) if (typeof node !== "string") visit(node);
  };
  for (const { root } of storyPartsOf(state)) visit(root);
  return index;
}
