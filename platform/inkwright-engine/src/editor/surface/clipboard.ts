import { hasDefinitionsOf } from "../../edits/transplant.ts";
import { writeHtml } from "../../formats/html-writer.ts";
import type { OutlineBlock, OutlinePicture } from "../../formats/outline.ts";
import { outlineOfPassage } from "../../formats/outline-reader.ts";
import { writeText } from "../../formats/text-writer.ts";
import { imageInfoOf } from "../../model/image-info.ts";
import { mustLocate } from "../../model/stories.ts";
import { packageBytes, readPackage } from "../../package/package.ts";
import { element } from "../../xml/tree.ts";
import { type Clip, clipOf, clipOfDocument, documentOfClip } from "../commands/clips.ts";
import {
  type Snapshot,
  selectedPieces,
  selectedText,
  storyAround,
  touchedStretches,
} from "../commands/selection.ts";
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

/** What was copied last on this page: a piece of a document, its text on the clipboard, and its words alone. */
let lastClip:
  | { name: string; document: symbol; clip: Clip; text: string; words: string }
  | undefined;

/**
 * Puts the selection on the clipboard, as text and as HTML, which also holds its pictures. In the same document,
 * `readClip` finds it as it was.
 */
export function writeSelection({ snapshot, document: own }: Session, data: DataTransfer): void {
  const clip = clipOf(snapshot);
  if (!clip) return;
  const { startsWhole, endsWhole, cells } = clip;
  const outline = outlineOfSelection(snapshot, clip);
  const words = selectedText(snapshot);
  // A part of a paragraph goes into other text, or into a search.
  const text = outline.length > 1 || startsWhole ? writeText(outline) : words;
  lastClip = { name: crypto.randomUUID(), document: own, clip, text, words };
  data.setData(CLIP_TYPE, lastClip.name);
  data.setData("text/plain", text);
  const { state, isComplete } = documentOfClip(clip);
  const document = packageBytes(state).toBase64();
  if (document.length < DOCUMENT_ROOM)
    data.setData(
      DOCUMENT_TYPE,
      JSON.stringify({ startsWhole, endsWhole, cells, isComplete, document }),
    );
  let room = PICTURE_ROOM;
  leftOut.clear();
  const html = writeHtml(outline, ({ bytes, width = 0 }) => {
    const format = imageInfoOf(bytes)?.extension;
    if (!format) return undefined;
    const src = `data:image/${format};base64,${bytes.toBase64()}`;
    const shown = { width: String(Math.round(width * PIXELS_PER_POINT)) };
    room -= src.length;
    if (room >= 0) return { src, ...shown };
    const name = crypto.randomUUID();
    leftOut.set(name, src);
    return { "data-picture": name, alt: "Picture", ...shown };
  });
  data.setData("text/html", html);
}

/** The selection as one reads it. What is only a part of its first paragraph has no number, and is no heading. */
function outlineOfSelection(snapshot: Snapshot, { startsWhole }: Clip): OutlineBlock[] {
  const { state } = snapshot;
  const stretches = touchedStretches(snapshot);
  const pieces = selectedPieces(snapshot);
  const passage = new Map(
    stretches.map(({ paragraph }, index) => [
      paragraph.key,
      pieces[index]!.filter(({ type }) => !/^(foot|end)note/.test(type ?? "")),
    ]),
  );
  const { paragraph } = stretches[0]!;
  const { part, ancestors } = mustLocate(state, paragraph.key);
  // A text box is no part of the story around it.
  const isInStory = storyAround(state, paragraph.key).includes(paragraph);
  const story = isInStory ? ancestors[1]! : element("w:body", undefined, [paragraph]);
  const [first, ...others] = outlineOfPassage(state, part.name, story, passage);
  if (!first) return [];
  const isPart = first.kind === "paragraph" && !startsWhole;
  return [isPart ? { ...first, item: undefined, heading: undefined } : first, ...others];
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

/**
 * The lines of the plain text on the clipboard. In a document, they get numbers and addresses from what they are put
 * into.
 */
export function readLines(data: DataTransfer): string[] {
  const copied = data.getData("text/plain");
  const text = pastedText(copied === lastClip?.text ? lastClip.words : copied);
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
