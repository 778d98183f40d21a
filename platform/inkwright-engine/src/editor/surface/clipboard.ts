import { hasDefinitionsOf } from "../../edits/transplant.ts";
import type { OutlinePicture } from "../../formats/outline.ts";
import { blocksOf, cellsOf, columnsOf, rowsOf } from "../../model/blocks.ts";
import { extentOf, pictureBytes } from "../../model/drawings.ts";
import { formattingOf } from "../../model/formatting.ts";
import { imageInfoOf } from "../../model/image-info.ts";
import type { Piece } from "../../model/pieces.ts";
import { mustLocate } from "../../model/stories.ts";
import { packageBytes, readPackage } from "../../package/package.ts";
import { markupOf } from "../../xml/serialize.ts";
import { child, element, elementsOf, type XmlElement, type XmlNode } from "../../xml/tree.ts";
import { type Clip, clipOf, clipOfDocument, documentOfClip } from "../commands/clips.ts";
import { lineOf, selectedPieces, selectedStretches, textIn } from "../commands/selection.ts";
import type { Session } from "../commands/session.ts";
import { pastedText } from "./html-reader.ts";

const PIXELS_PER_POINT = 4 / 3;

/**
 * The room for pictures on the clipboard, in characters. Writing and reading much more would hold up
 * the window.
 */
const PICTURE_ROOM = 20_000_000;

/** The room for the document, which holds the same pictures once more. */
const DOCUMENT_ROOM = PICTURE_ROOM / 2;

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
let lastClip: { name: string; document: symbol; clip: Clip } | undefined;

/** The emphasis that travels through the clipboard, by its tag. */
const TAGS = { b: "bold", i: "italic", u: "underline" } as const;

/**
 * Puts the selection on the clipboard, as text and as HTML, which also holds its pictures. In the same document,
 * `readClip` finds it as it was.
 */
export function writeSelection({ snapshot, document: own }: Session, data: DataTransfer): void {
  const { state, selection } = snapshot;
  const clip = clipOf(snapshot);
  if (clip) {
    lastClip = { name: crypto.randomUUID(), document: own, clip };
    data.setData(CLIP_TYPE, lastClip.name);
    const { startsWhole, endsWhole, cells } = clip;
    const { state, isComplete } = documentOfClip(clip);
    const document = packageBytes(state).toBase64();
    if (document.length < DOCUMENT_ROOM)
      data.setData(
        DOCUMENT_TYPE,
        JSON.stringify({ startsWhole, endsWhole, cells, isComplete, document }),
      );
  }
  const { part, ancestors } = mustLocate(state, selection.anchor.key);
  const story = ancestors[1]!;
  let room = PICTURE_ROOM;
  leftOut.clear();

  function addressed(src: string): Record<string, string> {
    room -= src.length;
    if (room >= 0) return { src };
    const name = crypto.randomUUID();
    leftOut.set(name, src);
    return { "data-picture": name, alt: "Picture" };
  }

  function contentOf(piece: Piece): XmlNode[] {
    const { type, element: object, run } = piece;
    if (type === "image") {
      const bytes = pictureBytes(object, state, part.name);
      const info = bytes && imageInfoOf(bytes);
      if (!info) return [];
      const src = `data:image/${info.extension};base64,${bytes.toBase64()}`;
      const width = Math.round(extentOf(object).width * PIXELS_PER_POINT);
      return [element("img", { ...addressed(src), ...(width > 0 && { width: String(width) }) })];
    }
    const text = textIn(piece);
    if (text === "") return [];
    const formatting = formattingOf(child(run, "w:rPr"));
    return [
      Object.entries(TAGS).reduce(
        (inner: XmlNode, [tag, key]) =>
          formatting[key] ? element(tag, undefined, [inner]) : inner,
        text === "\n" ? element("br") : text,
      ),
    ];
  }
  const stretches = selectedStretches(snapshot);
  const lines = new Map<XmlElement, string>();
  const paragraphs = selectedPieces(snapshot).map((pieces, index) => {
    const content = pieces.flatMap(contentOf);
    const copy = element(
      "p",
      { style: "white-space:pre-wrap" },
      content.length > 0 ? content : [element("br")],
    );
    lines.set(copy, lineOf(pieces));
    return [stretches[index]!.paragraph, copy] as const;
  });
  const copies = new Map(paragraphs);
  // A paragraph by itself may be in a text box, which is no part of the story around it.
  const blocks = copies.size > 1 ? inTables(story, copies) : [...copies.values()];
  data.setData("text/plain", plainTextOf(blocks, lines));
  data.setData("text/html", blocks.map(markupOf).join(""));
}

/** The text of copied blocks, line by line, with a tab between the cells of a row. */
function plainTextOf(
  blocks: readonly XmlElement[],
  lines: ReadonlyMap<XmlElement, string>,
): string {
  const textOfCell = (cell: XmlElement) => plainTextOf(elementsOf(cell), lines);
  return blocks
    .flatMap(
      (block) =>
        lines.get(block) ??
        elementsOf(block).map((row) => elementsOf(row).map(textOfCell).join("\t")),
    )
    .join("\n");
}

/**
 * The copies of the paragraphs in a body or cell. Those from several cells of a table are in a table again, which
 * a spreadsheet would otherwise show as one column.
 */
function inTables(
  container: XmlElement,
  copies: ReadonlyMap<XmlElement, XmlElement>,
): XmlElement[] {
  return blocksOf(container).flatMap((block) => {
    if (block.name === "w:p") return copies.get(block) ?? [];
    const rows = rowsOf(block)
      .map((row) => cellsOf(row).map((cell) => ({ cell, content: inTables(cell, copies) })))
      .filter((cells) => cells.some(isCopied));
    const copied = rows.flat().filter(isCopied);
    if (copied.length < 2) return copied.flatMap(({ content }) => content);
    return element(
      "table",
      undefined,
      rows.map((cells) => {
        // Below or above other rows, the cells that were left out keep the columns in line.
        const shown = rows.length > 1 ? cells : copied;
        return element(
          "tr",
          undefined,
          shown.map(({ cell, content }) =>
            element("td", { colspan: String(columnsOf(cell)) }, content),
          ),
        );
      }),
    );
  });
}

function isCopied({ content }: { content: readonly XmlElement[] }): boolean {
  return content.length > 0;
}

/**
 * What is on the clipboard, if it was copied in this document and its styles and lists are still there. Undoing may
 * have taken them away, and another program gives them other names.
 */
export function readClip({ document, snapshot }: Session, data: DataTransfer): Clip | undefined {
  if (lastClip?.document !== document || data.getData(CLIP_TYPE) !== lastClip.name)
    return undefined;
  return hasDefinitionsOf(snapshot.state, lastClip.clip.state) ? lastClip.clip : undefined;
}

/**
 * What was copied in another document, also in another window, and whether that is all that was selected there;
 * nothing if the clipboard has something else.
 */
export function readForeignClip(
  data: DataTransfer,
): { clip: Clip; isComplete: boolean } | undefined {
  const text = data.getData(DOCUMENT_TYPE);
  if (!text) return undefined;
  try {
    const { startsWhole, endsWhole, cells, isComplete, document } = JSON.parse(text);
    const state = readPackage(Uint8Array.fromBase64(document), MOST_UNPACKED_MEGABYTES);
    return {
      clip: clipOfDocument(state, {
        startsWhole: startsWhole === true,
        endsWhole: endsWhole === true,
        cells,
      }),
      isComplete: isComplete !== false,
    };
  } catch {
    // Something else wrote it. The text is on the clipboard, too.
    return undefined;
  }
}

/** What a web page or another program put on the clipboard. */
export interface Page {
  readonly body: HTMLElement;
  readonly pictures: ReadonlyMap<Element, OutlinePicture>;
  /** How many pictures had no room when they were copied on another page. */
  readonly missing: number;
}

/** Reads the HTML on the clipboard. */
export function readPage(data: DataTransfer): Page {
  // A parsed document runs no script and loads nothing.
  const { body } = new DOMParser().parseFromString(data.getData("text/html"), "text/html");
  const named = [...body.querySelectorAll<HTMLElement>("img[data-picture]")];
  const pictures = [...body.querySelectorAll("img")].flatMap((image) => {
    const picture = pictureIn(image);
    return picture ? [[image, picture] as const] : [];
  });
  return {
    body,
    pictures: new Map(pictures),
    missing: named.filter(({ dataset }) => !leftOut.has(dataset.picture!)).length,
  };
}

/** The lines of the plain text on the clipboard. */
export function readLines(data: DataTransfer): string[] {
  const text = pastedText(data.getData("text/plain"));
  return text === "" ? [] : text.split(/\r\n?|\n/);
}

/** The picture that is on the clipboard as a file. */
export async function readPictureFile({ files }: DataTransfer): Promise<Uint8Array | undefined> {
  return [...files].find(({ type }) => type.startsWith("image/"))?.bytes();
}

/** The picture that an element holds itself, in a format that documents can have. */
function pictureIn(image: HTMLImageElement): OutlinePicture | undefined {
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
