import type { PDFDocumentProxy } from "pdfjs-dist";
import { pagesOf } from "./documents.ts";
import { lettersWithoutFont } from "./missing-fonts.ts";
import { boxAround, type PageRect, toPageRect } from "./page-geometry.ts";
import type { FieldValue } from "./requests.ts";
import type { Plan } from "./revision-writer.ts";
import type { Entry } from "./snapshot.ts";
import { isMisdrawn } from "./undrawn-fields.ts";

/** A form field as scripts see it, placed at its first widget. */
export interface FieldRecord {
  name: string;
  type: "text" | "checkbox" | "radio" | "choice";
  /** A flag for a checkbox, a list for a choice of several, else a text that may be empty. */
  value: FieldValue;
  pageIndex: number;
  rect: PageRect;
  /** What the form's author calls the field. */
  label?: string;
  /** The values that a radio group or a choice takes, as a choice shows them. */
  options?: string[];
  /**
   * Where the buttons of a radio group are, in the order of its options, whose names often say little.
   * Undefined if they are on several pages.
   */
  optionRects?: PageRect[];
  maxLength?: number;
  readOnly?: true;
  /** Whether the form would work the value out by a script. None of a PDF's scripts runs. */
  calculated?: true;
}

/** The fields of pdf.js's widget data that this package reads. */
interface Widget {
  id: string;
  fieldName?: string;
  fieldType: string | null;
  fieldValue: string | string[] | null;
  alternativeText?: string;
  rect: number[];
  readOnly?: boolean;
  maxLen?: number;
  checkBox?: boolean;
  radioButton?: boolean;
  exportValue?: string;
  buttonValue?: string | null;
  multiLine?: boolean;
  multiSelect?: boolean;
  combo?: boolean;
  password?: boolean;
  rotation?: number;
  annotationFlags: number;
  options?: { exportValue: string; displayValue: string }[];
  /** What the file's drawing of a text field says. Unset if that is a picture. */
  textContent?: string[];
  /** The widget's scripts, by the event that would run them. */
  actions: ReadonlyMap<string, unknown> | null;
}

interface Field {
  record: FieldRecord;
  widgets: Widget[];
}

/** Lists the fields that can hold a value: no push buttons or signatures. */
export async function listFields(document: PDFDocumentProxy): Promise<FieldRecord[]> {
  return [...(await readFields(document)).values()].map(({ record }) => record);
}

/** The ids of the widgets whose values the form would work out. */
export async function calculatedWidgets(document: PDFDocumentProxy): Promise<ReadonlySet<string>> {
  const hasAny = await document.getCalculationOrderIds();
  const fields = hasAny && (await document.getFieldObjects());
  const widgets = [...(fields?.values() ?? [])].flat() as Widget[];
  return new Set(widgets.filter(isCalculated).map(({ id }) => id));
}

/** Plans new values, by field name. Throws for an unknown field or a value that it cannot take. */
export async function planFieldValues(
  document: PDFDocumentProxy,
  values: Record<string, FieldValue>,
): Promise<Plan> {
  const fields = await readFields(document);
  const wanted = Object.entries(values).map(([name, value]): [string, FieldValue] => {
    const { record, widgets } = fields.get(name) ?? {};
    if (typeof value !== "string" || record?.options?.includes(value)) return [name, value];
    const isOneLine = widgets?.some((widget) => !widget.multiLine);
    return [name, isOneLine ? inOneLine(value) : value];
  });
  const entries = wanted.flatMap(([name, value]) => {
    const field = fields.get(name);
    const fault = field ? faultOf(field, value) : "does not exist";
    if (!field || fault) throw new Error(`The field "${name}" ${fault}. Nothing was changed.`);
    return field.widgets.map((widget): [string, Entry] => {
      if (field.record.type === "radio") return [widget.id, { value: optionOf(widget) === value }];
      return [
        widget.id,
        { value: savedValue(widget, value), ...(isMisdrawn(widget) && { isUndrawn: true }) },
      ];
    });
  });
  async function verify(written: PDFDocumentProxy): Promise<void> {
    const result = await readFields(written);
    const comparable = (value: unknown) => JSON.stringify([value].flat().toSorted());
    for (const [name, value] of wanted) {
      const field = result.get(name);
      if (comparable(field?.record.value) !== comparable(value)) {
        throw new Error(`The field "${name}" did not take its value. Nothing was changed.`);
      }
      const isPicture = field!.record.type === "text" && !field!.widgets[0]!.textContent;
      const missing = isPicture ? lettersWithoutFont(String(value)) : [];
      if (missing.length === 0) continue;
      throw new Error(
        `The field "${name}" would show empty boxes: this machine has no font for ${missing.join(" ")}. Nothing was changed.`,
      );
    }
  }
  return { changes: new Map(entries), verify };
}

/** A field of one line shows no breaks and tabs, so the words on both sides would run together. */
function inOneLine(value: string): string {
  return value.trim().replace(/[\t\n\v\f\r]+/g, " ");
}

function faultOf({ record, widgets }: Field, value: FieldValue): string | undefined {
  const { type, options, maxLength = Number.POSITIVE_INFINITY } = record;
  if (record.readOnly) return "is read-only";
  if (type === "checkbox") return typeof value === "boolean" ? undefined : "takes true or false";
  if (typeof value === "boolean" || (Array.isArray(value) && !Array.isArray(record.value))) {
    return "takes one text";
  }
  const isEmptied = type === "choice" && value === "";
  if (options && !isEmptied && ![value].flat().every((option) => options.includes(option))) {
    return `takes only ${options.map((option) => `"${option}"`).join(", ")}`;
  }
  if (value.length > maxLength) return `takes at most ${maxLength} characters`;
  return type === "text" && isUnreadable(String(value), widgets)
    ? `is too small for ${value.length} characters`
    : undefined;
}

const HIDDEN_OR_NOT_VIEWED = 0b100010;
/** Long texts are drawn in smaller letters. Nobody can read them below this size, in points. */
const LEAST_LETTER = { width: 0.8, height: 2 };

/** Whether a text would be seen, but nowhere in letters that people can read. */
function isUnreadable(text: string, widgets: Widget[]): boolean {
  const lengths = text.split(/\r\n?|\n/).map((line) => line.length * LEAST_LETTER.width);
  const places = widgets.filter(
    ({ annotationFlags, rect: [left = 0, bottom = 0, right = 0, top = 0] }) =>
      !(annotationFlags & HIDDEN_OR_NOT_VIEWED) && left < right && bottom < top,
  );
  const hasRoom = ({ rect, rotation = 0, multiLine }: Widget) => {
    const [left = 0, bottom = 0, right = 0, top = 0] = rect;
    const sides = [right - left, top - bottom] as const;
    const [width, height] = rotation % 180 === 0 ? sides : sides.toReversed();
    const lineCount = lengths.reduce((sum, length) => sum + (Math.ceil(length / width!) || 1), 0);
    return lineCount <= Math.max(multiLine ? height! / LEAST_LETTER.height : 1, 1);
  };
  return places.length > 0 && !places.some(hasRoom);
}

async function readFields(document: PDFDocumentProxy): Promise<Map<string, Field>> {
  const placed: { widget: Widget; pageIndex: number; rect: PageRect }[] = [];
  for await (const page of pagesOf(document)) {
    const annotations: Widget[] = await page.getAnnotations({ intent: "any" });
    for (const widget of annotations.filter(holdsValue)) {
      const rect = toPageRect(page, boxAround(widget.rect));
      placed.push({ widget, pageIndex: page.pageNumber - 1, rect });
    }
  }
  const groups = Map.groupBy(placed, ({ widget }) => widget.fieldName ?? "");
  return new Map(
    [...groups].map(([name, group]) => {
      const { widget, pageIndex, rect } = group[0]!;
      const widgets = group.map((member) => member.widget);
      const state = stateOf(widget, widgets);
      const isOnOnePage = group.every((member) => member.pageIndex === pageIndex);
      const record: FieldRecord = {
        name,
        ...state,
        pageIndex,
        rect,
        ...(state.type === "radio" &&
          isOnOnePage && {
            optionRects: state.options!.map(
              (option) => group.find((member) => optionOf(member.widget) === option)!.rect,
            ),
          }),
        ...(widget.alternativeText && { label: widget.alternativeText }),
        ...(widget.maxLen && { maxLength: widget.maxLen }),
        // Authors lock their totals, which then have to be entered here all the same.
        ...(isCalculated(widget) ? { calculated: true } : widget.readOnly && { readOnly: true }),
      };
      return [name, { record, widgets }];
    }),
  );
}

function isCalculated({ actions }: Widget): boolean {
  return Boolean(actions?.has("Calculate"));
}

function holdsValue({ fieldType, checkBox, radioButton }: Widget): boolean {
  return fieldType === "Tx" || fieldType === "Ch" || Boolean(checkBox || radioButton);
}

function stateOf(first: Widget, all: Widget[]): Pick<FieldRecord, "type" | "value" | "options"> {
  const values = [first.fieldValue ?? []].flat();
  if (first.fieldType === "Tx") return { type: "text", value: values[0] ?? "" };
  if (first.fieldType === "Ch") {
    const options = first.options ?? [];
    const shown = values.map(
      (value) => options.find(({ exportValue }) => exportValue === value)?.displayValue ?? value,
    );
    return {
      type: "choice",
      value: first.multiSelect ? shown : (shown[0] ?? ""),
      options: options.map(({ displayValue }) => displayValue),
    };
  }
  const options = [...new Set(all.map(optionOf))];
  const chosen = all.find((widget) => widget.fieldValue === optionOf(widget));
  // Checkboxes of one name but different values exclude each other, like radio buttons.
  if (first.checkBox && options.length === 1) return { type: "checkbox", value: Boolean(chosen) };
  return { type: "radio", value: chosen ? optionOf(chosen) : "", options };
}

/** The value as the file has it: a choice that shows "Loan" may be saved as "2". */
function savedValue({ options }: Widget, value: FieldValue): FieldValue {
  if (typeof value === "boolean") return value;
  const codeOf = (shown: string) =>
    options?.find(({ displayValue }) => displayValue === shown)?.exportValue ?? shown;
  return Array.isArray(value) ? value.map(codeOf) : codeOf(value);
}

function optionOf(widget: Widget): string {
  return (widget.radioButton ? widget.buttonValue : widget.exportValue) ?? "";
}
