import type { DeskListing } from "@kyr/desktop-protocol/results.ts";
import type { KeyboardEvent, MouseEvent } from "react";

/** How far, in pixels, a pressed pointer must move before it draws a marquee. */
export const DRAG_THRESHOLD = 5;

/** How many working files the collapsed row shows. */
export const DESK_WORKING_ROW_LIMIT = 5;

/** Modifier keys. People hold them while clicking, so they don't count as keyboard use. */
export const MODIFIER_KEYS: ReadonlySet<string> = new Set([
  "Shift",
  "Control",
  "Alt",
  "Meta",
  "CapsLock",
  "Fn",
]);

/** The totals of the folder on screen, whatever the filter. */
export type DeskSummary = DeskListing["summary"];

/** Returns the image URL of a document's first page, or rejects when none can be drawn. */
export type ThumbnailSource = (absolutePath: string) => Promise<string>;

/** The place of the desk within its folder, and the ways to change it. */
export interface DeskNavigation {
  /** The absolute folder. */
  root: string;
  /** The first crumb's text, in place of the folder's name. */
  rootLabel?: string;
  /** The subfolder on screen, relative to the root; empty for the root. */
  directory: string;
  filter: string;
  /**
   * How often a folder was opened from outside the desk, such as by a citation, since the latest
   * answer. Each time shows the files again that a finished answer has folded away.
   */
  reveals?: number;
  disabled?: boolean;
  /** Absent while the folder is being listed. */
  summary?: DeskSummary;
  onDirectoryChange: (directory: string) => void;
  onFilterChange: (filter: string) => void;
  /** Offers "Clear the desk". */
  onClear?: () => void;
}

/** What the conversation says about one file. */
export interface DeskFileState {
  reading?: boolean;
  /** The number of citations. */
  cited?: number;
  /** The file has appeared since the folder was first listed. */
  isNew?: boolean;
}

/** One selectable card on screen. */
export interface DeskItem {
  key: string;
  selected: boolean;
  toggle: () => void;
}

/** A plain click, a click with Shift, or a double click, which undoes its first click. */
export type DeskGesture = "click" | "range" | "undo";

/** What a selectable card does with its input. */
export interface CardInput {
  /** Applies a gesture, and returns whether the desk accepted it. */
  onSelect: (gesture: DeskGesture) => boolean;
  onOpen?: () => void;
  onContextMenu: (event: MouseEvent) => void;
}

/** The handlers of a selectable card's button: a click or Space selects, a double click or Enter opens. */
export function selectingControl({ onSelect, onOpen, onContextMenu }: CardInput) {
  return {
    onClick(event: MouseEvent) {
      if (event.detail < 2) onSelect(event.shiftKey ? "range" : "click");
    },
    onDoubleClick() {
      if (onOpen && onSelect("undo")) onOpen();
    },
    onKeyDown(event: KeyboardEvent) {
      if (event.key !== "Enter" || !onOpen) return;
      event.preventDefault();
      onOpen();
    },
    onContextMenu,
  };
}

/** A rectangle by its four edges. */
export type Edges = Pick<DOMRect, "left" | "top" | "right" | "bottom">;

/** Whether two rectangles share an area; edges that only touch don't count. */
export function overlaps(a: Edges, b: Edges): boolean {
  return a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom;
}

/** The label of a file's type, such as "PDF"; empty for "README" and ".env". */
export function extensionOf(name: string): string {
  const dot = name.lastIndexOf(".");
  return dot > 0 ? name.slice(dot + 1).toUpperCase() : "";
}
