import type { PDFDocumentProxy } from "pdfjs-dist";
import { pagesOf } from "./documents.ts";
import type { Entry } from "./snapshot.ts";

/** What pdf.js tells of a field, with what `patches/pdfjs-dist.patch` adds to it. */
interface Widget {
  id: string;
  subtype: string;
  fieldType: string | null;
  fieldValue: string | string[] | null;
  password?: boolean;
  /** Whether a choice shows only what is chosen, and not its whole list. */
  combo?: boolean;
  options?: { exportValue: string; displayValue: string }[];
  /** The lines that the file's drawing of the field has. Unset if it has no drawing. */
  drawnText?: string[];
  /** The same in forms that don't leave the drawing to their readers. Unset if it has no lines. */
  textContent?: string[];
}

/**
 * Some forms leave the drawing of their fields to their readers, and most of these leave out letters. These entries
 * have pdf.js draw what the file doesn't show as it is, and tell readers to take the file's drawings from then on.
 * Everything else stays as its author has drawn it.
 */
export async function undrawnFields(document: PDFDocumentProxy): Promise<Map<string, Entry>> {
  const { info } = await document.getMetadata();
  if (!("LeavesFieldsToReaders" in info && info.LeavesFieldsToReaders)) return new Map();
  const undrawn = new Map<string, Entry>([["allFieldsDrawn", {}]]);
  for await (const page of pagesOf(document)) {
    for (const widget of (await page.getAnnotations({ intent: "any" })) as Widget[]) {
      if (widget.subtype !== "Widget" || widget.fieldType === "Sig" || isDrawn(widget)) continue;
      undrawn.set(widget.id, { isUndrawn: true });
    }
  }
  return undrawn;
}

/**
 * Whether others read something else than the value of a text or a choice. pdf.js draws no field that is given the
 * value it had.
 */
export function isMisdrawn(widget: Omit<Widget, "subtype">): boolean {
  const { fieldType, password, textContent = [], drawnText = textContent } = widget;
  return fieldType !== "Btn" && !password && !isDrawn({ ...widget, drawnText });
}

function isDrawn({
  fieldType,
  fieldValue,
  password,
  combo,
  options,
  drawnText,
}: Omit<Widget, "subtype">): boolean {
  if (!drawnText || fieldType === "Btn" || password) return Boolean(drawnText);
  // The text of a list doesn't tell which options are chosen.
  if (fieldType === "Ch" && !combo) return false;
  const values = [fieldValue ?? []].flat();
  const shown = values.map(
    (value) => options?.find(({ exportValue }) => exportValue === value)?.displayValue ?? value,
  );
  const [drawn, value] = [lettersOf(drawnText), lettersOf(shown)];
  return drawn === value || isSameAmount(drawn, value);
}

function lettersOf(lines: string[]): string {
  return lines
    .join("")
    .normalize("NFKC")
    .replace(/[\s\p{Cc}\p{Cf}]/gu, "");
}

/** Forms write amounts in their own way: "302.8" as "302,80", and "0.2" as "20 %". */
function isSameAmount(drawn: string, value: string): boolean {
  const amount = Number(value) * (drawn.includes("%") ? 100 : 1);
  const digits = drawn.replace(/\D/g, "");
  const [, sign = "", decimals = ""] = /\d([.,])(\d{1,9})\D*$/.exec(drawn) ?? [];
  // The last digits may also be a group of a whole number, as in "1.250" and "756.1234.5678.97".
  const isGroup = decimals.length === 3 || drawn.indexOf(sign) < drawn.lastIndexOf(sign);
  const counts = isGroup ? [0, decimals.length] : [decimals.length];
  const isNegative = /[-−(]/.test(drawn);
  return (
    value !== "" &&
    isNegative === amount < 0 &&
    counts.some((count) => Math.abs(amount).toFixed(count).replace(".", "") === digits)
  );
}
