import type { DocumentStore } from "../../document/store.ts";
import { addSpan, type Emphasis, type Span } from "../../formats/outline.ts";
import { extentOf } from "../../model/drawings.ts";
import { formattingOf } from "../../model/formatting.ts";
import { imageInfoOf } from "../../model/image-info.ts";
import { OBJECT_CHARACTER, type Piece } from "../../model/pieces.ts";
import { mustLocate } from "../../model/stories.ts";
import { packageBytes, readPackage } from "../../package/package.ts";
import { markupOf, withoutForbidden } from "../../xml/serialize.ts";
import { child, element, type XmlNode } from "../../xml/tree.ts";
import { type Clip, clipOf, clipOfDocument, documentOfClip } from "../commands/clips.ts";
import type { ClippedPicture, Clipping } from "../commands/pasting.ts";
import { selectedPieces, selectedText } from "../commands/selection.ts";
import type { Session } from "../commands/session.ts";
import { pictureBytes } from "../projection/objects.ts";

const BLOCK_TAGS = /^(p|div|h\d|li|tr|pre|blockquote|section|article|dt|dd|ul|ol|table)$/;
/** The last is what Chromium adds where a selection reaches beyond the end of a paragraph. */
const UNREAD = "script, style, template, title, del, br.Apple-interchange-newline";
/** What Chromium and WebKit put in the place of a space at the edge of a selection. */
const EDGE_SPACE = "span:not([class], [style]), .Apple-converted-space";

const PIXELS_PER_POINT = 4 / 3;

/**
 * The room for pictures on the clipboard, in characters. Writing and reading much more would hold up
 * the window.
 */
const PICTURE_ROOM = 20_000_000;

/**
 * The pictures of the last copy that had no room, by the name that its HTML has in their place. Only
 * this page can paste them.
 */
const leftOut = new Map<string, string>();

/** The type under which the clipboard has the name of the last clip. */
const CLIP_TYPE = "application/x-inkwright-clip";

/** The type under which it has a document with what one reads of the clip. */
const DOCUMENT_TYPE = "application/x-inkwright-document";

/** Any page can write to the clipboard, also a small archive that unpacks to a giant one. */
const MOST_UNPACKED_MEGABYTES = 60;

/** The piece of a document that was copied last on this page. */
let lastClip: { name: string; store: DocumentStore; clip: Clip } | undefined;

/** The emphasis that travels through the clipboard, by its tag. */
const TAGS = { b: "bold", i: "italic", u: "underline" } as const;

/**
 * Puts the selection on the clipboard, as text and as HTML, which also holds its pictures. In the same document,
 * `readClip` finds it as it was.
 */
export function writeSelection({ snapshot, store }: Session, data: DataTransfer): void {
  const { state, selection } = snapshot;
  const clip = clipOf(snapshot);
  if (clip) {
    lastClip = { name: crypto.randomUUID(), store, clip };
    data.setData(CLIP_TYPE, lastClip.name);
    const { startsWhole, endsWhole } = clip;
    const document = packageBytes(documentOfClip(clip)).toBase64();
    if (document.length < PICTURE_ROOM)
      data.setData(DOCUMENT_TYPE, JSON.stringify({ startsWhole, endsWhole, document }));
  }
  const { part } = mustLocate(state, selection.anchor.key);
  let room = PICTURE_ROOM;
  leftOut.clear();

  function addressed(src: string): Record<string, string> {
    room -= src.length;
    if (room >= 0) return { src };
    const name = crypto.randomUUID();
    leftOut.set(name, src);
    return { "data-picture": name, alt: "Picture" };
  }

  function contentOf({ type, element: object, run, text }: Piece): XmlNode[] {
    if (type === "image") {
      const bytes = pictureBytes(object, state, part.name);
      const info = bytes && imageInfoOf(bytes);
      if (!info) return [];
      const src = `data:image/${info.extension};base64,${bytes.toBase64()}`;
      const width = Math.round(extentOf(object).width * PIXELS_PER_POINT);
      return [element("img", { ...addressed(src), ...(width > 0 && { width: String(width) }) })];
    }
    if (text === OBJECT_CHARACTER) return [];
    const formatting = formattingOf(child(run, "w:rPr"));
    return [
      Object.entries(TAGS).reduce(
        (inner: XmlNode, [tag, key]) =>
          formatting[key] ? element(tag, undefined, [inner]) : inner,
        text === "\n" ? element("br") : text,
      ),
    ];
  }
  const paragraphs = selectedPieces(snapshot).map((pieces) => {
    const content = pieces.flatMap(contentOf);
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

/** What is on the clipboard, if it was copied in this document. */
export function readClip({ store }: Session, data: DataTransfer): Clip | undefined {
  const isOwn = lastClip?.store === store && data.getData(CLIP_TYPE) === lastClip.name;
  return isOwn ? lastClip!.clip : undefined;
}

/** What was copied in another document, also in another window; nothing if the clipboard has something else. */
export function readForeignClip(data: DataTransfer): Clip | undefined {
  const text = data.getData(DOCUMENT_TYPE);
  if (!text) return undefined;
  try {
    const { startsWhole, endsWhole, document } = JSON.parse(text);
    const state = readPackage(Uint8Array.fromBase64(document), MOST_UNPACKED_MEGABYTES);
    return clipOfDocument(state, startsWhole === true, endsWhole === true);
  } catch {
    // Something else wrote it. The text is on the clipboard, too.
    return undefined;
  }
}

/**
 * Reads the text on the clipboard, with bold, italic and underline, and the pictures within it.
 * `missing` counts those that had no room when they were copied on another page.
 */
export function readClipping(data: DataTransfer): Clipping & { missing: number } {
  const html = data.getData("text/html");
  if (html) {
    // A parsed document runs no script and loads nothing.
    const { body } = new DOMParser().parseFromString(html, "text/html");
    const pictures: ClippedPicture[] = [];
    const lines = linesOfHtml(body, pictures);
    const named = [...body.querySelectorAll<HTMLElement>("img[data-picture]")];
    const missing = named.filter(({ dataset }) => !leftOut.has(dataset.picture!)).length;
    if (lines.length > 0 || missing > 0) return { lines, pictures, missing };
  }
  const text = textOf(data.getData("text/plain"));
  const lines = text === "" ? [] : text.split(/\r\n?|\n/);
  return { lines: lines.map((line) => (line ? [{ text: line }] : [])), pictures: [], missing: 0 };
}

/** Some programs write an object character for each picture, which stands for a picture here too. */
function textOf(data: string): string {
  return withoutForbidden(data).replaceAll(OBJECT_CHARACTER, "");
}

/** The picture that is on the clipboard as a file. */
export async function readPictureFile({ files }: DataTransfer): Promise<Uint8Array | undefined> {
  return [...files].find(({ type }) => type.startsWith("image/"))?.bytes();
}

/** The picture that an element holds itself, in a format that documents can have. */
function pictureIn(image: HTMLImageElement): ClippedPicture | undefined {
  const address = leftOut.get(image.dataset.picture ?? "") ?? image.getAttribute("src") ?? "";
  const content = /^data:image\/[^,]*;base64,(.*)/s.exec(address)?.[1];
  if (!content) return undefined;
  try {
    const bytes = Uint8Array.fromBase64(content);
    const width = Number(image.getAttribute("width")) / PIXELS_PER_POINT;
    return imageInfoOf(bytes) && { bytes, width: width > 0 ? width : undefined };
  } catch {
    // The address is cut short.
    return undefined;
  }
}

/** Adds the pictures that it meets to `pictures`. */
function linesOfHtml(
  root: HTMLElement,
  pictures: ClippedPicture[],
  around: Emphasis = {},
  inPreformatted = false,
): Span[][] {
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
      const text = textOf(node.data);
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
    const picture = node instanceof HTMLImageElement && pictureIn(node);
    if (picture) {
      pictures.push(picture);
      addSpan(spans, OBJECT_CHARACTER, emphasis);
    }
    const inner = { ...emphasis, ...emphasisOf(node) };
    const keepsInner =
      keepsSpace || node.localName === "pre" || node.style.whiteSpace.startsWith("pre");
    if (node.matches(EDGE_SPACE) && node.textContent === "\u00a0") addSpan(spans, " ", inner);
    else if (node instanceof HTMLTableRowElement)
      lines.push(...linesOfRow(node, pictures, inner, keepsInner));
    else for (const each of node.childNodes) visit(each, inner, keepsInner);
    // Word processors write an empty line so.
    if (isBlock && !keepsInner && spans.length === 1 && spans[0]!.text === "\u00a0")
      spans[0]!.text = "";
    if (isBlock) endLine();
  }

  visit(root, around, inPreformatted);
  endLine();
  return lines;
}

/** Each cell goes on, after a tab, in the line in which the one before it has ended. */
function linesOfRow(
  row: HTMLTableRowElement,
  pictures: ClippedPicture[],
  emphasis: Emphasis,
  keepsSpace: boolean,
): Span[][] {
  const cells = [...row.cells].map((cell) => linesOfHtml(cell, pictures, emphasis, keepsSpace));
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
