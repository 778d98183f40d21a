/** What the pages rely on in the Word engine, a module that is imported at run time. */
import type { Draft, TextRange } from "@kyr/docx-model/draft.ts";

/** "review" tracks every change; "view" allows none. */
export type EditorMode = "edit" | "review" | "view";

/** "document.load" fires after `createEditor` has resolved, and again for each later document. */
type EditorEvent = "content.change" | "document.load" | "mode.change";

/** A block's pointer, and optionally a range of that paragraph's plain text. */
export interface DocumentPlace {
  pointer: string;
  range?: TextRange;
}

/** A snapshot of a document, which only the engine reads. */
export type SavedDocument = object;

/** A place in a saved document, which only the engine reads. */
export type DocumentLocation = object;

/** Why the editor could not show a location. "unsupported-location" may clear on a later try. */
interface Refusal {
  ok: false;
  reason: string;
}

/** A mark over a passage. */
export interface VisualHighlight {
  remove(): void;
}

/** What an action touches. */
export type ActionCapability =
  | "document.change"
  | "document.read"
  | "editor.view.change"
  | "editor.mode.change"
  | "comments.change"
  | "revisions.change"
  | "objects.change"
  | "history.change"
  | "clipboard.write"
  | "external.open";

/** An entry of the editor's action list: one of the engine's own, or the app's with a handler. */
export interface EditorAction {
  /** Dotted; the first part names the group. */
  id: string;
  /** Shown in menus and the command palette. */
  label: string;
  capabilities?: readonly ActionCapability[];
  description?: string;
  /** Key chords such as "Mod+Shift+L". */
  shortcuts?: readonly string[];
  handler?(): void;
}

/** A control of the engine, a separator, or a button for an entry of the action list. */
export type ToolbarItem = { id: string; visible?(context: { mobile: boolean }): boolean } & (
  | { type: "built-in"; builtInType: string }
  | { type: "separator" }
  | { type: "action"; actionId: string }
);

/** What a toolbar shows, in order. */
export interface ToolbarConfig {
  items: readonly ToolbarItem[];
}

/** An open document. */
export interface InkwrightDocument {
  /** Returns the callback's result. Without `commit`, its changes to the draft are discarded. */
  transaction<Result>(
    callback: (context: { draft: Draft }) => { commit: boolean; result: Result },
  ): Promise<Result>;
  /** Whether the file asks programs to track what is changed in it. */
  asksForTracking(): boolean;
  export(options: { format: "docx" }): Promise<ArrayBuffer | Uint8Array>;
  saveDocument(options?: { withoutPictures?: boolean }): Promise<SavedDocument>;
}

/** An editor on the page. */
export interface InkwrightEditor {
  /** Edits keep the object; a different one means that another document was loaded. */
  currentDocument(): InkwrightDocument;
  /**
   * Shows another document. With `keepsPlace`, it is a newer version of the same one: the caret stays where
   * it was. The difference can be undone only if the agent has made it, which began at `agentSince`.
   */
  setCurrentDocument(
    document: InkwrightDocument,
    options?: { keepsPlace?: boolean; agentSince?: number | undefined },
  ): void;
  on(event: EditorEvent, handler: () => void): void;
  off(event: EditorEvent, handler: () => void): void;
  /** While the mode set here is "view", the person can't change it. */
  setEditorMode(mode: EditorMode): void;
  /** The mode now in force, which the person may have chosen. */
  getEditorMode(): EditorMode;
  /** Sets who the person's later changes and comments are attributed to. */
  setAuthor(label: string): void;
  setToolbarConfig(config: ToolbarConfig): void;
  setActions(actions: readonly EditorAction[]): void;
  /** Writes at the caret, or at the start or end of the text, as if the person typed it. */
  write(text: string, edge?: "start" | "end"): void;
  /** Opens the search of the text. */
  find(): void;
  /** Brings the location into view. */
  navigateTo(location: DocumentLocation): Promise<{ ok: true } | Refusal>;
  /** Without a style, the engine draws its own highlight. */
  addVisualHighlight(
    location: DocumentLocation,
    style?: { color: string; opacity: number },
  ): Promise<{ ok: true; highlight: VisualHighlight } | Refusal>;
  /** Focuses the text. */
  focus(): void;
  /**
   * Where the caret is in the body: how many characters and paragraph ends stand before it. Nothing when it is
   * elsewhere, such as in a note.
   */
  caretPlace(): number | undefined;
  /** Puts the caret at a place of an earlier editor of the same document, and shows it. */
  returnTo(place: number): void;
  getSelectionContent(options: { format: "text" }): string | null;
  /** Takes the comments that the person is still writing into the document. */
  finishComments(): Promise<void>;
  /** The comments that the person is still writing. */
  unsentComments(): string[];
  /** The document as a DOCX file, with those comments in it. It stays as it is itself. */
  exportWithComments(): Promise<Uint8Array>;
  destroy(): void;
}

/** Opens documents and creates editors. */
export interface InkwrightSystem {
  /** The file name's extension chooses the format. */
  import(bytes: Uint8Array, options: { fileName: string }): Promise<InkwrightDocument>;
  createEditor(
    element: HTMLElement,
    options: { document: InkwrightDocument },
  ): Promise<InkwrightEditor>;
}

/** What a system is created with. */
export interface SystemOptions {
  /** `base` is the folder that holds the engine's module and its files. */
  assets?: { base: string };
}

/** The exports of the engine's module. */
export interface InkwrightEngine {
  createInkwrightSystem(options?: SystemOptions): Promise<InkwrightSystem>;
  createDocumentLocation(saved: SavedDocument, place: DocumentPlace): Promise<DocumentLocation>;
}
