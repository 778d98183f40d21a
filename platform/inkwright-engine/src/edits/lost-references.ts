// Bookmarks stay where they are when their text is removed, and then lie in a neighbouring paragraph.
import { bookmarkedParagraphs, bookmarkedPieces } from "../model/bookmarks.ts";
import { computedFieldsIn, paragraphsWithFields } from "../model/computed-fields.ts";
import { REPEATING_REFERENCES } from "../model/fields.ts";
import { storyPartsOf } from "../model/parts.ts";
import { plainTextOf } from "../model/pieces.ts";
import { allParagraphsOf, NOTE_REFERENCES } from "../model/stories.ts";
import type { PackageState } from "../package/package.ts";
import { descendants } from "../xml/tree.ts";
import { rangeMarkedBy, withoutRanges } from "./moved-ranges.ts";

/**
 * The names of the bookmarks whose paragraph or note an edit has removed, as far as references need them, and the
 * document without them. A reference would otherwise lead to the next clause.
 */
export function withoutLostTargets(before: PackageState, after: PackageState) {
  const references = paragraphsWithFields(after)
    .flatMap(computedFieldsIn)
    .flatMap(({ instruction: { keyword, target } }) =>
      REPEATING_REFERENCES.has(keyword) && target ? target.toLowerCase() : [],
    );
  const names = new Set(references);
  const [old, now] = [before, after].map((state) => bookmarkedParagraphs(state, names)) as [
    ReturnType<typeof bookmarkedParagraphs>,
    ReturnType<typeof bookmarkedParagraphs>,
  ];
  const emptied = [...now].filter(
    ([name, place]) => old.has(name) && bookmarkedPieces(place, name, true)?.length === 0,
  );
  const moved = emptied.filter(([name, place]) => old.get(name)!.key !== place.key);
  // Unlike a clause that was emptied, a note isn't written anew in its place.
  const withoutNote = emptied.flatMap(([name]) => {
    const [first, ...others] = bookmarkedPieces(old.get(name)!, name, true) ?? [];
    const wasNote = first && others.length === 0 && NOTE_REFERENCES.has(first.element.name);
    return wasNote ? name : [];
  });
  if (moved.length + withoutNote.length === 0) return { state: after, lost: new Set<string>() };
  const left = new Set(allParagraphsOf(after).map(({ key }) => key));
  const texts = new Map(allParagraphsOf(before).map((each) => [each.key, plainTextOf(each)]));
  // A paragraph that has taken in what was left of the other is what the reference means now, and so is a new one.
  const lost = new Set([
    ...withoutNote,
    ...moved.flatMap(([name, place]) => {
      const target = old.get(name)!;
      const text = texts.get(place.key);
      if (left.has(target.key) || text === undefined) return [];
      const marked = bookmarkedPieces(target, name)?.map((piece) => piece.text);
      const leftNothing = marked?.join("") === plainTextOf(target);
      return leftNothing || text === plainTextOf(place) ? name : [];
    }),
  ]);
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
