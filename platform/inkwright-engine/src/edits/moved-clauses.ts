// A clause that is moved while changes are tracked stands in two places until somebody decides. Its bookmark marks the
// old one, and other programs remove it with that. So the new place has a bookmark of its own, and the references lead
// there by tracked changes, too.
import { bookmarkedParagraphs, newBookmark } from "../model/bookmarks.ts";
import {
  type ComputedField,
  computedFieldsIn,
  outerWrappers,
  paragraphsWithFields,
} from "../model/computed-fields.ts";
import { tablesOfContents } from "../model/contents-lines.ts";
import { REFERENCES } from "../model/fields.ts";
import { deletionOf, insertionOf, isInsertionMark, piecesOf } from "../model/pieces.ts";
import { allParagraphsOf } from "../model/stories.ts";
import type { PackageState } from "../package/package.ts";
import { cached, copyOf, type XmlElement } from "../xml/tree.ts";
import { bookmarkIdsFor, hiddenBookmarkName } from "./clause-references.ts";
import { beginEditing, type Editing } from "./editing.ts";
import { leavesAsField, leavesOfField, withLeaves } from "./leaves.ts";
import { followingRangesOf, isAll, placeFinder, withRangesAround } from "./moved-ranges.ts";
import { replaceElements, transformed } from "./rewrite.ts";
import { replaceContent } from "./text.ts";

/** A bookmark at the new place of a clause. */
interface Successor {
  readonly name: string;
  /** Who has moved the clause, and when. */
  readonly editing: Editing;
}

/** The document after an edit, in which the references to the clauses that it has moved are tracked changes. */
export function withReferencesFollowing(before: PackageState, after: PackageState): PackageState {
  const names = new Set(paragraphsWithReferences(after).flatMap(referencesIn).map(targetOf));
  const targets = new Set(bookmarkedParagraphs(after, names).values());
  if (!targets.values().some(isStruck)) return after;
  const old = new Map(allParagraphsOf(before).map((each) => [each.key, each]));
  const isNow = (each: XmlElement, is: typeof isStruck) => {
    const earlier = old.get(each.key);
    return is(each) && !(earlier && is(earlier));
  };
  const paragraphs = allParagraphsOf(after);
  const places = paragraphs.filter(isNew);
  const newPlaces = places.filter((each) => isNow(each, isNew));
  if (newPlaces.length === 0 && !targets.values().some((each) => isNow(each, isStruck)))
    return after;
  // Somebody may have rejected the change of a reference since its clause was moved.
  const placeOf = placeFinder(paragraphs.map(withoutInsertions), paragraphs, (each) => {
    if (!each || !isStruck(each)) return [];
    return isNow(each, isStruck) ? places : newPlaces;
  });
  const editing = beginEditing(after, null);
  const newId = bookmarkIdsFor(after, editing);
  const successors = new Map<string, Successor>();
  const marked = new Map<number, XmlElement>();
  for (const [index, clause] of paragraphs.entries()) {
    const place = targets.has(clause) ? placeOf(index) : undefined;
    if (!place) continue;
    const { attributes } = insertionOf(piecesOf(place).find(({ text }) => text !== "")!)!;
    const author = attributes["w:author"] ?? "";
    const date = attributes["w:date"] ?? editing.date;
    const ranges = followingRangesOf(withoutInsertions(clause)).flatMap(({ start, ...range }) => {
      const name = start.attributes["w:name"]?.toLowerCase() ?? "";
      if (!names.has(name)) return [];
      const id = newId();
      successors.set(name, { name: hiddenBookmarkName(id), editing: { ...editing, author, date } });
      const [own, end] = newBookmark(id, hiddenBookmarkName(id));
      return { ...range, start: own, ends: [end] };
    });
    marked.set(place.key, withRangesAround(marked.get(place.key) ?? place, ranges, editing));
  }
  if (successors.size === 0) return after;
  const state = replaceElements(after, marked);
  const following = paragraphsWithReferences(state).map((paragraph) => {
    // From the last one on, so that the places of the others stay.
    const changed = referencesIn(paragraph).reduceRight((current, field) => {
      const successor = successors.get(targetOf(field));
      return successor ? withSuccessor(current, field, successor) : current;
    }, paragraph);
    return [paragraph.key, changed] as const;
  });
  return replaceElements(state, new Map(following));
}

function isNew(paragraph: XmlElement): boolean {
  return isAll(paragraph, insertionOf);
}

/** Whether all that stood in a paragraph is deleted. What was written behind it may stand there now. */
function isStruck(paragraph: XmlElement): boolean {
  return isAll(withoutInsertions(paragraph), deletionOf);
}

/** What was written into a paragraph isn't part of the clause that it was. A new paragraph stays as it is. */
const withoutInsertions = cached((paragraph: XmlElement): XmlElement => {
  const texts = piecesOf(paragraph).filter(({ text }) => text !== "");
  if (!texts.some(insertionOf) || texts.every(insertionOf)) return paragraph;
  return transformed(paragraph, (each) => (isInsertionMark(each) ? [] : each));
});

/** Those with references, except for lines of contents, which programs make anew as a whole. */
function paragraphsWithReferences(state: PackageState): XmlElement[] {
  const lines = new Set(
    tablesOfContents(state).flatMap((table) => table.map((each) => each.paragraph)),
  );
  return paragraphsWithFields(state).filter((each) => !lines.has(each));
}

function referencesIn(paragraph: XmlElement): ComputedField[] {
  return computedFieldsIn(paragraph).filter(
    ({ instruction: { keyword, target }, isOpen, isDeleted, text }) =>
      REFERENCES.has(keyword) && target && isOpen && !isDeleted && text !== "",
  );
}

function targetOf({ instruction }: ComputedField): string {
  return instruction.target?.toLowerCase() ?? "";
}

/** The paragraph with a reference to another bookmark in place of this one. */
function withSuccessor(
  paragraph: XmlElement,
  field: ComputedField,
  { name, editing }: Successor,
): XmlElement {
  const pieces = piecesOf(paragraph);
  const { first, last, key, code, result } = field;
  const leaves = leavesOfField({ field, paragraph }, outerWrappers(pieces[first]!, key));
  const all = [...pieces.slice(0, first), ...leaves, ...pieces.slice(last + 1)];
  const range = { begin: pieces[first]!.begin, end: pieces[last]!.end };
  const ownCode = code.replace(/^(\s*\S+\s+["“”„]?)[^\s"“”„\\]+/, `$1${name}`);
  const content = leavesAsField(result, ownCode, pieces[first]!).map(({ run, ...leaf }) => {
    return { ...leaf, element: copyOf(leaf.element), origin: { run, wrappers: [] } };
  });
  return replaceContent(withLeaves(paragraph, all, editing), range, content, editing).paragraph;
}

/** The marks of references that follow a clause, if these marks decide on one of its places. */
export function marksOfFollowing(
  state: PackageState,
  marks: ReadonlySet<XmlElement>,
): XmlElement[] {
  const changes = paragraphsWithFields(state).flatMap((paragraph) => {
    const pieces = piecesOf(paragraph);
    return computedFieldsIn(paragraph).flatMap((old, index, fields) => {
      const field = fields[index + 1];
      const removal = deletionOf(pieces[old.first]!);
      if (!old.isDeleted || !removal || field?.first !== old.last + 1) return [];
      const insertion = insertionOf(pieces[field.first]!);
      // Somebody may have gone on writing there.
      if (!insertion || pieces[field.last + 1]?.wrappers.includes(insertion)) return [];
      return { from: targetOf(old), to: targetOf(field), changed: [removal, insertion] };
    });
  });
  const names = new Set(changes.flatMap(({ from, to }) => [from, to]));
  const clauses = bookmarkedParagraphs(state, names);
  return changes.flatMap(({ from, to, changed }) => {
    const [old, now] = [clauses.get(from), clauses.get(to)];
    if (!old || !isStruck(old) || (now && !isNew(now))) return [];
    const both = [piecesOf(old).map(deletionOf), now ? piecesOf(now).map(insertionOf) : []].flat();
    return both.some((mark) => mark && marks.has(mark)) ? changed : [];
  });
}
