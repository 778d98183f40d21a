// Where a new paragraph belongs in the numbering of a document, automatic or typed. One rule holds for both:
// it goes on from the paragraph whose number comes before its own, and looks like it.
import { BULLETS, isRunningText } from "@kyr/node-kit/prose.ts";
import { type TypedNumber, typedNumberIn } from "@kyr/node-kit/typed-numbers.ts";
import { isGone, mapWithin } from "../edits/blocks.ts";
import { isTitle } from "../edits/look.ts";
import { updateElement } from "../edits/rewrite.ts";
import { blocksOf } from "../model/blocks.ts";
import { lookOf } from "../model/look.ts";
import { formatNumber } from "../model/number-formats.ts";
import { LIST_LEVELS, type ListItem, listReaderOf } from "../model/numbering.ts";
import { bodyOf } from "../model/parts.ts";
import { liveTextOf, plainTextOf } from "../model/pieces.ts";
import { propertyValue } from "../model/properties.ts";
import { headingLevelOf, styleSheetOf } from "../model/styles.ts";
import type { PackageState } from "../package/package.ts";
import type { XmlElement } from "../xml/tree.ts";
import { itemCounter, listNumbersOf, shownParagraphsIn } from "./list-numbers.ts";
import type { Continuation, KnownNumbers } from "./types.ts";

/** A number that a new paragraph could have somewhere, and what follows from it. */
interface Possible extends Omit<Continuation, "opening"> {
  number: string;
  /** That of the list; 0 for a typed number. */
  depth: number;
}

/** What can't open with a number is compared with none. */
const MAY_BE_NUMBERED =
  /^\s*(?:\{#|(?:\p{L}+\.?\s|§+\s?)?\(?(?:\d|\p{L}{1,6}[.()-]|[IVXL]+(?:\s|$)))/u;

/**
 * What opens a sentence about another clause: "§ 2 Abs. 1 applies", "(a) and (b) apply"; not
 * "II. I agree".
 */
const REFERENCE =
  /^\s*(?:(?:(?![IVXL]+\.)\p{L}{2,}\.?\s|§+\s?)(?:\d[\d.]*|[IVXL]+)(?:\s+\p{Ll}|(?:\(\w{1,4}\))*(?:,|\s+\p{L}+\.?\s\d))|\S{0,9}\(\w{1,4}\)\s\p{L}{1,4}\s\S{0,9}\(\w{1,4}\)\s)/u;
/** The same, such as "Article 3(1) applies", if that clause exists. "2.2(b) his heirs;" may also be a new one. */
const REFERENCE_TO_POINT =
  /^\s*(?:\p{L}{2,}\.?\s|§+\s?)?(?:\d[\d.]*|[IVXL]+)\s?(?:\(\w{1,4}\))+\s+\p{Ll}/u;

/**
 * Finds the paragraph from whose number a new text goes on at a position: the text opens with the next one,
 * or with the number of the paragraph above, whose place it then takes. Below the outermost `level` of a list,
 * the text has only the last part of its number.
 */
export function continuationAt(
  state: PackageState,
  container: XmlElement,
  at: number,
  text: string,
  level?: number,
  known: KnownNumbers = [],
): Continuation | null {
  const blocks = blocksOf(container);
  const live = blocks.filter((block) => !isGone(block));
  if (live.length === blocks.length)
    return continuationIn(state, container, at, text, level, known);
  // What replaces a deleted clause gets its number, which the deleted one still counts.
  let rest = container;
  const accepted = updateElement(state, container.key, (whole) => {
    rest = mapWithin(whole, (block) => (isGone(block) ? [] : block));
    return rest;
  });
  const place = blocks.slice(0, at).filter((block) => !isGone(block)).length;
  const left = known.filter((_, index) => !isGone(blocks[index]!));
  const found = continuationIn(accepted, rest, place, text, level, left);
  if (found) return { ...found, from: blocks.indexOf(live[found.from]!) };
  return continuationIn(state, container, at, text, level, known);
}

/** A number between two others, such as "2A" or "§ 4a.1": what stands before and after its letter. */
const INSERTED =
  /^\s*((?:\p{L}+\.?\s|§+\s?)?\(?(?:\d{1,3}\.)*\d{1,3})\p{L}((?:\.\d{1,3})*)(?=[.):]*\s)/u;

/** A typed clause "2A" looks like clause 2, which it comes after. */
function insertedNumberAt(
  state: PackageState,
  container: XmlElement,
  at: number,
  text: string,
): Continuation | null {
  const [number, before, after] = INSERTED.exec(text) ?? [];
  if (number === undefined) return null;
  const plain = `${before}${after}${text.slice(number.length)}`;
  const found = continuationIn(state, container, at, plain, undefined, []);
  if (!found?.replaces || found.typed === "") return null;
  const [gap] = /\D*$/.exec(found.typed)!;
  const opening = found.opening + number.length - `${before}${after}`.length;
  return { ...found, opening, typed: number.trimStart() + gap, replaces: false };
}

function continuationIn(
  state: PackageState,
  container: XmlElement,
  at: number,
  text: string,
  level: number | undefined,
  known: KnownNumbers,
): Continuation | null {
  const point =
    typedPointAt(state, container, at, text) ?? insertedNumberAt(state, container, at, text);
  if (point || !MAY_BE_NUMBERED.test(text)) return point;
  if (REFERENCE.test(text) && isRunningText(text)) return null;
  const blocks = blocksOf(container);
  const possible = [...numbersAt(state, container, at, known)];
  const ofLevel = possible.filter(({ depth }) => depth === level);
  const words = wordsIn(text);
  const look = lookOf(state);
  const isHeading = (block: XmlElement) =>
    (headingLevelOf(look.styles, block) !== null || isTitle(look, block)) &&
    !isRunningText(textOf(block));
  const fitting = (level ? ofLevel : [...ofLevel, ...possible]).flatMap(
    ({ number, depth, ...place }) => {
      const written = level ? number.replace(/.*[^\p{L}\p{N}](?=.)/su, "") : number;
      const parts = wordsIn(written);
      if (parts.some((part, index) => part !== words[index])) return [];
      const opening = openingOf(text, written, parts, place.typed);
      if (opening === 0) return [];
      const peer = blocks[place.from]!;
      // "3 days" has no number, and "12 High Street" only where "11 Costs" has one.
      const isBare = parts.length === 1 && !new RegExp(SIGN, "u").test(text.slice(0, opening));
      const areTitles = [text, textOf(peer)].every((each) => !isRunningText(each));
      if (isBare && !(/^\d+$/.test(written) && areTitles)) return [];
      const difference = differenceOf(text.slice(0, opening), written);
      // "3)" goes on from "2.", but "(1)" above or below the clause "1." is another list's.
      const isNext = place.from < at && !place.replaces;
      const isLoose = isNext && (level === undefined || depth === level);
      return difference < 2 || isLoose ? { difference, place: { ...place, opening } } : [];
    },
  );
  const itemAt = (index: number) => {
    const block = blocks[index];
    return block?.name === "w:p" && !isHeading(block) ? listReaderOf(state)(block) : null;
  };
  const listBegin = blocks.findLastIndex((_, index) => index < at && !itemAt(index)) + 1;
  /** Whether a list item that was written comes next in the list beside the place. */
  const joinsListBeside = ({ from, level: inner, replaces }: Continuation) => {
    const isNext = level !== undefined && inner === null && !replaces;
    const isInList = from >= listBegin && from <= at && itemAt(from) !== null;
    return isNext && (isInList || (from === at - 1 && !isHeading(blocks[from]!)));
  };
  // Below the heading "1. Rent", the items "1. It is low." and "1. Keys" are those of another list, and "3. Keys"
  // that of the list beside it, even if a heading has the same number.
  const isItem = isRunningText(text) || fitting.some(({ place }) => joinsListBeside(place));
  const isNoHeading = ({ from, replaces }: Continuation) =>
    level !== undefined && (isItem || (words[0] === "1" && replaces && from < at));
  const found = fitting.filter(
    ({ place }) => !(isNoHeading(place) && isHeading(blocks[place.from]!)),
  );
  // "3.", "3)" and "(3)" may all come next, but one of them is written so.
  const least = Math.min(...found.map(({ difference }) => difference));
  // Above the first part of "1. Motor", "1. Oil" is another part, and no motor that takes the others away.
  const partLevel = itemAt(at)?.level ?? 0;
  const rankOf = (each: Continuation) => {
    if (!joinsListBeside(each)) return 0;
    return (itemAt(each.from)?.level ?? partLevel) < partLevel ? 1 : 2;
  };
  const [first, ...others] = found
    .flatMap((each) => (each.difference === least ? each.place : []))
    .toSorted((one, other) => rankOf(other) - rankOf(one));
  if (!first) return level === undefined ? typedLikeAnother(state, container, at, text) : null;
  // Where both the clauses and their points are 1, 2 and 3, a title is a clause, and a sentence a point.
  const peerOf = ({ from }: Continuation) => blocks[from]!;
  const listOf = (each: Continuation) => listReaderOf(state)(peerOf(each))?.numId;
  const isAlike = (each: Continuation) =>
    each.level === null && isRunningText(textOf(peerOf(each))) === isRunningText(text);
  const isOfLevels = listOf(first) !== undefined && !isAlike(first);
  const other = others.find(
    (each) => rankOf(each) === rankOf(first) && listOf(each) === listOf(first) && isAlike(each),
  );
  const place = (isOfLevels && other) || first;
  const isOfAnother = [first, ...others].every(({ replaces }) => replaces);
  if (isOfAnother && REFERENCE_TO_POINT.test(text) && isRunningText(text)) return null;
  return { ...place, replaces: place.replaces && !isOfInnerList(container, place.typed) };
}

/** A typed number that comes after none, such as the "C.1" of a new annex, looks like the nearest of its form. */
function typedLikeAnother(
  state: PackageState,
  container: XmlElement,
  at: number,
  text: string,
): Continuation | null {
  const typed = typedNumberIn(text);
  const form = formOfNumber(text);
  if (!typed || form === "1") return null;
  const blocks = blocksOf(container);
  const isPeer = (block: XmlElement) =>
    block.name === "w:p" && !listReaderOf(state)(block) && formOfNumber(liveTextOf(block)) === form;
  const above = blocks.slice(0, at).findLastIndex(isPeer);
  const from = above < 0 ? blocks.findIndex(isPeer) : above;
  if (from < 0) return null;
  const number = typed.head + typed.last;
  const { gap } = typedNumberIn(liveTextOf(blocks[from]!))!;
  // The other one may stand alone on its line.
  const written = number + (/\S$|^$/.test(gap) ? typed.gap.trimEnd() : typed.gap);
  const place = { from, level: null, replaces: false, restarts: false };
  return { ...place, opening: written.length, typed: number + gap };
}

/**
 * Whether a typed number such as "1." is that of lists within others: it stands more than once, as below each
 * "§", or between two numbers of which one comes after the other.
 */
function isOfInnerList(container: XmlElement, typed: string): boolean {
  if (typed === "") return false;
  const texts = blocksOf(container).map((block) => (block.name === "w:p" ? liveTextOf(block) : ""));
  const first = texts.findIndex((text) => text.startsWith(typed));
  const below = texts.slice(first + 1);
  const above = typedNumberIn(texts.slice(0, first).findLast(typedNumberIn) ?? "");
  const { head, last, gap } = above ?? { head: "", last: "", gap: "" };
  const next = (PLACES.get(last) ?? []).map(({ series, index }) => head + series[index + 1] + gap);
  return below.some((text) => [typed, ...next].some((number) => text.startsWith(number)));
}

const TYPED_POINT = new RegExp(String.raw`^\s*[${BULLETS}–—*-]\s+`, "u");

/** A typed point, such as "– rent", goes on from the nearest other one. */
function typedPointAt(
  state: PackageState,
  container: XmlElement,
  at: number,
  text: string,
): Continuation | null {
  const [written] = TYPED_POINT.exec(text) ?? [];
  if (!written) return null;
  const blocks = blocksOf(container);
  const above = Array.from(blocks.keys().take(at)).reverse();
  for (const from of new Set([at - 1, at, ...above, ...blocks.keys().drop(at)])) {
    const block = blocks[from];
    if (block?.name !== "w:p" || listReaderOf(state)(block)) continue;
    const [typed] = TYPED_POINT.exec(liveTextOf(block)) ?? [];
    const opening = written.length;
    if (typed) return { from, level: null, opening, typed, replaces: false, restarts: false };
  }
  return null;
}

/** How much the signs of two numbers differ, apart from 02 and 2: not at all, by an opening bracket, or more. */
function differenceOf(one: string, other: string): 0 | 1 | 2 {
  const [a = "", b = ""] = [one, other].map((number) =>
    number
      .trim()
      .replace(/^\{#(.*)\}$/s, "$1")
      .replace(/\.$/, "")
      .replace(/(?<!\d)0+(?=\d)/g, ""),
  );
  if (a === b) return 0;
  return a.replace(/^\(/, "") === b.replace(/^\(/, "") ? 1 : 2;
}

/** The words and figures of a text, 02 as 2. A "§" counts too, because "§ 3" is not "(3)". */
function wordsIn(text: string): string[] {
  return (text.match(/[\p{L}\p{N}]+|§+/gu) ?? []).map((word) => word.replace(/^0+(?=\d)/, ""));
}

const SIGN = String.raw`[^\p{L}\p{N}\s§]`;

/**
 * The length of the number that a text opens with, if it is this one, and of the gap after it unless `typed`,
 * which takes its place, has none. "3 days" and "A tenant" have no number.
 */
function openingOf(text: string, number: string, parts: readonly string[], typed: string): number {
  const written = parts
    .map((part) => (/^\d/.test(part) ? "0*" : "") + RegExp.escape(part))
    .join(String.raw`(?:(?<=§)|${SIGN}{1,2}|\s)\s?`);
  const dash = /\s\p{Pd}$/u.test(number) ? String.raw`(?:\p{Pd}${SIGN}*\s+)?` : "";
  const pattern = new RegExp(
    String.raw`^\s*${SIGN}*\s?${written}${SIGN}*(?:\s+|$|(?<=\d[.)])(?=\p{L}))${dash}`,
    "u",
  );
  const [opening = ""] = pattern.exec(text) ?? [];
  return (/\S$/.test(typed) ? opening.trimEnd() : opening).length;
}

/** The numbers that a paragraph could have at a position, those that go on from the nearest ones first. */
function* numbersAt(
  state: PackageState,
  container: XmlElement,
  at: number,
  known: KnownNumbers,
): Generator<Possible> {
  const blocks = blocksOf(container);
  const itemOf = listReaderOf(state);
  const numbers = listNumbersOf(state);
  const numberOf = counterAt(state, container, at);
  const items = blocks.map((block) => (numbers.has(block.key) ? itemOf(block) : null));
  const waysToWrite: WaysToWrite = (number, place, beside = place.from) => {
    const { numId, level, list } = items[beside]!;
    const isAround = (item: ListItem | null) => item?.numId === numId && item.level <= level;
    const peer = items
      .slice(0, beside + 1)
      .findLastIndex((item, index) => known[index] && isAround(item));
    const asKnown =
      peer < 0 ? number : numberAsKnown(number, numbers.get(blocks[peer]!.key)!, known[peer]!);
    const label = propertyValue(list.levels[place.depth]!.element, "w:lvlText") ?? "";
    const written = [number, asKnown].flatMap((each) => [each, ...relativeTo(each, label)]);
    return Array.from(new Set(written), (each) => ({
      level: null,
      typed: "",
      replaces: false,
      restarts: false,
      ...place,
      number: each,
    }));
  };
  /** For each list, the outermost level that was met on the way up. */
  const outermost = new Map<string, number>();
  const seen = new Set<string>();
  const deeper: Possible[] = [];
  const anew: Possible[] = [];
  const styles = styleSheetOf(state);
  const isHeading = (block: XmlElement | undefined) =>
    block?.name === "w:p" && headingLevelOf(styles, block) !== null;
  const isBelowText = !items[at - 1] || isHeading(blocks[at - 1]);
  const beginsBelowText = (from: number) =>
    !isHeading(blocks[from]) &&
    !items.slice(0, at).some((item) => item?.numId === items[from]!.numId) &&
    blocks.slice(at, from).some((block) => block.name !== "w:p" || textOf(block).trim() !== "");
  const below = numbersBelow(
    blocks,
    at,
    items,
    numberOf,
    waysToWrite,
    (number, from) =>
      // Where each section has a list of its own, a new section gets one, too.
      from > at && (isRepeatedIn(numbers, number) || beginsBelowText(from)),
  );
  const atPlace = below.next().value ?? [];
  const [upper, lower] = [items[at - 1], items[at]];
  // Between two items of a list, the new one looks like the upper, as the last may have more space below it.
  if (!upper || upper.numId !== lower?.numId || upper.level !== lower.level) yield* atPlace;
  for (let from = at - 1; from >= 0; from--) {
    const item = items[from];
    if (!item) {
      if (blocks[from]!.name === "w:p") yield* typedNumbers(textOf(blocks[from]!), from);
      continue;
    }
    const { numId, level } = item;
    const number = numbers.get(blocks[from]!.key)!;
    const reached = outermost.get(numId) ?? LIST_LEVELS;
    if (!seen.has(`${numId} ${level}`)) {
      yield* waysToWrite(numberOf(item, true), { from, depth: level });
      const isPeer = (other: ListItem | null, ofLevel = level) =>
        other?.numId === numId && other.level === ofLevel;
      // A lone "1." is no reason to take a new one for its successor.
      if (level < reached && items.some((other) => other !== item && isPeer(other)))
        yield* waysToWrite(number, { from, depth: level, replaces: true });
      // Points such as "(a)" and "(i)" begin anew below each clause, and other lists where they do so elsewhere.
      const first = itemCounter()(item);
      const beginsAnew = isBelowText && !isHeading(blocks[from]) && isRepeatedIn(numbers, first);
      if (/^\W*[ai]\W*$/.test(first) || beginsAnew) {
        anew.push(...waysToWrite(first, { from, depth: level, restarts: true }));
      }
      const inner = reached === LIST_LEVELS && itemAt(item, level + 1);
      if (inner) {
        const isInner = (other: ListItem | null) => isPeer(other, inner.level);
        const peer = items.findIndex((other, index) => index >= at && isInner(other));
        const place = peer < 0 ? { from, level: inner.level } : { from: peer };
        const first = waysToWrite(numberOf(inner, true), { ...place, depth: inner.level }, from);
        // Right below the first clause of a list that gets points, "(a)" is its own, and not that of another list.
        if (from === at - 1 && !items.some(isInner)) yield* first;
        else deeper.push(...first);
      }
    }
    seen.add(`${numId} ${level}`);
    outermost.set(numId, Math.min(reached, level));
  }
  yield* [...deeper, ...anew, ...atPlace, ...[...below].flat()];
}

/** The numbers that the new paragraph could take from each one below it: any typed one, or that of a list's next item. */
function* numbersBelow(
  blocks: readonly XmlElement[],
  at: number,
  items: readonly (ListItem | null)[],
  numberOf: ReturnType<typeof itemCounter>,
  waysToWrite: WaysToWrite,
  isOfOtherList: (number: string, from: number) => boolean,
): Generator<Possible[], undefined> {
  const lists = new Set<string>();
  for (let from = at; from < blocks.length; from++) {
    const [block, item] = [blocks[from]!, items[from]];
    const typed = block.name === "w:p" && !item && typedNumberIn(textOf(block));
    if (item && !lists.has(item.numId)) {
      lists.add(item.numId);
      const number = numberOf(item, true);
      const restarts = isOfOtherList(number, from);
      yield waysToWrite(number, { from, depth: item.level, restarts });
    } else yield typed ? [possibleOf(typed, from, { replaces: true })] : [];
  }
}

/** The text of a paragraph, also of one that is deleted as a whole. */
function textOf(paragraph: XmlElement): string {
  return isGone(paragraph) ? plainTextOf(paragraph) : liveTextOf(paragraph);
}

function isRepeatedIn(numbers: ReadonlyMap<number, string>, number: string): boolean {
  const same = numbers.values().filter((each) => each === number);
  return same.drop(1).next().value !== undefined;
}

type PlaceInList = Pick<Possible, "from" | "depth"> & Partial<Possible>;

/** All that an automatic number may be written as, also by somebody who knows those `beside` it by others. */
type WaysToWrite = (number: string, place: PlaceInList, beside?: number) => Possible[];

/**
 * A number as it would be if that of a paragraph near it were still the `known` one, not the one that it has `now`:
 * where 3.2 is known as 2.2, "3.3" is "2.3", and "4" is "3".
 */
function numberAsKnown(number: string, now: string, known: string): string {
  const placesIn = (each: string) => wordsIn(each).filter((word) => PLACES.has(word));
  const [current, seen] = [placesIn(now), placesIn(known)];
  // "(b)" may stand for "2(b)".
  const old = [...current.slice(0, Math.max(0, current.length - seen.length)), ...seen];
  let depth = 0;
  let isWithin = true;
  return number.replace(/[\p{L}\p{N}]+/gu, (written) => {
    const [word = ""] = wordsIn(written);
    if (!PLACES.has(word)) return written;
    const [from, to] = [current[depth], old[depth]];
    depth += 1;
    if (!isWithin || from === undefined || to === undefined) return written;
    isWithin = word === from;
    const series = SERIES.findLast((each) => [word, from, to].every((one) => each.includes(one)));
    // A lower number than `now` is that of a list that begins again, which has not moved on.
    if (!series || series.indexOf(word) < series.indexOf(from)) return written;
    return series[series.indexOf(word) - series.indexOf(from) + series.indexOf(to)] ?? written;
  });
}

/** "4.2(a)" is also written "(a)", and "a)" where that is its label. */
function relativeTo(number: string, label: string): string[] {
  const [relative, last] = /(?<=.)\(([^()]+)\)$/.exec(number) ?? [];
  return relative === undefined ? [] : [relative, label.replace(/%\d/, last!)];
}

function itemAt(item: ListItem, level: number): ListItem | undefined {
  const { element, format } = item.list.levels[level] ?? {};
  if (!element || format === "bullet") return undefined;
  return { ...item, level, definition: element };
}

/** A counter that has counted what stands before a position. */
function counterAt(state: PackageState, container: XmlElement, at: number) {
  const itemOf = listReaderOf(state);
  const numberOf = itemCounter();
  const blocks = blocksOf(container);
  const next = shownParagraphsIn(blocks.slice(at))[0]?.key;
  const last = next === undefined ? shownParagraphsIn(blocks).at(-1)?.key : undefined;
  for (const paragraph of shownParagraphsIn(blocksOf(bodyOf(state)))) {
    if (paragraph.key === next) break;
    const item = itemOf(paragraph);
    if (item) numberOf(item);
    if (paragraph.key === last) break;
  }
  return numberOf;
}

/** What the typed numbers of a text's siblings have in common, such as "(a)" and "1.1"; null without one. */
export function formOfNumber(text: string): string | null {
  const typed = typedNumberIn(text);
  if (!typed) return null;
  const { head, last, gap } = typed;
  return (head + last).replace(/\d+/g, "1").replace(/\p{L}+/gu, "a") + gap.trim();
}

function possibleOf(
  { head, last, gap }: TypedNumber,
  from: number,
  { replaces = false } = {},
): Possible {
  const number = head + last;
  return {
    number: number + gap.trim(),
    typed: number + gap,
    from,
    depth: 0,
    level: null,
    replaces,
    restarts: false,
  };
}

/** The numbers that may follow a typed one, with which the new text then has to be typed as well. */
function* typedNumbers(text: string, from: number): Generator<Possible> {
  const typed = typedNumberIn(text);
  if (!typed) return;
  const { head, last } = typed;
  const places = PLACES.get(last) ?? [];
  for (const { series, index } of places) {
    yield possibleOf({ ...typed, last: series[index + 1]! }, from);
  }
  yield possibleOf(typed, from, { replaces: true });
  // The first point of a new list.
  if (head !== "(" && (head !== "" || !/^\p{Ll}/u.test(last))) return;
  for (const { series } of places) yield possibleOf({ ...typed, last: series[0]! }, from);
}

const seriesOf = (format: string) =>
  Array.from({ length: 999 }, (_, index) => formatNumber(index + 1, format));

/** What people count with. */
const SERIES = [
  ...["decimal", "decimalZero", "lowerLetter", "upperLetter", "lowerRoman"].map(seriesOf),
  seriesOf("upperRoman"),
];

/** Where a number stands in them. */
const PLACES = Map.groupBy(
  SERIES.flatMap((series) => series.map((number, index) => ({ number, series, index }))),
  ({ number }) => number,
);
