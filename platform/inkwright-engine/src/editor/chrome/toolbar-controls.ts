import type { IconName } from "./icons.ts";

/**
 * A control of the toolbar: a button for an action, which opens the action's choices if it has any,
 * or a menu of groups of actions. Without an icon it shows what is chosen, `width` ems wide.
 */
export type Control =
  | { action: string; icon?: IconName; width?: number }
  | { label: string; icon: IconName; groups: string[][]; showsMode?: true };

/** The actions on the rows and columns of a table. */
export const TABLE_GROUPS = [
  [
    "table.insert-row-above",
    "table.insert-row-below",
    "table.insert-column-left",
    "table.insert-column-right",
  ],
  ["table.delete-row", "table.delete-column", "table.delete"],
];

/** The built-in controls that are drawn, by type. Other types that a host names are ignored. */
export const CONTROLS: Record<string, Control> = {
  "command-palette": { action: "view.open-command-palette", icon: "palette" },
  find: { action: "view.find", icon: "find" },
  zoom: { action: "view.zoom", width: 3 },
  undo: { action: "document.undo", icon: "undo" },
  redo: { action: "document.redo", icon: "redo" },
  "style-menu": { action: "style.apply", width: 6 },
  "font-family": { action: "formatting.font-family", width: 6.5 },
  "font-size": { action: "formatting.font-size", width: 2 },
  bold: { action: "formatting.bold", icon: "bold" },
  italic: { action: "formatting.italic", icon: "italic" },
  underline: { action: "formatting.underline", icon: "underline" },
  strikethrough: { action: "formatting.strikethrough", icon: "strike" },
  subscript: { action: "formatting.subscript", icon: "subscript" },
  superscript: { action: "formatting.superscript", icon: "superscript" },
  "text-color": { action: "formatting.text-color", icon: "textColor" },
  "highlight-color": { action: "formatting.highlight-color", icon: "highlight" },
  "align-left": { action: "layout.align-left", icon: "alignLeft" },
  "align-center": { action: "layout.align-center", icon: "alignCenter" },
  "align-right": { action: "layout.align-right", icon: "alignRight" },
  "align-justify": { action: "layout.align-justify", icon: "alignJustify" },
  "line-spacing-menu": {
    label: "Spacing",
    icon: "spacing",
    groups: [
      ["layout.line-spacing-single", "layout.line-spacing-1-5", "layout.line-spacing-double"],
      ["layout.space-before", "layout.space-after"],
    ],
  },
  "bulleted-list": { action: "layout.bulleted-list", icon: "bullets" },
  "numbered-list": { action: "layout.numbered-list", icon: "numbers" },
  "decrease-indent": { action: "layout.decrease-indent", icon: "outdent" },
  "increase-indent": { action: "layout.increase-indent", icon: "indent" },
  "clear-formatting": { action: "formatting.clear", icon: "clear" },
  "formatting-marks": { action: "view.toggle-formatting-marks", icon: "marks" },
  "page-setup-menu": {
    label: "Page Setup",
    icon: "page",
    groups: [["layout.page-size", "layout.page-orientation", "layout.page-margin"]],
  },
  "insert-menu": {
    label: "Insert",
    icon: "insert",
    groups: [
      ["insert.comment", "insert.link", "insert.image", "table.insert"],
      ["insert.line-break", "insert.page-break", "insert.section-break-next-page"],
    ],
  },
  "table-menu": { label: "Table", icon: "table", groups: [["table.insert"], ...TABLE_GROUPS] },
  "editor-mode": {
    label: "Mode",
    icon: "edit",
    showsMode: true,
    groups: [["view.mode.edit", "view.mode.review", "view.mode.view"]],
  },
  "download-menu": {
    label: "Download",
    icon: "download",
    groups: [
      ["docx", "pdf", "markdown", "rtf", "odt"].map((format) => `document.export-${format}`),
    ],
  },
};

/**
 * The default toolbar, in groups. It leaves out downloads, because some pages may not save them.
 */
export const DEFAULT_GROUPS = [
  ["command-palette", "find", "zoom"],
  ["undo", "redo"],
  ["style-menu", "font-family", "font-size"],
  [
    "bold",
    "italic",
    "underline",
    "strikethrough",
    "text-color",
    "highlight-color",
    "clear-formatting",
  ],
  ["align-left", "align-center", "align-right", "align-justify", "line-spacing-menu"],
  ["bulleted-list", "numbered-list", "decrease-indent", "increase-indent"],
  ["insert-menu", "table-menu", "page-setup-menu"],
  ["editor-mode"],
];
