import type { ShellImage } from "./image.ts";
import type { ShellPage } from "./page.ts";

/** What the system shows of a window before its page is there. */
export interface WindowFrame {
  /** Outer size in pixels. */
  width: number;
  height: number;
  /** The title until the page sets its own. */
  title: string;
  /** A PNG file. */
  iconPath?: string;
  /** Opens the window without taking the focus. */
  inactive?: boolean;
}

export interface WindowOptions extends WindowFrame {
  page: PageSettings;
}

export interface PageSettings {
  /** What screen readers call the page among the others of its window, whose title it has by default. */
  name?: string;
  /** The file that runs in the page's bridge context before the page's own scripts. */
  bridgeScript?: string;
  /** Whether the person may open the browser's developer tools. */
  devTools: boolean;
  /**
   * Whether the page may download: a click on a link with a `download` attribute, by the person or by
   * a script, then opens a save dialog and writes the file. Frames that the page embeds never may.
   */
  savesDownloads?: boolean;
  /**
   * Whether scripts may run in the page that the app did not write. The page then gets the keyboard
   * only from the person's click or Tab or from the app, downloads once for each click, and what it
   * stores is cleared after it.
   */
  runsForeignScripts?: boolean;
}

/** The bounds of a view, in window pixels from the top left corner of the window's content. */
export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Whether the window's pages may go after the work that had to be done first. */
export type LastWorkDecision = "leave" | "stay";

export interface ShellWindow {
  /** The page that fills the window. It shows nothing until it is given an address. */
  readonly page: ShellPage;
  /**
   * How much larger than its CSS pixels everything in the window is drawn: its page, the views, the menu and the
   * dialogs. The View menu changes it too.
   */
  zoomFactor: number;

  isDestroyed(): boolean;
  isMinimized(): boolean;
  /** Shows a hidden window. */
  show(): void;
  /** Restores a minimised window. */
  restore(): void;
  focus(): void;
  close(): void;
  /**
   * Does the work while the pages still live: before the window closes in any orderly way, before
   * "before-quit", and before each reload from the menu. "stay" calls all of these off, and nothing
   * limits how long the work may ask the person. When it can't ask, because the system is ending the
   * app, its decision is ignored and it has half a minute.
   */
  beforeClose(work: (canAsk: boolean) => Promise<LastWorkDecision>): void;
  /** A picture of the window's content as the person sees it, views included. */
  capture(): Promise<ShellImage>;

  /**
   * Lays a view over the window's page: above all views that are there, or below them. Every view
   * lies over the window's own page. It starts visible, without a size, on a white background, and
   * appears once its page has loaded. The page has a process and stored data of its own, so a script
   * that hangs in it holds up no other.
   */
  addView(settings: PageSettings, placement: "on-top" | "underneath"): EmbeddedView;

  on<Event extends keyof WindowEvents>(
    event: Event,
    listener: (detail: WindowEvents[Event]) => void,
  ): () => void;
}

/** The events of a window, and their details. */
export interface WindowEvents {
  /** The window has closed, and all its pages are gone. Emitted once. */
  closed: undefined;
  /**
   * The window is lost, because the browser has failed. "closed" comes first, and no "window-all-closed"
   * follows. Each page reports its own crash. When the process that holds the pages together dies, all of
   * them report one, the window's own page first, and can be loaded again in the same window.
   */
  crashed: { readonly reason: string };
}

export interface EmbeddedView {
  /** Closing this page removes the view from the window. */
  readonly page: ShellPage;
  setBounds(bounds: Rectangle): void;
  /** Lets the window's page show through a part of the view, and take the clicks there. Null closes it. */
  setOpening(opening: Rectangle | null): void;
  /**
   * The page of a hidden view keeps running, but gets no animation frames, and no new size until it
   * is shown again.
   */
  setVisible(visible: boolean): void;
  /** A CSS colour; "#00000000" lets what lies below show through. */
  setBackgroundColor(color: string): void;
  /** Puts the view above all others. */
  moveToTop(): void;
}
