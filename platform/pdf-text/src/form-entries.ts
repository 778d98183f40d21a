import type { PDFPageProxy } from "pdfjs-dist";
import type { DrawnText } from "./drawn-text.ts";
import { boundsOfPoints, type Matrix, type Point, transformed } from "./geometry.ts";

/** What is used of pdf.js's description of a form widget. */
interface Widget {
  fieldType?: string;
  fieldValue?: string | string[] | null;
  rect: [left: number, bottom: number, right: number, top: number];
  /** The rotation of the widget's content, in degrees. */
  rotation?: number;
  hidden?: boolean;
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

/** The letter size that entries are taken to have, since most fields fit theirs to the box. */
const ENTRY_SIZE = 10;

/** A line to write on. */
const BLANK = /(_{3,})/;

/** A page's texts together with what is entered into its form fields, each at its field's place. */
export async function withFormEntries(
  texts: DrawnText[],
  page: PDFPageProxy,
  toPage: Matrix,
): Promise<DrawnText[]> {
  const widgets: Widget[] = await page.getAnnotations();
  const entries = widgets.flatMap((widget) => {
    const text = widget.fieldType && !widget.hidden && shownText(widget);
    return text ? entryAt(widget, text, toPage) : [];
  });
  return entries.length > 0 ? [...texts.flatMap(withoutBlanks), ...entries] : texts;
}

/** Puts a value in square brackets, to distinguish it from the printed text around it. */
function shownText(widget: Widget): string {
  const { fieldValue, options } = widget;
  const values = [fieldValue ?? []].flat();
  if (widget.checkBox) return values.includes(widget.exportValue!) ? "[x]" : "[ ]";
  if (widget.radioButton) return values.includes(widget.buttonValue!) ? "(x)" : "( )";
  if (widget.password || widget.fieldType === "Btn") return "";
  const text = values
    .map((value) => options?.find((one) => one.exportValue === value)?.displayValue ?? value)
    .join(", ")
    .trim();
  return text && `[${text}]`;
}

function entryAt(widget: Widget, text: string, toPage: Matrix): DrawnText {
  const [left, bottom, right, top] = widget.rect;
  const rotation = widget.rotation ?? 0;
  const angle = (rotation * Math.PI) / 180;
  const sides = [right - left, top - bottom];
  const [length = 0, height = 0] = rotation % 180 === 0 ? sides : sides.reverse();
  const size = Math.min(ENTRY_SIZE, height) || 1;
  // From the middle of the box. Several lines begin at its top, a single one is centred.
  const baseline = widget.multiLine ? height / 2 - size : -0.3 * size;
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  const fromMiddle: Matrix = [cos, sin, -sin, cos, (left + right) / 2, (bottom + top) / 2];
  const corners: Point[] = [
    [left, bottom],
    [right, top],
  ];
  return {
    text,
    origin: transformed([-length / 2, baseline], fromMiddle),
    angle,
    length,
    size,
    bounds: boundsOfPoints(corners.map((corner) => transformed(corner, toPage))),
    entry: widget.fieldType === "Btn" ? "mark" : "value",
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
