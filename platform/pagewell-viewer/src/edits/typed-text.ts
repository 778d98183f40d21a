import type { PDFPageProxy } from "pdfjs-dist";
import type { FileAnnotation } from "./documents.ts";
import { ANNOTATION_KEY_PREFIX, EDITOR_TYPE, type Entry, type Snapshot } from "./snapshot.ts";
import { estimatedWidth, type Run } from "./text-run.ts";

/** The line height of the appearance that pdf.js writes, in multiples of the font size. */
export const LINE_HEIGHT = 1.35;

export const DEFAULT_FONT_SIZE = 10;

/** The space between a form field's edge and its text. */
const FIELD_PADDING = 2;

const NO_EDITS: Snapshot = new Map();

/** What pdf.js reports about a typed text or a form's text field, besides the common members. */
interface TypedAnnotation extends FileAnnotation {
  fieldType?: string;
  fieldValue?: unknown;
  password?: boolean;
  multiLine?: boolean;
  /** 0 for left, 1 for centred, 2 for right. */
  textAlignment?: number | null;
  /** The lines that a typed text shows. */
  textContent?: string[];
  /** Where the first of them begins, from the lower left corner of an upright annotation. */
  textPosition?: [x: number, y: number];
}

/** A text in a box, in the PDF's own coordinates. */
interface TypedText {
  lines: string[];
  rect: number[];
  /** In degrees. */
  rotation: number;
  fontSize: number;
  position?: [x: number, y: number] | undefined;
  /** Set for a form's field. */
  field?: TypedAnnotation;
}

/**
 * The lines that people have typed onto a page or into its form: those in the file, as changed by the
 * edits.
 */
export async function typedRuns(page: PDFPageProxy, edits = NO_EDITS): Promise<Run[]> {
  // A broken annotation must not hide the printed text from a search.
  const annotations: TypedAnnotation[] = await page
    .getAnnotations({ intent: "display" })
    .catch(() => []);
  const inFile = annotations.flatMap((annotation) => {
    if (edits.has(ANNOTATION_KEY_PREFIX + annotation.id)) return [];
    return typedIn(annotation, edits.get(annotation.id)) ?? [];
  });
  const edited = [...edits.values()].filter(
    (entry) => isTypedOnPage(entry) && entry.pageIndex === page.pageNumber - 1,
  );
  return [...inFile, ...edited.map(typedByEditor)].flatMap(runsOfText);
}

/** The edits of typed texts and of form fields, which are all that `typedRuns` depends on. */
export function typedEdits(edits: Snapshot): Snapshot {
  return new Map([...edits].filter(([, entry]) => entry.deleted || "value" in entry));
}

function isTypedOnPage({ annotationType, deleted }: Entry): boolean {
  return annotationType === EDITOR_TYPE.freeText && !deleted;
}

function typedIn(annotation: TypedAnnotation, edit: Entry | undefined): TypedText | null {
  const { subtype, fieldType, password, rect, rotation } = annotation;
  const fontSize = annotation.defaultAppearanceData?.fontSize || DEFAULT_FONT_SIZE;
  if (subtype === "FreeText") {
    const lines = annotation.textContent ?? linesOf(annotation.contentsObj?.str);
    return { lines, rect, rotation, fontSize, position: annotation.textPosition };
  }
  if (fieldType !== "Tx" || password) return null;
  const lines = linesOf(edit?.value ?? annotation.fieldValue);
  return { lines, rect, rotation, fontSize, field: annotation };
}

function typedByEditor({ value, rect = [], rotation, fontSize }: Entry): TypedText {
  return {
    lines: linesOf(value),
    rect,
    rotation: Number(rotation),
    fontSize: Number(fontSize),
  };
}

function linesOf(value: unknown): string[] {
  return typeof value === "string" ? value.split(/\r\n?|\n/) : [];
}

function runsOfText(text: TypedText): Run[] {
  const { lines, rect, rotation, fontSize, position, field } = text;
  const [left = 0, bottom = 0, right = 0, top = 0] = rect;
  const isSideways = rotation % 180 !== 0;
  const [length, height] = isSideways ? [top - bottom, right - left] : [right - left, top - bottom];
  const angle = (rotation * Math.PI) / 180;
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  const rise = LINE_HEIGHT * fontSize;
  // From the middle of the box, along the text and up.
  const isCentred = field && !field.multiLine;
  let baseline = isCentred ? -0.3 * fontSize : height / 2 - fontSize;
  let indent = field ? FIELD_PADDING : 0;
  if (position && rotation === 0) {
    indent = position[0];
    baseline = position[1] - height / 2;
  }
  return lines.map((str, index) => {
    const width = Math.min(estimatedWidth(str) * fontSize, length);
    const room = length - width;
    const start = [indent, room / 2, room - indent][field?.textAlignment ?? 0]! - length / 2;
    const up = baseline - index * rise;
    const [x, y] = [start * cos - up * sin, start * sin + up * cos];
    const [a, b] = [fontSize * cos, fontSize * sin];
    return {
      str,
      dir: /\p{Script=Hebrew}|\p{Script=Arabic}/u.test(str) ? "rtl" : "ltr",
      transform: [a, b, -b, a, x + (left + right) / 2, y + (bottom + top) / 2],
      width,
      hasEOL: true,
    };
  });
}
