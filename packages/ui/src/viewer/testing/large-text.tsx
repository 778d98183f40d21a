/*
 * Builds one long Markdown text in the browser and mounts it according to the query string, either
 * in the document viewer or in a plain CodeMirror editor, so that the two can be compared on equal
 * content.
 */
import "../../../../../src/renderer/styles.css";
import { markdown } from "@codemirror/lang-markdown";
import { defaultHighlightStyle, syntaxHighlighting } from "@codemirror/language";
import { EditorView } from "@codemirror/view";
import { createRoot } from "react-dom/client";
import { DocumentViewer } from "../document-viewer.tsx";
import { defaultViewerHost } from "../viewer-host.ts";

/** A page with a text of 5 MB: `?file=a.md` in the app's viewer, with `&bare` in the library alone. */

const PARAGRAPH =
  "## Notice\n\nThe tenant shall pay the *rent* on the first day of each month.\n\n";

/**
 * `repeat` drops the fraction: 5,000,000 / 76 gives 65,789 whole paragraphs, or 4,999,964
 * characters, and as many bytes in UTF-8.
 */
const text = PARAGRAPH.repeat(5_000_000 / PARAGRAPH.length);
const query = new URLSearchParams(location.search);
const docPath = query.get("file")!;
const root = document.getElementById("root")!;

if (query.has("bare")) {
  const syntax = [markdown(), syntaxHighlighting(defaultHighlightStyle)];
  const extensions = [
    EditorView.theme({ "&": { height: "100%" } }),
    docPath.endsWith(".md") ? syntax : [],
  ];
  new EditorView({ parent: root, doc: text, extensions });
} else {
  const loadBytes = async () => ({ bytes: new TextEncoder().encode(text) });
  createRoot(root).render(
    <DocumentViewer {...{ docPath, loadBytes }} kind="inkwright" host={defaultViewerHost} />,
  );
}
