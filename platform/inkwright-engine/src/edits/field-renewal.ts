// Word processors work out the results of fields when they open or print a file. Here they are written into the
// document, so that all that reads it finds them.
import {
  type ComputedField,
  computedFieldsIn,
  isClock,
  isDate,
  paragraphsWithFields,
} from "../model/computed-fields.ts";
import { fieldReader } from "../model/field-results.ts";
import { REPEATING_REFERENCES } from "../model/fields.ts";
import { changedResults } from "../model/formula-results.ts";
import { fieldPartOf, type Leaf, piecesOf } from "../model/pieces.ts";
import { type FormulaFinder, hasNamedBookmarks } from "../model/table-formulas.ts";
import type { PackageState } from "../package/package.ts";
import { childrenNamed, element, type XmlElement } from "../xml/tree.ts";
import { beginEditing } from "./editing.ts";
import { contentOfText, paragraphBuilder, withTexts } from "./leaves.ts";
import { replaceElements } from "./rewrite.ts";

/**
 * Which fields are renewed. The time of day is only in copies: a text that changes each minute would have changed
 * whenever somebody is about to edit what they have just read.
 */
export type Renewal = "dates" | "all" | "copy";

/** What a field reads now. */
interface Result {
  readonly field: ComputedField;
  readonly text: string;
  readonly paragraph: XmlElement;
}

/** What word processors write in place of a reference that leads nowhere. */
const LOST_REFERENCE = "Error! Reference source not found.";

/** How many tables may go on with each other's totals. In a circle they would never end, and only repeat them once. */
const MOST_REPEATED = 10;

/**
 * The document with what its fields read at this moment. That is never a tracked change. `lost` has the names of
 * bookmarks that have just been removed, in lower case.
 */
export function withFieldsRenewed(
  state: PackageState,
  renewal: Renewal = "all",
  lost: ReadonlySet<string> = new Set(),
): PackageState {
  const paragraphs = paragraphsWithFields(state);
  if (paragraphs.length === 0) return state;
  const read = fieldReader(state, new Date());
  const results = paragraphs.flatMap((paragraph) =>
    computedFieldsIn(paragraph).flatMap((field) => {
      if (renewal === "dates" && !isDate(field)) return [];
      if (renewal !== "copy" && isClock(field)) return [];
      const { keyword, target = "" } = field.instruction;
      const isLost =
        REPEATING_REFERENCES.has(keyword) &&
        field.isOpen &&
        !field.isDeleted &&
        lost.has(target.toLowerCase());
      const text = isLost ? LOST_REFERENCE : read(field, paragraph);
      return text === undefined || text === field.text ? [] : { field, text, paragraph };
    }),
  );
  return withResults(state, results);
}

/** The document after an edit, with what its formulas give now. */
export function withFormulasRenewed(state: PackageState, findEarlier: FormulaFinder): PackageState {
  const results = [...changedResults(state, findEarlier)].map(([{ field, paragraph }, text]) => ({
    field,
    text,
    paragraph,
  }));
  return withResults(state, results);
}

/**
 * The document with what its fields read once its formulas have been renewed, and what these make of that: a reference
 * repeats the total of one table in the next, whose total may be repeated elsewhere. Formulas also name a total by its
 * bookmark.
 */
export function withTotalsRepeated(
  after: PackageState,
  findEarlier: FormulaFinder,
  lost?: ReadonlySet<string>,
): PackageState {
  let state = after;
  for (let round = 0; round < MOST_REPEATED; round++) {
    const referring = withFieldsRenewed(state, "all", lost);
    if (referring === state && !hasNamedBookmarks(state)) return state;
    const calculated = withFormulasRenewed(referring, findEarlier);
    if (calculated === referring) return calculated;
    state = calculated;
  }
  return withFieldsRenewed(after, "all", lost);
}

function withResults(state: PackageState, all: readonly Result[]): PackageState {
  if (all.length === 0) return state;
  const build = paragraphBuilder(beginEditing(state, null));
  const renewed = new Map<number, XmlElement>();
  for (const [paragraph, results] of Map.groupBy(all, (each) => each.paragraph)) {
    const pieces = piecesOf(paragraph);
    const firstResults = new Map<Leaf, Leaf[]>(
      results
        .filter(({ field }) => field.result.length === 0)
        .map(({ field, text }) => [pieces[field.last]!, withFirstResult(pieces, field, text)]),
    );
    const leaves = withTexts(
      pieces,
      results.map(({ field, text }) => [field.result, text]),
    ).flatMap((leaf) => firstResults.get(leaf) ?? leaf);
    renewed.set(paragraph.key, build(paragraph, leaves));
  }
  return replaceElements(state, renewed);
}

/** The end of a field that has never had a result, with one before it. */
function withFirstResult(
  pieces: readonly Leaf[],
  { first, last }: ComputedField,
  text: string,
): Leaf[] {
  const end = pieces[last]!;
  const parts = pieces.slice(first, last + 1).map((piece) => fieldPartOf(piece.element));
  const needsSeparator = parts.at(-1) === "end" && !parts.includes("separate");
  const separator = { ...end, element: element("w:fldChar", { "w:fldCharType": "separate" }) };
  const run = element("w:r", undefined, childrenNamed(end.run ?? undefined, "w:rPr"));
  const result = contentOfText(text).map((content) => ({ ...end, ...content, run }));
  return [...(needsSeparator ? [separator] : []), ...result, end];
}
