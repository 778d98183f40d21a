/*
 * Reads the markup annotations of a PDF into plain records and turns requested additions, changes
 * and removals into a map of entries for an incremental write. The planning functions write
 * nothing themselves: they check the requests, throw on the first bad one and otherwise return the
 * complete map. Changes and removals find their annotation through one lookup by id, while
 * additions get keys made from their list position. Rectangles are in page coordinates on the
 * caller's side and are converted to PDF boxes when an entry is built.
 */
import type { PDFDocumentProxy, PDFPageProxy } from "pdfjs-dist";
import { type FileAnnotation, markupOn, pageAt, pagesOf } from "./documents.ts";
import { type Changes, deletionOf, entriesToWrite, type Place } from "./incremental-write.ts";
import {
  boxAround,
  type PageRect,
  type PdfBox,
  toPageRect,
  toPdfBox,
  withoutOverlaps,
} from "./page-geometry.ts";
import type { AnnotationChange, NewAnnotation } from "./requests.ts";
import { ANNOTATION_KEY_PREFIX, EDITOR_TYPE, type Entry } from "./snapshot.ts";
import { estimatedWidth } from "./text-run.ts";
import { DEFAULT_FONT_SIZE, LINE_HEIGHT } from "./typed-text.ts";

/** An annotation as scripts see it. */
export interface AnnotationRecord {
  id: string;
  /** The PDF's subtype with a small first letter, such as "highlight"; "note" for a sticky note. */
  type: string;
  /**
   * Counts from zero, unlike the page number of pdf.js.
   */
  pageIndex: number;
  /**
   * One rectangle for each marked quad, or a single one when the annotation has no quad points.
   */
  rects: PageRect[];
  /** What a free text says. */
  text?: string;
  comment?: string;
  color?: string;
  author?: string;
}

const DEFAULT_HIGHLIGHT_COLOR = "#ffff98";
/** Helvetica is a little wider than the estimate, and pdf.js shrinks a text that does not fit. */
const WIDTH_MARGIN = 1.1;

/** Lists the annotations of one page or of all. */
export async function listAnnotations(
  document: PDFDocumentProxy,
  pageIndex?: number,
): Promise<AnnotationRecord[]> {
  const records: AnnotationRecord[] = [];
  for await (const page of pagesOf(document, pageIndex)) {
    for (const annotation of await markupOn(page)) records.push(recordOf(page, annotation));
  }
  return records;
}

/** Plans new annotations. The key of each is `additionKey` of its position in the list. */
export async function planAdditions(
  document: PDFDocumentProxy,
  list: NewAnnotation[],
): Promise<Changes> {
  const planned = list.map(async (request, position) => {
    const page = await pageAt(document, request.pageIndex);
    // A highlight may have several rectangles, and each must start on the page; a free text has
    // just one.
    for (const rect of request.type === "highlight" ? request.rects : [request.rect]) {
      assertOnPage(page, rect);
    }
    const entry = {
      ...newEntry(page, request),
      pageIndex: request.pageIndex,
      user: request.author,
    };
    return entriesToWrite(additionKey(position), entry);
  });
  // One rejected request rejects the whole plan, so no partial map gets out.
  return new Map((await Promise.all(planned)).flat());
}

export function additionKey(position: number): string {
  return `${ANNOTATION_KEY_PREFIX}new-${position}`;
}

/** Plans changes of existing annotations. Several changes of one annotation add up. */
export async function planChanges(
  document: PDFDocumentProxy,
  list: AnnotationChange[],
): Promise<Changes> {
  const find = await indexAnnotations(document);
  // Changes are merged per id first, because two entries under one key would leave only the later
  // one in the map. A colour change followed by a comment change of the same id becomes one entry
  // with both; if both set the colour, the later wins.
  const planned = [...Map.groupBy(list, ({ id }) => id)].flatMap(([id, changes]) => {
    const { page, annotation, place } = find(id);
    const entry = changedEntry(page, annotation, Object.assign({}, ...changes));
    const { pageIndex } = place;
    return entriesToWrite(ANNOTATION_KEY_PREFIX + id, { ...entry, pageIndex }, place);
  });
  return new Map(planned);
}

export async function planRemovals(document: PDFDocumentProxy, ids: string[]): Promise<Changes> {
  const find = await indexAnnotations(document);
  return new Map(ids.map((id) => [ANNOTATION_KEY_PREFIX + id, deletionOf(find(id).place)]));
}

/**
 * Walks all pages, since a request names an id but no page. The returned lookup throws for an
 * unknown id, so callers need no check of their own.
 */
async function indexAnnotations(document: PDFDocumentProxy) {
  const byId = new Map<string, { page: PDFPageProxy; annotation: FileAnnotation; place: Place }>();
  for await (const page of pagesOf(document)) {
    for (const annotation of await markupOn(page)) {
      const { id, popupRef = null } = annotation;
      byId.set(id, { page, annotation, place: { id, popupRef, pageIndex: page.pageNumber - 1 } });
    }
  }
  return (id: string) => {
    const found = byId.get(id);
    if (!found) throw new Error(`The document has no annotation "${id}". Nothing was changed.`);
    // pdf.js can only replace an annotation that is an object of its own, which its id then names.
    if (!/^\d+R/.test(id)) {
      throw new Error(`The annotation "${id}" is a fixed part of its page. Nothing was changed.`);
    }
    return found;
  };
}

function recordOf(page: PDFPageProxy, annotation: FileAnnotation): AnnotationRecord {
  const { id, subtype } = annotation;
  const isFreeText = subtype === "FreeText";
  const contents = annotation.contentsObj?.str;
  // A free text takes its colour from the font in its default appearance, other types from the
  // annotation itself.
  const color = isFreeText ? annotation.defaultAppearanceData?.fontColor : annotation.color;
  const author = annotation.titleObj?.str;
  return {
    id,
    type: subtype === "Text" ? "note" : String(subtype).replace(/^./, (c) => c.toLowerCase()),
    pageIndex: page.pageNumber - 1,
    rects: boxesOf(annotation).map((box) => toPageRect(page, box)),
    ...(contents && (isFreeText ? { text: contents } : { comment: contents })),
    ...(color && { color: hexOf(color) }),
    ...(author && { author }),
  };
}

/**
 * Each quad takes eight numbers, so 16 numbers give two boxes.
 */
function boxesOf({ quadPoints, rect }: FileAnnotation): PdfBox[] {
  if (!quadPoints) return [boxAround(rect)];
  const points = Array.from(quadPoints);
  return Array.from({ length: points.length / 8 }, (_, index) =>
    boxAround(points.slice(index * 8, index * 8 + 8)),
  );
}

/**
 * Tests only the upper left corner, with one point of slack at the left and top: a left of -0.5
 * passes, a left equal to the page width does not.
 */
function assertOnPage(page: PDFPageProxy, rect: Pick<PageRect, "left" | "top">): void {
  const { width, height } = page.getViewport({ scale: 1 });
  if (rect.left > -1 && rect.left < width && rect.top > -1 && rect.top < height) return;
  throw new Error(
    `The point ${rect.left}, ${rect.top} lies outside page ${page.pageNumber}, which measures ${Math.round(width)} by ${Math.round(height)} points. Nothing was changed.`,
  );
}

function newEntry(page: PDFPageProxy, request: NewAnnotation): Entry {
  if (request.type === "freeText") {
    const { rect, text, fontSize = DEFAULT_FONT_SIZE, color = "#000000" } = request;
    return freeTextEntry(page, rect, text, fontSize, rgbOf(color));
  }
  const boxes = request.rects.map((rect) => toPdfBox(page, rect));
  return {
    ...highlightEntry(boxes, rgbOf(request.color ?? DEFAULT_HIGHLIGHT_COLOR)),
    ...(request.comment && commentEntry(request.comment)),
  };
}

function changedEntry(
  page: PDFPageProxy,
  annotation: FileAnnotation,
  { id, comment, color, text }: AnnotationChange,
): Entry {
  const current = recordOf(page, annotation);
  const allow = (what: string, value: unknown, types: string[]) => {
    // A field that was not given passes for every type.
    if (value === undefined || types.includes(current.type)) return;
    throw new Error(
      `The ${what} of the ${current.type} annotation "${id}" cannot be changed. Nothing was changed.`,
    );
  };
  allow("comment", comment, ["highlight", "ink"]);
  allow("colour", color, ["highlight", "freeText"]);
  allow("text", text, ["freeText"]);
  // An empty string counts as a change here, which lets a comment be removed.
  if ((comment ?? color ?? text) === undefined) throw new Error(`No change is given for "${id}".`);
  if (current.type === "freeText") {
    // The stored size is scaled by the page's user unit for the layout, and freeTextEntry divides
    // it out again: 12 with a unit of 2 is laid out as 24 and written as 12.
    const fontSize =
      (annotation.defaultAppearanceData?.fontSize || DEFAULT_FONT_SIZE) * page.userUnit;
    const rgb = rgbOf(color ?? current.color ?? "#000000");
    const { left, top, width } = current.rects[0]!;
    // The lines of a text that stays must not break elsewhere. A new one gets the room it needs.
    const place = { left, top, ...(text === undefined && { width: width * WIDTH_MARGIN }) };
    const entry = freeTextEntry(page, place, text ?? current.text ?? "", fontSize, rgb);
    // The free text entry is built anew, so the author has to be carried over.
    return { ...entry, user: current.author };
  }
  // A new colour rewrites the highlight with its existing boxes and opacity; a comment alone needs
  // only the type and the popup.
  return {
    annotationType: annotation.annotationType,
    ...(color && highlightEntry(boxesOf(annotation), rgbOf(color), annotation.opacity)),
    ...(comment !== undefined && commentEntry(comment)),
  };
}

/**
 * An empty comment marks the popup as deleted.
 */
function commentEntry(contents: string): Entry {
  return { popup: { contents, deleted: contents === "" } };
}

/**
 * The quad points run upper left, upper right, lower left, lower right, whereas an outline goes
 * round the edge. The box 10, 20, 50, 30 gives the quad 10, 30, 50, 30, 10, 20, 50, 20.
 */
function highlightEntry(boxes: PdfBox[], color: number[], opacity = 1): Entry {
  return {
    annotationType: EDITOR_TYPE.highlight,
    color,
    opacity,
    rect: boxAround(boxes.flat()),
    quadPoints: boxes.flatMap(([x1, y1, x2, y2]) => [x1, y2, x2, y2, x1, y1, x2, y1]),
    // pdf.js fills by the even-odd rule, under which an overlap would be a hole.
    outlines: withoutOverlaps(boxes).map(([x1, y1, x2, y2]) => [x1, y1, x1, y2, x2, y2, x2, y1]),
  };
}

function freeTextEntry(
  page: PDFPageProxy,
  { left, top, width }: { left: number; top: number; width?: number },
  text: string,
  fontSize: number,
  color: number[],
): Entry {
  const widthOf = (line: string) => estimatedWidth(line) * fontSize * WIDTH_MARGIN;
  // Without a given width, lines may run to the right edge of the page.
  const limit = width ?? page.getViewport({ scale: 1 }).width - left;
  // Other readers leave out tabs, and spaces that keep numbers together.
  const plain = text.replace(/[^\S\r\n]/g, " ");
  const lines = plain.split(/\r\n?|\n/).flatMap((line) => wrap(line, limit, widthOf));
  // There is at least one line even for an empty text, because wrap returns an empty line for it,
  // so the maximum is always taken over something.
  const size = {
    width: Math.max(...lines.map(widthOf)),
    height: lines.length * fontSize * LINE_HEIGHT,
  };
  return {
    annotationType: EDITOR_TYPE.freeText,
    color,
    fontSize: fontSize / page.userUnit,
    value: lines.join("\n"),
    rect: toPdfBox(page, { left, top, ...size }),
    rotation: page.rotate,
  };
}

/**
 * Fills lines greedily. If each character were 1 wide and the limit 5, "aa bbbbbbb c" would become
 * "aa", "bbbbb" and "bb c": the rest of a broken word stays open for the next one.
 */
function wrap(text: string, limit: number, widthOf: (line: string) => number): string[] {
  const lines: string[] = [];
  for (const word of text.split(" ")) {
    const longer = lines.length > 0 ? `${lines.at(-1)} ${word}` : word;
    if (widthOf(longer) <= limit) lines[Math.max(0, lines.length - 1)] = longer;
    else for (const part of brokenUp(word, limit, widthOf)) lines.push(part);
  }
  return lines;
}

/** Breaks a word that is wider than a line. Many scripts put no spaces between words. */
function brokenUp(word: string, limit: number, widthOf: (line: string) => number): string[] {
  const parts: string[] = [];
  let part = "";
  // Goes by grapheme, so a letter and its combining marks stay together.
  for (const { segment } of new Intl.Segmenter().segment(word)) {
    // A part is closed only if it holds something, so a character wider than the limit still gets
    // a line of its own.
    if (part && widthOf(part + segment) > limit) {
      parts.push(part);
      part = "";
    }
    part += segment;
  }
  return [...parts, part];
}

/**
 * Expects a hash and six digits: "#ffff98" gives 255, 255, 152.
 */
function rgbOf(hex: string): number[] {
  return [1, 3, 5].map((start) => Number.parseInt(hex.slice(start, start + 2), 16));
}

/**
 * Array.from makes a plain array first, as mapping a typed array would turn the strings back into
 * numbers. The padding keeps 5 as "05".
 */
function hexOf(rgb: ArrayLike<number>): string {
  return `#${Array.from(rgb, (part) => part.toString(16).padStart(2, "0")).join("")}`;
}
