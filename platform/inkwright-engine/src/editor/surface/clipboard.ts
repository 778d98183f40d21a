import { addSpan, type Emphasis, type Span } from "../../formats/outline.ts";
import { formattingOf } from "../../model/formatting.ts";
import { deletionOf, OBJECT_CHARACTER, piecesOf } from "../../model/pieces.ts";
import { mustLocate } from "../../model/stories.ts";
import { markupOf, withoutForbidden } from "../../xml/serialize.ts";
import { child, element, type XmlNode } from "../../xml/tree.ts";
import { type Snapshot, selectedStretches, selectedText } from "../commands/selection.ts";
import { pictureAddress } from "../projection/objects.ts";

const BLOCK_TAGS = /^(p|div|h\d|li|tr|pre|blockquote|section|article|dt|dd|ul|ol|table)$/;
/** The last is what Chromium adds where a selection reaches beyond the end of a paragraph. */
const UNREAD = "script, style, template, title, del, br.Apple-interchange-newline";
/** What Chromium and WebKit put in the place of a space at the edge of a selection. */
const EDGE_SPACE = "span:not([class], [style]), .Apple-converted-space";

/** The emphasis that travels through the clipboard, by its tag. */
const TAGS = { b: "bold", i: "italic", u: "underline" } as const;

/** Puts the selection on the clipboard, as text and as HTML, which also holds its pictures. */
export function writeSelection(snapshot: Snapshot, data: DataTransfer): void {
  const { state, selection } = snapshot;
  const { part } = mustLocate(state, selection.anchor.key);
  const paragraphs = selectedStretches(snapshot).map(({ paragraph, begin, end }) => {
    const pieces = piecesOf(paragraph).filter(
      (piece) =>
        piece.end > begin &&
        piece.begin < end &&
        (piece.text !== OBJECT_CHARACTER || piece.type === "image") &&
        !deletionOf(piece),
    );
    const content = pieces.map((piece) => {
      if (piece.type === "image")
        return element("img", { src: pictureAddress(piece.element, state, part.name) ?? "" });
      const formatting = formattingOf(child(piece.run, "w:rPr"));
      const text: XmlNode =
        piece.text === "\n"
          ? element("br")
          : piece.text.slice(Math.max(0, begin - piece.begin), end - piece.begin);
      return Object.entries(TAGS).reduce(
        (inner: XmlNode, [tag, key]) =>
          formatting[key] ? element(tag, undefined, [inner]) : inner,
        text,
      );
    });
    return markupOf(
      element(
        "p",
        { style: "white-space:pre-wrap" },
        content.length > 0 ? content : [element("br")],
      ),
    );
  });
  data.setData("text/plain", selectedText(snapshot));
  data.setData("text/html", paragraphs.join(""));
}

/** The lines of text on the clipboard, with bold, italic and underline unless `plain` is set. */
export function readLines(data: DataTransfer, plain: boolean): Span[][] {
  const html = plain ? "" : data.getData("text/html");
  // A parsed document runs no script and loads nothing.
  const lines = html ? linesOfHtml(new DOMParser().parseFromString(html, "text/html").body) : [];
  if (lines.length > 0) return lines;
  const text = withoutForbidden(data.getData("text/plain"));
  return text === "" ? [] : text.split(/\r\n?|\n/).map((line) => (line ? [{ text: line }] : []));
}

/** The picture on the clipboard, as a file or within HTML. */
export async function readPicture(data: DataTransfer): Promise<Uint8Array | undefined> {
  const file = [...data.files].find(({ type }) => type.startsWith("image/"));
  if (file) return file.bytes();
  const page = new DOMParser().parseFromString(data.getData("text/html"), "text/html");
  const address = page.querySelector("img")?.getAttribute("src") ?? "";
  const content = /^data:image\/[^,]*;base64,(.*)/s.exec(address)?.[1];
  return content ? Uint8Array.fromBase64(content) : undefined;
}

function linesOfHtml(root: HTMLElement, around: Emphasis = {}, inPreformatted = false): Span[][] {
  const lines: Span[][] = [];
  let spans: Span[] = [];

  function endLine(): void {
    const last = spans.at(-1);
    if (!last) return;
    last.text = last.text.replace(/\n$/, "");
    lines.push(spans.filter(({ text }) => text !== ""));
    spans = [];
  }

  function visit(node: Node, emphasis: Emphasis, keepsSpace: boolean): void {
    if (node instanceof Text) {
      const text = withoutForbidden(node.data);
      const atStart = spans.length === 0 || /\s$/.test(spans.at(-1)!.text);
      addSpan(
        spans,
        keepsSpace ? text : text.replace(/[ \t\r\n]+/g, " ").replace(atStart ? /^ / : /^$/, ""),
        emphasis,
      );
    }
    if (!(node instanceof HTMLElement) || node.matches(UNREAD)) return;
    const isBlock = BLOCK_TAGS.test(node.localName);
    if (isBlock) endLine();
    if (node.localName === "br") addSpan(spans, "\n", emphasis);
    const inner = { ...emphasis, ...emphasisOf(node) };
    const keepsInner =
      keepsSpace || node.localName === "pre" || node.style.whiteSpace.startsWith("pre");
    if (node.matches(EDGE_SPACE) && node.textContent === "\u00a0") addSpan(spans, " ", inner);
    else if (node instanceof HTMLTableRowElement)
      lines.push(...linesOfRow(node, inner, keepsInner));
    else for (const each of node.childNodes) visit(each, inner, keepsInner);
    if (isBlock) endLine();
  }

  visit(root, around, inPreformatted);
  endLine();
  return lines;
}

/** Each cell goes on, after a tab, in the line in which the one before it has ended. */
function linesOfRow(row: HTMLTableRowElement, emphasis: Emphasis, keepsSpace: boolean): Span[][] {
  const cells = [...row.cells].map((cell) => linesOfHtml(cell, emphasis, keepsSpace));
  const lines = cells.shift() ?? [];
  for (const [first = [], ...others] of cells) {
    const line = lines.pop() ?? [];
    addSpan(line, "\t", {});
    for (const { text, ...own } of first) addSpan(line, text, own);
    lines.push(line, ...others);
  }
  return lines;
}

function emphasisOf({ localName: tag, style }: HTMLElement): Emphasis {
  const emphasis: Emphasis = {};
  if (style.fontWeight || /^(b|strong|h\d|th)$/.test(tag))
    emphasis.bold = !/^(normal|lighter|[1-5]00)$/.test(style.fontWeight);
  if (style.fontStyle || /^(i|em)$/.test(tag)) emphasis.italic = style.fontStyle !== "normal";
  if (tag === "u" || style.textDecorationLine.includes("underline")) emphasis.underline = true;
  return emphasis;
}
