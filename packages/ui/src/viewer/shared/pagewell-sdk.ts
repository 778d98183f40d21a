/** What the pages rely on in the PDF viewer SDK, which a classic script installs as a global. */

/** In points, from the top left corner of the page as it is shown. */
export interface PageRect {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** An immutable record: `set` returns a changed copy. */
export interface PagewellViewState {
  readonly currentPageIndex: number;
  readonly interactionMode: string | null;
  readonly sidebarMode: string | null;
  set(name: "currentPageIndex", value: number): PagewellViewState;
  set(name: "readOnly", value: boolean): PagewellViewState;
}

/** An element that the viewer keeps at a position on a page. */
export interface PagewellOverlayItem {
  id: string;
  node: Node;
  pageIndex: number;
  position: { x: number; y: number };
}

/** The text that the person has selected. */
export interface PagewellTextSelection {
  readonly startPageIndex: number;
  readonly endPageIndex: number;
  getText(): Promise<string>;
}

/** A loaded viewer. */
export interface PagewellInstance {
  readonly totalPageCount: number;
  readonly viewState: PagewellViewState;
  readonly contentDocument: Document;
  setViewState(update: (state: PagewellViewState) => PagewellViewState): void;
  /** Resolves when every edit that the person has asked for is made and reported. */
  finishInput(): Promise<void>;
  /**
   * Shows a newer version of the file, to which others have only appended, in the next pause of the person's work.
   * Resolves to false, and changes nothing, if they have done more, or the person has unsaved edits. Rejects when no
   * pause comes.
   */
  takeIn(document: Uint8Array): Promise<boolean>;
  /** The whole file, with the changes appended as an incremental update. */
  exportPDF(options: { incremental: true }): Promise<ArrayBuffer>;
  addEventListener(name: string, listener: (...values: never[]) => void): void;
  removeEventListener(name: string, listener: (...values: never[]) => void): void;
  jumpToRect(pageIndex: number, rect: PageRect): void;
  /** The occurrences of a text on a page, each with a rectangle for every line that it touches. */
  findText(text: string, pageIndex: number): Promise<{ rects: PageRect[] }[]>;
  setCustomOverlayItem(item: PagewellOverlayItem): Promise<void>;
  removeCustomOverlayItem(id: string): Promise<void>;
  getTextSelection(): PagewellTextSelection | null;
  /** Null, or a collection with `toArray()`. */
  getSelectedAnnotations(): unknown;
  /** Resolves when nobody is at work in the document. Rejects when that takes too long. */
  untilPause(longestWaitMs: number): Promise<void>;
}

/** What `load` takes. */
export interface PagewellLoadConfig {
  container: HTMLElement;
  theme: "AUTO";
  /** Addresses of style sheets for the viewer's own document. */
  styleSheets: string[];
  /** The SDK may keep or detach the buffer. */
  document: ArrayBuffer;
  /** Makes the load a hosted session, opened at `hostedBaseUrl`. */
  session?: string;
  hostedBaseUrl?: string;
}

/** The global `VeltraneViewer`. */
export interface PagewellSdk {
  /** A refused session handshake rejects with an error that has a numeric `status`. */
  load(config: PagewellLoadConfig): Promise<PagewellInstance>;
  /** Frees any viewer in the element. */
  unload(container: HTMLElement): unknown;
  Geometry: {
    Rect: new (rect: PageRect) => PageRect;
    Point: new (point: { x: number; y: number }) => { x: number; y: number };
  };
  CustomOverlayItem: new (item: PagewellOverlayItem) => PagewellOverlayItem;
}
