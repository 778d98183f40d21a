import type { InkwrightDocument } from "../document/document.ts";
import type { TextRange } from "../model/pieces.ts";
import type { ActionEntry } from "./actions/catalogue.ts";
import type { ToolbarConfig } from "./chrome/toolbar.ts";
import type { EditorMode } from "./commands/session.ts";
import type { HighlightStyle } from "./surface/highlights.ts";

/** A place in a document's body: a block's pointer, and optionally a range of that paragraph's text. */
export interface DocumentLocation {
  pointer: string;
  range?: TextRange;
}

/**
 * "content.change" fires once per change; "document.load" after `createEditor` resolves, and for each later
 * document; "mode.change" when the host or the person has chosen another mode.
 */
export type EditorEvent = "content.change" | "document.load" | "mode.change";

/** Why a location could not be shown: "location-not-found", "unsupported-location" or "destroyed". */
export interface Refusal {
  ok: false;
  reason: string;
}

/** An editor on a page. */
export interface InkwrightEditor {
  /** The document that is shown. Edits keep the object. */
  currentDocument(): InkwrightDocument;
  /**
   * Shows another document, with an empty history. `keepsPlace` says that it is a newer version of the
   * same one, in which the caret stays where it was. The person can undo what they did before, and not what others
   * have written. What the agent has written for them is a step, too: `agentSince` is when it began.
   */
  setCurrentDocument(
    document: InkwrightDocument,
    options?: { keepsPlace?: boolean; agentSince?: number | undefined },
  ): void;
  on(event: EditorEvent, handler: () => void): void;
  off(event: EditorEvent, handler: () => void): void;
  /** While the host has set "view", the person can't change the mode. */
  setEditorMode(mode: EditorMode): void;
  /** The mode now in force, which the person may have chosen. */
  getEditorMode(): EditorMode;
  getAuthor(): string;
  /** Sets who the person's tracked changes and comments are attributed to. */
  setAuthor(label: string): void;
  setToolbarConfig(config: ToolbarConfig): void;
  /** Replaces the list of actions, which the command palette and the key chords come from. */
  setActions(actions: readonly ActionEntry[]): void;
  /** Scrolls a location into view. */
  navigateTo(location: DocumentLocation): Promise<{ ok: true } | Refusal>;
  /** Highlights a location. The highlight follows its text through edits. */
  addVisualHighlight(
    location: DocumentLocation,
    style?: HighlightStyle,
  ): Promise<{ ok: true; highlight: { remove(): void } } | Refusal>;
  /** Focuses the text. */
  focus(): void;
  /**
   * Where the caret is in the body: how many characters and paragraph ends stand before it. Nothing when it is
   * elsewhere, such as in a note.
   */
  caretPlace(): number | undefined;
  /** Puts the caret at a place of an earlier editor of the same document, and shows it. */
  returnTo(place: number): void;
  /** Writes at the caret, or at the start or end of the text, as if the person typed it. */
  write(text: string, edge?: "start" | "end"): void;
  /** Opens the search of the text. */
  find(): void;
  /** The selected text without what is marked as deleted, or `null`. */
  getSelectionContent(options: { format: "text" }): string | null;
  /** Takes the comments that the person is still writing into the document. */
  finishComments(): Promise<void>;
  /** The comments that the person is still writing. */
  unsentComments(): string[];
  /** The document as a DOCX file, with those comments in it. It stays as it is itself. */
  exportWithComments(): Promise<Uint8Array>;
  destroy(): void;
}
