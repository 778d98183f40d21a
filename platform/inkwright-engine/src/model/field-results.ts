import type { PackageState } from "../package/package.ts";
import { cached, child, type XmlElement } from "../xml/tree.ts";
import { blocksOf, paragraphsOf, shownParagraphsIn } from "./blocks.ts";
import { bookmarkedParagraphs, bookmarkedPieces } from "./bookmarks.ts";
import { type ComputedField, computedFieldsIn, paragraphsWithFields } from "./computed-fields.ts";
import { headingTextOf } from "./contents-lines.ts";
import { dateByPicture } from "./date-pictures.ts";
import {
  hasKnownFormat,
  numberFormatIn,
  repeatedTitle,
  withLettersOf,
} from "./field-instructions.ts";
import { valueIn } from "./layers.ts";
import { lookOf, runLayers } from "./look.ts";
import { noteNumbersOf } from "./note-numbers.ts";
import { formatNumber } from "./number-formats.ts";
import { bodyOf } from "./parts.ts";
import { piecesOf } from "./pieces.ts";
import { type NumberScope, referenceNumbers } from "./reference-numbers.ts";
import { NOTE_REFERENCES } from "./stories.ts";
import { headingLevelOf, styleIdOf, styleReferredTo, styleSheetOf } from "./styles.ts";

/** What a field reads now; nothing if that can't be told, and it stays as it is. */
export type FieldReader = (field: ComputedField, paragraph: XmlElement) => string | undefined;

/** The switches that make a reference state a number. */
const NUMBER_SWITCHES = new Map<string, NumberScope>([
  ["n", "own"],
  ["w", "full"],
  ["r", "relative"],
]);

/** The switches that leave a reference one to a text or a number. */
const PLAIN_SWITCHES = new Set(["h", "*", ...NUMBER_SWITCHES.keys()]);

/** The switches that only concern the look of a note's number, and its link. */
const NOTE_SWITCHES = new Set(["f", "h", "*"]);

/** References can repeat texts in which references repeat others. A hostile file could make that endless. */
const MOST_NESTED = 20;
const LONGEST_RESULT = 2000;

/** How long all results may be together. A small file could otherwise become one that is too large to be read. */
const MOST_TEXT = 2_000_000;

/** Works out the fields of a document, for this moment. */
export function fieldReader(state: PackageState, now: Date): FieldReader {
  const paragraphs = paragraphsWithFields(state);
  const counts = once(() => countedCaptions(state, paragraphs));
  const bookmarks = once(() => bookmarkedParagraphs(state, new Set(targetsIn(paragraphs))));
  const numbers = once(() => referenceNumbers(state, new Set(paragraphs)));
  const notes = once(() => noteNumbersOf(state));
  const titles = once(() => repeatedTitles(state, paragraphs));
  /** The references that are being worked out, because one may repeat a text in which it stands itself. */
  const pending = new Set<ComputedField>();
  const known = new Map<ComputedField, string | undefined>();
  const texts = new Map<string, string | undefined>();
  let textLeft = MOST_TEXT;

  function dateIn({ instruction, first, result }: ComputedField, paragraph: XmlElement) {
    const { switches, keyword } = instruction;
    // Other calendars.
    if (["h", "s", "u"].some((name) => switches.has(name))) return undefined;
    const { run } = result[0] ?? piecesOf(paragraph)[first]!;
    const layers = runLayers(lookOf(state), paragraph, child(run, "w:rPr"));
    const picture = switches.get("@")?.join(" ");
    return dateByPicture(now, picture, valueIn(layers, "w:lang"), keyword === "time");
  }

  function referenceIn({ instruction }: ComputedField, place: XmlElement): string | undefined {
    const { target, switches } = instruction;
    const name = target?.toLowerCase();
    const paragraph = name && bookmarks().get(name);
    if (!paragraph || ![...switches.keys()].every((each) => PLAIN_SWITCHES.has(each)))
      return undefined;
    const scope = [...NUMBER_SWITCHES].find(([letter]) => switches.has(letter))?.[1];
    if (scope) return numbers()(paragraph, scope, place);
    if (!texts.has(name)) texts.set(name, textOf(name, paragraph));
    return texts.get(name) || undefined;
  }

  /** What a bookmark marks in its paragraph but for notes, with what the fields in it read now. */
  function textOf(name: string, paragraph: XmlElement): string | undefined {
    const pieces = bookmarkedPieces(paragraph, name)?.filter(
      ({ element }) => !NOTE_REFERENCES.has(element.name),
    );
    if (!pieces?.every(({ type }) => type === "text" || type === "tab")) return undefined;
    const fields = fieldsByPiece(paragraph);
    let text = "";
    for (const piece of pieces) {
      const field = fields.get(piece);
      if (!field) text += piece.text;
      else if (field.result[0] === piece) text += read(field, paragraph) ?? field.text;
    }
    return text;
  }

  /** The number of the note whose mark is bookmarked. A note with a mark of its own has none. */
  function noteNumberIn({ instruction: { target, switches } }: ComputedField): string | undefined {
    const name = target?.toLowerCase();
    const paragraph = name && bookmarks().get(name);
    if (!paragraph || ![...switches.keys()].every((each) => NOTE_SWITCHES.has(each)))
      return undefined;
    const marks = bookmarkedPieces(paragraph, name, true) ?? [];
    return marks.map(({ element }) => notes().get(element)).find(Boolean);
  }

  /** The title of the chapter, or its number. */
  function titleIn(field: ComputedField, place: XmlElement): string | undefined {
    const title = titles().get(field);
    const label = title && numbers()(title, "own", place);
    return title && repeatedTitle(field.instruction, headingTextOf(title), label);
  }

  function resultOf(field: ComputedField, paragraph: XmlElement): string | undefined {
    switch (field.instruction.keyword) {
      case "ref":
        return referenceIn(field, paragraph);
      case "noteref":
        return noteNumberIn(field);
      case "seq":
        return counts().get(field);
      case "styleref":
        return titleIn(field, paragraph) || undefined;
      case "date":
      case "time":
        return dateIn(field, paragraph);
      default:
        return undefined;
    }
  }

  function read(field: ComputedField, paragraph: XmlElement): string | undefined {
    if (known.has(field)) return known.get(field);
    if (!field.isOpen || field.isDeleted) return undefined;
    if (pending.has(field) || pending.size === MOST_NESTED) return undefined;
    pending.add(field);
    const result = resultOf(field, paragraph);
    pending.delete(field);
    const isUsable = result !== undefined && result.length <= Math.min(LONGEST_RESULT, textLeft);
    const text = isUsable ? withLettersOf(field.instruction, result) : undefined;
    textLeft -= text?.length ?? 0;
    known.set(field, text);
    return text;
  }

  return read;
}

const fieldsByPiece = cached(
  (paragraph: XmlElement) =>
    new Map(
      computedFieldsIn(paragraph).flatMap((field) =>
        field.result.map((piece) => [piece, field] as const),
      ),
    ),
);

/** The numbers of captions and the like, each counted under its name. */
function countedCaptions(state: PackageState, paragraphs: readonly XmlElement[]) {
  const counts = new Map<string, { number: number; chapter: number | undefined }>();
  const numbers = new Map<ComputedField, string>();
  const chapters = once(() => chaptersOf(state, new Set(paragraphs)));
  /** The last heading of each level. Text boxes are in the chapter of the paragraph before them. */
  let headings: readonly number[] = [];
  for (const paragraph of paragraphs) {
    for (const field of computedFieldsIn(paragraph)) {
      const { keyword, target, switches, hasMoreTargets } = field.instruction;
      // With a bookmark behind the name, it repeats the number that stands there.
      if (keyword !== "seq" || !target || hasMoreTargets) continue;
      const name = target.toLowerCase();
      const level = Number(switches.get("s")?.[0]);
      if (level) headings = chapters().get(paragraph) ?? headings;
      const chapter = level ? Math.max(-1, ...headings.slice(0, level)) : undefined;
      const last = counts.get(name);
      const before = last && last.chapter === chapter ? last.number : 0;
      const start = Number(switches.get("r")?.[0] ?? Number.NaN);
      const next = switches.has("c") ? before : before + 1;
      const number = Number.isSafeInteger(start) ? start : next;
      counts.set(name, { number, chapter });
      if (!switches.has("h") && hasKnownFormat(field.instruction))
        numbers.set(field, formatNumber(number, numberFormatIn(field.instruction) ?? "decimal"));
    }
  }
  return numbers;
}

/** For each of these paragraphs, the places of the last headings before it, by their level. */
function chaptersOf(state: PackageState, wanted: ReadonlySet<XmlElement>) {
  const styles = styleSheetOf(state);
  const chapters = new Map<XmlElement, readonly number[]>();
  const headings: number[] = Array(9).fill(-1);
  paragraphsOf(bodyOf(state)).forEach((paragraph, index) => {
    const level = headingLevelOf(styles, paragraph);
    if (level) headings[level - 1] = index;
    if (wanted.has(paragraph)) chapters.set(paragraph, headings.slice());
  });
  return chapters;
}

/** What references to styles repeat: the last paragraph in that style before them, or else the first one. */
function repeatedTitles(state: PackageState, paragraphs: readonly XmlElement[]) {
  const styles = styleSheetOf(state);
  const wanted = new Set(paragraphs);
  const first = new Map<string, XmlElement>();
  const last = new Map<string, XmlElement>();
  const found: { field: ComputedField; style: string; title: XmlElement | undefined }[] = [];
  for (const paragraph of shownParagraphsIn(blocksOf(bodyOf(state)))) {
    for (const field of wanted.has(paragraph) ? computedFieldsIn(paragraph) : []) {
      const { keyword, target = "" } = field.instruction;
      const style = keyword === "styleref" ? styleReferredTo(styles, target)?.id : undefined;
      if (style) found.push({ field, style, title: last.get(style) });
    }
    const own = styleIdOf(paragraph);
    if (!own) continue;
    if (!first.has(own)) first.set(own, paragraph);
    last.set(own, paragraph);
  }
  return new Map(found.map(({ field, style, title }) => [field, title ?? first.get(style)]));
}

function targetsIn(paragraphs: readonly XmlElement[]): string[] {
  return paragraphs
    .flatMap(computedFieldsIn)
    .flatMap(({ instruction: { target } }) => target?.toLowerCase() ?? []);
}

function once<Value extends object>(compute: () => Value): () => Value {
  let value: Value | undefined;
  return () => {
    value ??= compute();
    return value;
  };
}
