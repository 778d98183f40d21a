import { fixedStyle } from "../styles/style-toolkit.ts";

/** Parts of the dialog that leave room for a line of text and a control beside it. */
export const rowClass = fixedStyle("base", { own: { minHeight: 48, boxSizing: "border-box" } });

/** An equal share of the row, however long the label. */
export const actionClass = fixedStyle("top", {
  own: { flex: "1 1 0", justifyContent: "center", minWidth: "min-content" },
});
