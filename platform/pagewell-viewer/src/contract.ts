/**
 * The interface between the loader, which runs in the embedding page, and the view in its frame.
 */
import type { PageRect } from "./edits/page-geometry.ts";
import type { ScriptOperations } from "./edits/script-operations.ts";

export type SidebarMode = "THUMBNAILS" | "DOCUMENT_OUTLINE";

/** The tool in use: the highlighter, free text or the pen. */
export type InteractionMode = "TEXT_HIGHLIGHTER" | "TEXT" | "INK";

export interface ViewStateValues {
  /** Counted from 0. */
  currentPageIndex: number;
  readOnly: boolean;
  /** Null while the sidebar is closed. */
  sidebarMode: SidebarMode | null;
  /** Null while no tool is in use. */
  interactionMode: InteractionMode | null;
}

/** An immutable record: `set` returns a changed copy. */
export interface ViewState extends Readonly<ViewStateValues> {
  set<Name extends keyof ViewStateValues>(name: Name, value: ViewStateValues[Name]): ViewState;
}

/** An element to keep at a position on a page. It is scaled so that its pixels are points. */
export interface OverlayItem {
  id: string;
  node: Node;
  pageIndex: number;
  position: { x: number; y: number };
}

export interface TextSelection {
  startPageIndex: number;
  endPageIndex: number;
  getText(): Promise<string>;
}

export interface SelectedAnnotation {
  kind: "Highlight" | "Ink" | "Text" | "Stamp";
  pageIndex: number;
  /** What a free text says, else the comment. */
  text: string;
}

export interface ViewOptions {
  /** The view keeps the buffer. */
  document: ArrayBuffer;
  /** Receives every event of the viewer. */
  emit: (name: string, ...values: unknown[]) => void;
}

/**
 * A displayed document. Its values belong to the frame, so the loader copies those that it passes
 * on.
 */
export interface View {
  readonly pageCount: number;
  readonly state: ViewState;
  setState(state: ViewState): void;
  jumpToRect(pageIndex: number, rect: PageRect): void;
  setOverlay(item: OverlayItem): void;
  removeOverlay(id: string): void;
  textSelection(): TextSelection | null;
  selectedAnnotation(): SelectedAnnotation | null;
  finishInput(): Promise<void>;
  /** The view keeps the buffer. */
  takeIn(document: ArrayBuffer): Promise<boolean>;
  export(): Promise<Uint8Array>;
  /** Loads the script operations, which most viewers never need. */
  scriptOperations(): Promise<ScriptOperations>;
}

/** The frame's window, once its module has run. */
export interface ViewWindow {
  /** Resolves when pdf.js's worker, which the frame's first script starts, is ready for messages. */
  pdfWorker?: Promise<Worker>;
  openView?: (options: ViewOptions) => Promise<View>;
}
