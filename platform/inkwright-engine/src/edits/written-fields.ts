// A word processor overwrites the result of a field, and would show what somebody wrote there only until then.
import { paragraphsOf } from "../model/blocks.ts";
import {
  type ComputedField,
  computedFieldsIn,
  outerWrappers,
  paragraphsWithFields,
} from "../model/computed-fields.ts";
import { storyPartsOf } from "../model/parts.ts";
import { fieldPartOf, insertionOf, isFieldCode, piecesOf } from "../model/pieces.ts";
import { revisionsOf } from "../model/revisions.ts";
import type { PackageState } from "../package/package.ts";
import { cached, type XmlElement } from "../xml/tree.ts";
import type { Editing } from "./editing.ts";
import { type FieldPlace, leavesOfField, paragraphBuilder, withLeaves } from "./leaves.ts";
import { replaceElements } from "./rewrite.ts";
import { insertText, replaceContent } from "./text.ts";
import { CONTINUES, PRECEDES } from "./text-differences.ts";

/** A field as it was before an edit. */
interface Earlier extends FieldPlace {
  readonly field: ComputedField;
}

/**
 * Returns a function that tells whether an edit has corrected a total itself, also where a reference repeats it. Such a
 * field has to stay, or the total would stay the same when somebody changes its cells. `follow` gives what follows from
 * the edit without these corrections.
 */
export function rightTotalsIn(
  before: PackageState,
  after: PackageState,
  editing: Editing,
  follow: (restored: PackageState) => PackageState,
): (field: ComputedField) => boolean {
  const known = totalsIn(before);
  const isWritten = ([key, text]: [number, string]) => known.has(key) && known.get(key) !== text;
  if (!totalsIn(after).entries().some(isWritten)) return () => false;
  const given = totalsIn(
    follow(withWrittenFields(before, after, editing, ({ key }) => known.has(key))),
  );
  return ({ key, text }) => {
    const [old, right] = [known, given].map((each) => plainAmountIn(each.get(key) ?? ""));
    // Who only wants it written otherwise gets that.
    return right !== old && right === plainAmountIn(text);
  };
}

/** A text with "1500" in the place of "1,500.00", and "7.5" in that of "7.50". People write one or the other. */
function plainAmountIn(text: string): string {
  return text.replace(
    /(?<=\d)[.,'’ \u00a0\u202f](?=\d{3}(?!\d))|[.,]00(?!\d)|(?<=[.,]\d)0(?!\d)/g,
    "",
  );
}

/** What formulas and references read, by the keys of these fields. */
const totalsIn = cached(
  (state: PackageState): ReadonlyMap<number, string> =>
    new Map(
      paragraphsWithFields(state)
        .flatMap(computedFieldsIn)
        .filter(({ instruction: { keyword } }) => keyword === "=" || keyword === "ref")
        .map(({ key, text }) => [key, text]),
    ),
);

/**
 * The document after an edit, in which each field whose text was changed is plain text, or as it was if it `stays`. The
 * change is the author's, so rejecting it brings the field back.
 */
export function withWrittenFields(
  before: PackageState,
  after: PackageState,
  editing: Editing,
  stays: (field: ComputedField) => boolean = () => false,
): PackageState {
  const known = new Set(paragraphsWithFields(before));
  const changed = paragraphsWithFields(after).filter((paragraph) => !known.has(paragraph));
  if (changed.length === 0) return after;
  const fields = new Map<number, Earlier>();
  for (const paragraph of known)
    for (const field of computedFieldsIn(paragraph)) fields.set(field.key, { field, paragraph });
  const written = new Map<number, XmlElement>();
  for (const paragraph of changed) {
    // From the last one on, so that the places of the others stay.
    const plain = computedFieldsIn(paragraph).reduceRight((current, field) => {
      const earlier = fields.get(field.key);
      const isWritten =
        earlier && !earlier.field.isDeleted && !field.isDeleted && isRewritten(earlier, field);
      if (!isWritten) return current;
      const write = stays(field) ? withEarlierField : withPlainField;
      return write(current, field.key, earlier, editing);
    }, paragraph);
    if (plain !== paragraph) written.set(paragraph.key, plain);
  }
  return written.size > 0 ? replaceElements(after, written) : after;
}

/**
 * The document with plain text in place of each field that the edit has split into several paragraphs. While
 * changes are tracked it stays, because rejecting them makes it whole again.
 */
export function withoutTornFields(
  before: PackageState,
  after: PackageState,
  editing: Editing,
): PackageState {
  if (editing.author !== null) return after;
  const kept = new Set(
    paragraphsWithFields(after)
      .flatMap(computedFieldsIn)
      .map(({ key }) => key),
  );
  const lost = new Set(
    paragraphsWithFields(before)
      .flatMap(computedFieldsIn)
      .flatMap(({ key }) => (kept.has(key) ? [] : key)),
  );
  // Rejecting a change may part again what had joined.
  if (lost.size === 0 || revisionsOf(after).length < revisionsOf(before).length) return after;
  const build = paragraphBuilder(editing);
  const open: boolean[] = [];
  const rebuilt = new Map<number, XmlElement>();
  const old = new Set(storyPartsOf(before).flatMap(({ root }) => paragraphsOf(root)));
  for (const paragraph of storyPartsOf(after).flatMap(({ root }) => paragraphsOf(root))) {
    if (old.has(paragraph)) continue;
    const pieces = piecesOf(paragraph);
    const rest = pieces.filter(({ element: each }) => {
      const part = fieldPartOf(each);
      if (part === "begin") open.push(lost.has(each.key));
      const isTorn = open.at(-1) === true;
      if (part === "end") open.pop();
      return !(isTorn && (part || isFieldCode(each)));
    });
    if (rest.length < pieces.length) rebuilt.set(paragraph.key, build(paragraph, rest));
  }
  return rebuilt.size > 0 ? replaceElements(after, rebuilt) : after;
}

/** Rejecting another program's tracked change of a result only brings back what that was. */
function isRewritten({ field, paragraph }: Earlier, { text }: ComputedField): boolean {
  if (text === field.text) return false;
  const pieces = piecesOf(paragraph).slice(field.first, field.last + 1);
  const original = pieces.filter((piece) => insertionOf(piece) === insertionOf(pieces[0]!));
  return text !== original.map((piece) => piece.text).join("");
}

function withEarlierField(
  paragraph: XmlElement,
  key: number,
  earlier: Earlier,
  editing: Editing,
): XmlElement {
  const pieces = piecesOf(paragraph);
  const { first, last } = computedFieldsIn(paragraph).find((field) => field.key === key)!;
  const old = leavesOfField(earlier, outerWrappers(pieces[first]!, key));
  return withLeaves(
    paragraph,
    [...pieces.slice(0, first), ...old, ...pieces.slice(last + 1)],
    editing,
  );
}

/** The paragraph with the field as it was, and then the change made again outside it. */
function withPlainField(
  paragraph: XmlElement,
  key: number,
  earlier: Earlier,
  editing: Editing,
): XmlElement {
  const restored = withEarlierField(paragraph, key, earlier, editing);
  const { first, result, text } = computedFieldsIn(paragraph).find((field) => field.key === key)!;
  const { begin } = piecesOf(paragraph)[first]!;
  const length = leavesOfField(earlier, []).reduce((sum, leaf) => sum + leaf.text.length, 0);
  const range = { begin, end: begin + length };
  const at = text.indexOf(earlier.field.text);
  const [before, after] = [text.slice(0, at), text.slice(at + earlier.field.text.length)];
  if (at >= 0 && !PRECEDES.test(before) && !CONTINUES.test(after)) {
    const longer = insertText(restored, { offset: range.end, side: "after" }, after, editing);
    return insertText(longer.paragraph, { offset: begin, side: "before" }, before, editing)
      .paragraph;
  }
  const content = result.map((piece) => ({ ...piece, origin: { run: piece.run, wrappers: [] } }));
  return replaceContent(restored, range, content, editing).paragraph;
}
