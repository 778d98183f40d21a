/** The application menu, from left to right. */
export type MenuTemplate = MenuEntry[];

export type MenuEntry =
  | { label: string; items: MenuItem[] }
  /** The menu that macOS names after the app. */
  | { role: "application"; items: MenuItem[] }
  | { role: StandardMenu };

/**
 * A whole menu with the shell's own items. "edit": undo, redo, cut, copy, paste, select all; "view":
 * reload, zoom, full screen; "window": minimise, zoom, close.
 */
export type StandardMenu = "edit" | "view" | "window";

export type MenuItem = LabelledItem | { role: StandardItem } | { type: "separator" };

export interface LabelledItem {
  label: string;
  /**
   * Keys that choose the item from anywhere in the window, such as "CmdOrCtrl+S": Command on macOS,
   * Control elsewhere.
   */
  accelerator?: string;
  action: () => void;
}

/** An item with the shell's own label, keys and action. */
export type StandardItem =
  "about" | "services" | "hide" | "hide-others" | "show-all" | "quit" | "close-window";
