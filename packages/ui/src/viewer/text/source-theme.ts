import { HighlightStyle } from "@codemirror/language";
import { EditorView } from "@codemirror/view";
import { tags } from "@lezer/highlight";

const FOREGROUND = "hsl(var(--foreground))";
const MUTED = "hsl(var(--muted-foreground))";
const BRAND = "hsl(var(--brand))";
const BORDER = "hsl(var(--border))";

/** The class of a line that a citation points at. */
export const CITED_LINE_CLASS = "cm-citedLine";

/** Markdown syntax in the app's palette. */
export const markdownHighlightStyle = HighlightStyle.define([
  { tag: [tags.heading, tags.strong], fontWeight: "bold", color: FOREGROUND },
  { tag: [tags.emphasis, tags.quote, tags.comment], fontStyle: "italic", color: MUTED },
  { tag: tags.strikethrough, textDecoration: "line-through", color: MUTED },
  { tag: tags.link, textDecoration: "underline", color: BRAND },
  { tag: tags.monospace, color: BRAND },
  { tag: [tags.processingInstruction, tags.url, tags.labelName, tags.string], color: MUTED },
  { tag: tags.contentSeparator, color: BORDER },
]);

/** The editor in the app's palette, light or dark. */
export const editorTheme = EditorView.theme({
  "&": { height: "100%", fontSize: "12px", backgroundColor: "transparent", color: FOREGROUND },
  "&.cm-focused": { outline: "none" },
  ".cm-scroller": {
    fontFamily: "ui-monospace, SFMono-Regular, Menlo, Consolas, monospace",
    lineHeight: "1.5",
  },
  ".cm-content": { padding: "8px 0" },
  ".cm-line": { padding: "0 12px" },
  // The browser draws the caret. The library's own one restarts its animation with each keystroke, which
  // slows typing down by a third.
  ".cm-cursorLayer": { display: "none" },
  ".cm-scroller .cm-content, .cm-scroller .cm-line": { caretColor: `${FOREGROUND} !important` },
  // The second selector is as specific as the library's own rule for a focused editor.
  ".cm-selectionBackground, &.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground":
    { backgroundColor: "hsl(var(--brand) / 0.35)" },
  ".cm-gutters": {
    backgroundColor: "transparent",
    borderRight: `1px solid ${BORDER}`,
    color: "hsl(var(--foreground) / 0.6)",
  },
  ".cm-lineNumbers .cm-gutterElement": { minWidth: "40px", padding: "0 8px" },
  ".cm-activeLine": { backgroundColor: "hsl(var(--brand) / 0.05)" },
  ".cm-activeLineGutter": { backgroundColor: "transparent", color: BRAND },
  // The dark theme's light text needs a fainter amber to stay readable.
  [`.cm-line.${CITED_LINE_CLASS}`]: {
    backgroundColor: "light-dark(rgb(253 230 138 / 0.5), rgb(253 230 138 / 0.18))",
  },
});
