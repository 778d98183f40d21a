// Bookmarks stay where they are when their text is removed, and then lie in a neighbouring paragraph.
import { bookmarkedParagraphs, bookmarkedPieces, holdsBookmark } from "../model/bookmarks.ts";
import { computedFieldsIn, paragraphsWithFields } from "../model/computed-fields.ts";
import { storyPartsOf } from "../model/parts.ts";
import type { Piece } from "../model/pieces.ts";
import { NOTE_REFERENCES, paragraphKeysOf } from "../model/stories.ts";
import type { PackageState } from "../package/package.ts";
import { descendants, type XmlElement } from "../xml/tree.ts";
import { rangeMarkedBy, withoutRanges } from "./moved-ranges.ts";

/**
 * The names of the bookmarks whose paragraph or note an edit has removed, as far as references need them, and the
 * document without them. A reference would otherwise lead to the next clause.
 */
export function withoutLostTargets(before: PackageState, after: PackageState) {
  const references = paragraphsWithFields(after).flatMap(computedFieldsIn);
  const targetsOf = (kind: string) =>
    new Set(
      references.flatMap(({ instruction: { keyword, target } }) =>
        keyword === kind && target ? target.toLowerCase() : [],
      ),
    );
  const [texts, notes] = [targetsOf("ref"), targetsOf("noteref")];
  const names = texts.union(notes);
  const now = bookmarkedParagraphs(after, names);
  const isLost = (name: string, target: XmlElement) => {
    const place = now.get(name);
    // Before a table, no paragraph takes in the bookmarks of a removed one.
    if (!place || !holdsBookmark(place, name)) return holdsBookmark(target, name);
    const [was, is] = [target, place].map((each) => bookmarkedPieces(each, name, true));
    // Unlike a clause that was emptied, a note isn't written anew in its place.
    if (!texts.has(name) && was?.some(isNoteMark) && is) return !is.some(isNoteMark);
    // A paragraph that was written in the place of another one is what the reference means now.
    const isEmptyElsewhere = place.key !== target.key && is?.length === 0;
    return (
      isEmptyElsewhere &&
      !paragraphKeysOf(after).has(target.key) &&
      paragraphKeysOf(before).has(place.key)
    );
  };
  const lost = new Set(
    [...bookmarkedParagraphs(before, names)].flatMap(([name, target]) =>
      isLost(name, target) ? name : [],
    ),
  );
  if (lost.size === 0) return { state: after, lost };
  const state = storyPartsOf(after).reduce((current, { name, root }) => {
    const bookmarks = descendants(
      root,
      ({ name: kind, attributes }) =>
        kind === "w:bookmarkStart" && lost.has((attributes["w:name"] ?? "").toLowerCase()),
    );
    return withoutRanges(current, name, new Set(bookmarks.map(rangeMarkedBy)));
  }, after);
  return { state, lost };
}

function isNoteMark({ element }: Piece): boolean {
  return NOTE_REFERENCES.has(element.name);
}
