// Bookmarks stay where they are when their text is removed, and then lie in a neighbouring paragraph.
import { bookmarkedParagraphs, bookmarkedPieces } from "../model/bookmarks.ts";
import { computedFieldsIn, paragraphsWithFields } from "../model/computed-fields.ts";
import { storyPartsOf } from "../model/parts.ts";
import { type Piece, plainTextOf } from "../model/pieces.ts";
import { allParagraphsOf, NOTE_REFERENCES } from "../model/stories.ts";
import type { PackageState } from "../package/package.ts";
import { descendants } from "../xml/tree.ts";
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
  const [old, now] = [before, after].map((state) => bookmarkedParagraphs(state, names)) as [
    ReturnType<typeof bookmarkedParagraphs>,
    ReturnType<typeof bookmarkedParagraphs>,
  ];
  const moved = [...now].filter(
    ([name, place]) =>
      old.has(name) &&
      old.get(name)!.key !== place.key &&
      bookmarkedPieces(place, name, true)?.length === 0,
  );
  // Unlike a clause that was emptied, a note isn't written anew in its place.
  const withoutNote = [...notes.difference(texts)].filter((name) => {
    const [was, is] = [old, now].map((places) => {
      const place = places.get(name);
      return place && bookmarkedPieces(place, name, true);
    });
    return was?.length === 1 && was.some(isNoteMark) && is && !is.some(isNoteMark);
  });
  if (moved.length + withoutNote.length === 0) return { state: after, lost: new Set<string>() };
  const left = new Set(allParagraphsOf(after).map(({ key }) => key));
  const earlier = new Map(allParagraphsOf(before).map((each) => [each.key, plainTextOf(each)]));
  // A paragraph that has taken in what was left of the other is what the reference means now, and so is a new one.
  const lost = new Set([
    ...withoutNote,
    ...moved.flatMap(([name, place]) => {
      const target = old.get(name)!;
      const text = earlier.get(place.key);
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

function isNoteMark({ element }: Piece): boolean {
  return NOTE_REFERENCES.has(element.name);
}
