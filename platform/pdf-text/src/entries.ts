import type { PDFDocumentProxy } from "pdfjs-dist";
import type { DrawnText } from "./drawn-text.ts";
import { boundsOfRectangle, type Matrix, type Point, transformed } from "./geometry.ts";
import type { Box } from "./painted-paths.ts";

/** What is used of pdf.js's description of a form widget, or of what was typed or drawn onto a page. */
interface Annotation {
  id: string;
  pageIndex: number;
  subtype: string;
  annotationFlags: number;
  /** What a typed text says. */
  contentsObj?: { str: string };
  /** The lines that a typed text shows. */
  textContent?: string[];
  fieldName?: string;
  fieldType?: string;
  fieldValue?: string | string[] | null;
  rect: Box;
  /** The rotation of the widget's content, in degrees. */
  rotation?: number;
  password?: boolean;
  multiLine?: boolean;
  checkBox?: boolean;
  radioButton?: boolean;
  /** The field's value when this check box is ticked. */
  exportValue?: string;
  /** The field's value when this radio button is chosen. */
  buttonValue?: string;
  options?: { exportValue: string; displayValue: string }[];
}

/** What is used of pdf.js's description of a digital signature. */
interface Signature {
  /** Begins with the id of the signature's field and a colon. */
  id: string;
  /** The last part of the field's name. */
  fieldName: string;
  signerName: string | null;
  /** In a PDF's notation: "D:" and the digits of year, month and day. */
  signingTime: string | null;
}

/** The flags "invisible", "hidden" and "no view" of an annotation. */
const UNSEEN = 0x01 | 0x02 | 0x20;

/** The letter size that entries are taken to have, since most fields fit theirs to the box. */
const ENTRY_SIZE = 10;

/** A line to write on. */
const BLANK = /(_{3,})/;

/** What people have added to a printed page. */
export interface PageEntry {
  annotation: Annotation;
  /** In square brackets, to distinguish it from the printed text around it. Empty for an empty field and a pen stroke. */
  text: string;
}

/**
 * What is filled into forms, typed onto pages and signed, by page index. `unreadable` names the
 * pages that can't be opened. Links are never parsed, of which a document can have thousands.
 */
export async function readEntries(
  document: PDFDocumentProxy,
  unreadable: Set<number>,
): Promise<Map<number, PageEntry[]>> {
  const { AnnotationType } = await import("pdfjs-dist/legacy/build/pdf.mjs");
  const { FREETEXT, WIDGET, INK, LINE, POLYLINE, STAMP } = AnnotationType;
  const types = new Set([FREETEXT, WIDGET, INK, LINE, POLYLINE, STAMP]);
  // A broken form must not keep the document from being read.
  const [annotations, signatures] = (await Promise.all([
    document.getAnnotationsByType(types, unreadable).catch(() => null),
    document.getSignatures().catch(() => null),
  ])) as [Annotation[] | null, Signature[] | null];
  const signatureOf = signatureFinder(annotations ?? [], signatures ?? []);
  const entries = (annotations ?? [])
    .filter(({ annotationFlags }) => !(annotationFlags & UNSEEN))
    .map((annotation) => ({ annotation, text: shownText(annotation, signatureOf) }));
  return Map.groupBy(entries, ({ annotation }) => annotation.pageIndex);
}

/** A page's texts together with its entries, each at its place. */
export function withEntries(
  texts: DrawnText[],
  entries: readonly PageEntry[],
  toPage: Matrix,
): DrawnText[] {
  const shown = entries.filter(({ text }) => text);
  if (shown.length === 0) return texts;
  const added = shown.map(({ annotation, text }) => entryAt(annotation, text, toPage));
  return [...texts.flatMap(withoutBlanks), ...added];
}

/** Where a form's fields and typed texts are, and where something was drawn with a pen or stamped. */
export function placesOf(entries: readonly PageEntry[]): { texts: Box[]; strokes: Box[] } {
  const isText = ({ annotation: { subtype } }: PageEntry) =>
    subtype === "Widget" || subtype === "FreeText";
  const rects = (some: readonly PageEntry[]) => some.map(({ annotation }) => annotation.rect);
  return {
    texts: rects(entries.filter(isText)),
    strokes: rects(entries.filter((entry) => !isText(entry))),
  };
}

type SignatureFinder = (field: Annotation) => Signature | undefined;

/** A signature has the id of its field, or the name if the field and its place are two objects. */
function signatureFinder(
  annotations: readonly Annotation[],
  signatures: readonly Signature[],
): SignatureFinder {
  const ids = new Set(annotations.map(({ id }) => id));
  const byFieldId = new Map(signatures.map((each) => [each.id.split(":")[0]!, each]));
  const others = signatures.filter((each) => !ids.has(each.id.split(":")[0]!));
  return ({ id, fieldName }) =>
    byFieldId.get(id) ?? others.find((each) => each.fieldName === fieldName?.split(".").at(-1));
}

function shownText(annotation: Annotation, signatureOf: SignatureFinder): string {
  const { subtype, fieldType, fieldValue, options } = annotation;
  if (subtype === "FreeText") {
    return bracketed(annotation.contentsObj?.str || annotation.textContent?.join("\n") || "");
  }
  if (fieldType === "Sig") return bracketed(signatureText(signatureOf(annotation)));
  const values = [fieldValue ?? []].flat();
  if (annotation.checkBox) return values.includes(annotation.exportValue!) ? "[x]" : "[ ]";
  if (annotation.radioButton) return values.includes(annotation.buttonValue!) ? "(x)" : "( )";
  if (annotation.password || fieldType === "Btn") return "";
  const shown = values.map(
    (value) => options?.find((one) => one.exportValue === value)?.displayValue ?? value,
  );
  return bracketed(shown.join(", "));
}

function bracketed(text: string): string {
  return text.trim() && `[${text.trim()}]`;
}

function signatureText(signature: Signature | undefined): string {
  if (!signature) return "not signed";
  const { signerName, signingTime } = signature;
  const [, year, month, day] = /^D:(\d{4})(\d\d)(\d\d)/.exec(signingTime ?? "") ?? [];
  return `signed${signerName ? ` by ${signerName}` : ""}${year ? ` on ${year}-${month}-${day}` : ""}`;
}

function entryAt(annotation: Annotation, text: string, toPage: Matrix): DrawnText {
  const [left, bottom, right, top] = annotation.rect;
  const rotation = annotation.rotation ?? 0;
  const angle = (rotation * Math.PI) / 180;
  const sides = [right - left, top - bottom];
  const [length = 0, height = 0] = rotation % 180 === 0 ? sides : sides.reverse();
  const size = Math.min(ENTRY_SIZE, height) || 1;
  const isAtTop = annotation.multiLine || annotation.subtype === "FreeText";
  // From the middle of the box. Several lines begin at its top, a field's single one is centred.
  const baseline = isAtTop ? height / 2 - size : -0.3 * size;
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  const fromMiddle: Matrix = [cos, sin, -sin, cos, (left + right) / 2, (bottom + top) / 2];
  return {
    text,
    origin: transformed([-length / 2, baseline], fromMiddle),
    angle,
    length,
    size,
    bounds: boundsOfRectangle([left, bottom], [right, top], toPage),
    entry: annotation.fieldType === "Btn" ? "mark" : "value",
  };
}

/** Cuts "Name: ____ Date: ____" into its labels, so that each entry comes after its own. */
function withoutBlanks(drawn: DrawnText): DrawnText[] {
  const { origin, angle } = drawn;
  const letterWidth = drawn.length / drawn.text.length;
  let offset = 0;
  return drawn.text.split(BLANK).flatMap((text) => {
    const length = text.length * letterWidth;
    const start: Point = [
      origin[0] + offset * Math.cos(angle),
      origin[1] + offset * Math.sin(angle),
    ];
    offset += length;
    return BLANK.test(text) || !text.trim() ? [] : { ...drawn, text, origin: start, length };
  });
}
