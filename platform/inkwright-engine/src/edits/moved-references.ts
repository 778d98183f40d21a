// An edit that moves words removes them at one place and writes them at another. References and links go along, or what
// was a reference would be left as text that nothing updates.
import { REFERENCES } from "@kyr/node-kit/prose.ts";
import { isComputed } from "../model/computed-fields.ts";
import { instructionIn } from "../model/field-instructions.ts";
import { CITATIONS, fieldsIn } from "../model/fields.ts";
import {
  deletionOf,
  fieldPartOf,
  isInsertionMark,
  isLink,
  type Leaf,
  type Piece,
  piecesOf,
  type TextRange,
} from "../model/pieces.ts";
import { updateProperties } from "../model/properties.ts";
import { allParagraphsOf } from "../model/stories.ts";
import type { PackageState } from "../package/package.ts";
import { originsOf } from "../xml/origins.ts";
import { cached, child, copyOf, element, without, type XmlElement } from "../xml/tree.ts";
import { isMarker } from "./deletions.ts";
import type { Editing } from "./editing.ts";
import { untrackedProperties } from "./formatting.ts";
import { leavesOfField, partsOf, withLeaves } from "./leaves.ts";
import { replaceElements } from "./rewrite.ts";
import { LINK_LOOK } from "./text.ts";
import { CONTINUES, isAddress, PRECEDES, tokensOf } from "./text-differences.ts";

/** A reference or link as it stands in a paragraph. */
interface Reference {
  /** The key of the element that holds it, or with which it begins. */
  readonly key: number;
  readonly text: string;
  readonly front: Front | undefined;
  /** The word in front of the list that it stands in, such as "clauses" for both in "clauses 3 and 5". */
  readonly listFront: Front | undefined;
  /** The same for all that lead to the same place. */
  readonly target: string;
  /** The element around it, if it is a link that has one. */
  readonly link: XmlElement | undefined;
  /** Whether it looks like a link wherever it stands. */
  readonly keepsLook: boolean;
  leaves(): readonly Leaf[];
}

/** The word in front of a place, such as "clause", and the signs between them. */
interface Front {
  readonly word: string;
  readonly gap: string;
}

/** The references that new text becomes, by the offsets where it begins and ends. */
type Places = Map<number, { readonly end: number; readonly reference: Reference }>;

/**
 * The document after an edit, in which each reference and link that the edit removed stands where it wrote the same text
 * anew in the same paragraph. Where several could be meant, the text stays text.
 */
export function withReferencesMoved(
  before: PackageState,
  after: PackageState,
  editing: Editing,
): PackageState {
  const old = new Map(allParagraphsOf(before).map((paragraph) => [paragraph.key, paragraph]));
  const moved = new Map<number, XmlElement>();
  for (const paragraph of allParagraphsOf(after)) {
    const original = old.get(paragraph.key);
    if (!original || original === paragraph) continue;
    const lost = lostReferences(original, paragraph);
    const places = lost.length > 0 ? placesFor(lost, original, paragraph) : undefined;
    if (places?.size) moved.set(paragraph.key, withReferencesAt(paragraph, places, editing));
  }
  return moved.size > 0 ? replaceElements(after, moved) : after;
}

/** The references that have nothing left of their text. A link may hold other words by now. */
function lostReferences(old: XmlElement, now: XmlElement): Reference[] {
  const references = referencesIn(old);
  if (references.length === 0) return [];
  const left = new Set<number>();
  const newIn = newTextIn(old);
  for (const piece of piecesOf(now)) {
    if (deletionOf(piece)) continue;
    left.add(piece.element.key);
    const [stretch] = piece.wrappers.length > 0 ? newIn(piece) : [];
    const isNew = stretch?.begin === piece.begin && stretch.end === piece.end;
    if (piece.text !== "" && !isNew) for (const { key } of piece.wrappers) left.add(key);
  }
  return references.filter(({ key }) => !left.has(key));
}

/** The references and links of a paragraph that show text. What lies in another one is a part of that. */
const referencesIn = cached((paragraph: XmlElement): readonly Reference[] => {
  const pieces = piecesOf(paragraph);
  const fields = new Map(fieldsIn(paragraph).map((field) => [field.first.piece, field]));
  const found: Reference[] = [];
  let shown = "";
  for (let first = 0, next = 1; first < pieces.length; first = next++) {
    const link = pieces[first]!.wrappers.find(isLink);
    const field = link ? undefined : fields.get(first);
    while (link && pieces[next]?.wrappers.includes(link)) next++;
    if (field?.last) next = field.last.piece + 1;
    const own = pieces.slice(first, next).filter((piece) => !deletionOf(piece));
    const text = own.map((piece) => piece.text).join("");
    const before = shown;
    shown = (shown + text).slice(-LONGEST_FRONT);
    const isText = own.every(({ type }) => type === null || type === "text" || type === "tab");
    if (!(link || field?.last) || text.trim() === "" || !isText) continue;
    const fronts = { front: frontOf(before), listFront: frontOf(before.replace(LISTED, "")) };
    if (link) {
      const target = JSON.stringify(link.attributes);
      const leaves = () => own;
      found.push({ key: link.key, text, ...fronts, target, link, keepsLook: true, leaves });
    } else if (field?.last) {
      const instruction = instructionIn(field.code);
      const { keyword } = instruction;
      const keepsLook = keyword === "hyperlink";
      const isReference = keepsLook || CITATIONS.has(keyword) || isComputed(instruction);
      // A formula belongs to its cell, and the field of a form to its name.
      if (!isReference || keyword === "=") continue;
      const { key } = field.opening;
      const place = { field: { key, first, last: next - 1 }, paragraph };
      const leaves = () => leavesOfField(place, []);
      found.push({ key, text, ...fronts, target: field.code.trim(), link, keepsLook, leaves });
    }
  }
  return found;
});

/** How much of the text before a place is read for the word in front of it. */
const LONGEST_FRONT = 60;
const FRONT = /([\p{L}\p{M}]+|§+)([^\p{L}§]*)$/u;

/** Matches the numbers of a list before its last one, such as "1.2, 1.3 and ". */
const LISTED = /(?:(?<![\p{N}.])\p{N}[^\s,;/–-]*(?:\s*[,;/–-]\s*|,?\s+\p{Ll}{1,3}\s+))+$/u;

function frontOf(text: string): Front | undefined {
  const [, word, gap] = FRONT.exec(text) ?? [];
  return word ? { word: word.toLowerCase(), gap: gap!.replace(/\s+/g, " ") } : undefined;
}

/** Whether the same word stands in front of two places, maybe once as a plural. */
function isSameFront(a: Front | undefined, b: Front | undefined): boolean {
  if (!a || !b || a.gap !== b.gap) return false;
  return a.word.startsWith(b.word) || b.word.startsWith(a.word);
}

/** Matches what a number may count, behind other numbers and brackets, such as the "days" of "3 (three) days". */
const COUNTED = /^(?:\([^)]*\)|[\s/–-]|,(?=\s*\p{N})|\p{N})*[\p{L}\p{M}\p{Sc}%‰°]/u;

/** Whether a number behind a word names a place, whatever follows it. */
function namesPlace(front: Front | undefined): boolean {
  return front !== undefined && `${front.word}${front.gap}1`.replace(REFERENCES, "") === "";
}

/** Whether a text means the same wherever it stands. A mere number may be an amount, and a single word just a word. */
function isTelling(text: string): boolean {
  return isAddress(text) || (/\p{L}{2}/u.test(text) && /[\p{L}\p{N}]\s+[\p{L}\p{N}]/u.test(text));
}

/** Where the new text of a paragraph reads as its lost references did. */
function placesFor(lost: readonly Reference[], old: XmlElement, now: XmlElement): Places {
  const waiting = Map.groupBy(lost, ({ text }) => text);
  /** How long the texts are that begin with a word, the longest first. */
  const lengths = new Map<string, Set<number>>();
  for (const text of [...waiting.keys()].toSorted((a, b) => b.length - a.length)) {
    const word = tokensOf(text)[0]!;
    lengths.set(word, (lengths.get(word) ?? new Set()).add(text.length));
  }
  const pieces = piecesOf(now);
  const live = pieces.map((piece) => (deletionOf(piece) ? "" : piece.text)).join("");
  const places: Places = new Map();
  const lists = new Set(
    referencesIn(old).flatMap(({ front, listFront }) =>
      isSameFront(front, listFront) ? [] : listFront?.word,
    ),
  );

  /** The reference whose text stands at a place of the live text. */
  function referenceAt(begin: number, end: number): Reference | undefined {
    const same = waiting.get(live.slice(begin, end));
    if (!same || CONTINUES.test(live.slice(end, end + 2))) return undefined;
    if (PRECEDES.test(live.slice(Math.max(0, begin - 2), begin))) return undefined;
    const text = live.slice(Math.max(0, begin - LONGEST_FRONT), begin);
    const [front, listFront] = [frontOf(text), frontOf(text.replace(LISTED, ""))];
    const near = same.filter((each) => isSameFront(each.front, front));
    const likely =
      near.length === 0 && lists.has(listFront?.word)
        ? same.filter((each) => isSameFront(each.listFront, listFront))
        : near;
    const isSure = isTelling(same[0]!.text);
    // In "clauses 3 and 5 apply" both are places, but not in "under clause 3, 5 days later".
    const isNamed = namesPlace(front) || (/\p{L}\s$/u.test(text) && namesPlace(listFront));
    if (!isSure && !isNamed && COUNTED.test(live.slice(end, end + LONGEST_FRONT))) return undefined;
    const [first, ...others] = likely.length > 0 || !isSure ? likely : same;
    if (!first || others.some(({ target }) => target !== first.target)) return undefined;
    const rest = same.filter((each) => each !== first);
    if (rest.length > 0) waiting.set(first.text, rest);
    else waiting.delete(first.text);
    return first;
  }

  let [at, depth] = [0, 0];
  const newIn = newTextIn(old);
  const links = new Set(lost.flatMap(({ key, link }) => (link ? key : [])));
  const isOpen = (wrapper: XmlElement) => isInsertionMark(wrapper) || links.has(wrapper.key);
  for (const piece of pieces) {
    const part = fieldPartOf(piece.element);
    if (part === "begin") depth++;
    if (part === "end") depth--;
    if (deletionOf(piece)) continue;
    const offset = piece.begin - at;
    at += piece.text.length;
    if (depth > 0 || piece.type !== "text" || !piece.wrappers.every(isOpen)) continue;
    for (const stretch of newIn(piece)) {
      let begin = stretch.begin - offset;
      let free = begin;
      for (const word of tokensOf(
        piece.text.slice(stretch.begin - piece.begin, stretch.end - piece.begin),
      )) {
        for (const length of begin < free ? [] : (lengths.get(word) ?? [])) {
          const end = begin + length;
          const reference = end + offset <= stretch.end ? referenceAt(begin, end) : undefined;
          if (!reference) continue;
          places.set(begin + offset, { end: end + offset, reference });
          free = end;
          break;
        }
        begin += word.length;
      }
    }
  }
  return places;
}

/** Finds the stretches of a piece that were not in the old paragraph. */
function newTextIn(old: XmlElement): (piece: Piece) => TextRange[] {
  const known = new Set(
    piecesOf(old).flatMap((piece) => originsOf(piece.element, piece.text).map(({ key }) => key)),
  );
  return (piece) => {
    const stretches: TextRange[] = [];
    let begin = piece.begin;
    for (const { key, length } of originsOf(piece.element, piece.text)) {
      const last = stretches.at(-1);
      const end = begin + length;
      if (!known.has(key) && last?.end === begin) last.end = end;
      else if (!known.has(key)) stretches.push({ begin, end });
      begin = end;
    }
    return stretches;
  };
}

/** The paragraph with references at these places. Other words that their links hold by now, or held, leave those. */
function withReferencesAt(paragraph: XmlElement, places: Places, editing: Editing): XmlElement {
  const offsets = [...places].flatMap(([begin, { end }]) => [begin, end]);
  const left = new Set([...places.values()].map(({ reference }) => reference.key));
  const plain = cached((run: XmlElement) =>
    updateProperties(run, "w:rPr", (properties) => without(properties, ...LINK_LOOK)),
  );
  let next = 0;
  const leaves = piecesOf(paragraph).flatMap((piece): readonly Leaf[] => {
    const first = next;
    while (offsets[next]! < piece.end) next += 2;
    const isIn = (link: XmlElement) => isLink(link) && (next > first || left.has(link.key));
    const outside =
      !deletionOf(piece) && piece.run && piece.wrappers.some(isIn)
        ? {
            ...piece,
            run: plain(piece.run),
            wrappers: piece.wrappers.filter((each) => !isIn(each)),
          }
        : piece;
    if (next === first) return [outside];
    let at = piece.begin;
    return partsOf(outside, offsets.slice(first, next)).flatMap((part) => {
      const place = places.get(at);
      at += part.text.length;
      return place ? leavesAt(part, place.reference) : part;
    });
  });
  return withLeaves(paragraph, leaves, editing);
}

/** A copy of a reference in place of its text. What marks places in it has names of its own, so that stays behind. */
function leavesAt({ run, wrappers }: Leaf, { link, keepsLook, leaves }: Reference): Leaf[] {
  const around = link ? [element(link.name, link.attributes), ...wrappers] : wrappers;
  const likeIt = cached((old: XmlElement) =>
    element("w:r", undefined, [untrackedProperties(child(old, "w:rPr"))]),
  );
  return leaves().flatMap((leaf) =>
    !leaf.run || deletionOf(leaf) || isMarker(leaf.element)
      ? []
      : {
          ...leaf,
          element: copyOf(leaf.element),
          run: keepsLook ? likeIt(leaf.run) : run,
          wrappers: around,
        },
  );
}
