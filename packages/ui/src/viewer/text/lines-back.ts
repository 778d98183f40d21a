import { type ChangeDesc, ChangeSet, type Text } from "@codemirror/state";
import { missingIn, sameLetters, wordsBack } from "@kyr/node-kit/take-back.ts";
import type { TextChange } from "@kyr/node-kit/text-changes.ts";

/** Lines that a step has changed: how they read before, and how it has left them. */
interface ChangedLines {
  readonly before: readonly string[];
  readonly left: readonly string[];
  /** Where they begin in the text that it has left, counted from 0. */
  readonly at: number;
}

/**
 * To compare longer lines word by word would hold up the window, and so would the search for a line in what others have
 * written in the place of more characters. Nothing then tells where it was.
 */
const MOST_SEARCHED = 50_000;

/**
 * What takes a step back in the text as it is now, after what others have changed since. `back` did so in the text that
 * the step has `left`. Undefined if others have written over it.
 */
export function changesBack(
  { back, left }: { back: ChangeSet; left: Text },
  since: ChangeDesc,
  now: Text,
): ChangeSet | undefined {
  if (since.empty) return back;
  const stretches = stretchesOf(back, left);
  const isWrittenOver = ({ from, to, isMissing }: Stretch) =>
    !isMissing && to - from > MOST_SEARCHED && since.touchesRange(from, to) !== false;
  if (stretches.some(isWrittenOver)) return undefined;
  const changes: TextChange[] = [];
  const lines = changedLines(stretches, left, back.apply(left));
  const own = lines.flatMap((each) => each.left).join("\n");
  for (const each of lines) {
    const change = lineChange(each, own, left, since, now);
    if (!change || change.from < (changes.at(-1)?.to ?? 0)) return undefined;
    changes.push(change);
  }
  return ChangeSet.of(changes, now.length);
}

/** Neighbouring lines that a step has changed, and where they were in the text before. */
interface Stretch {
  readonly from: number;
  readonly to: number;
  readonly newFrom: number;
  readonly newTo: number;
  /** Whether the step has only removed something there. */
  readonly isMissing: boolean;
}

function stretchesOf(back: ChangeSet, left: Text): Stretch[] {
  const stretches: Stretch[] = [];
  back.iterChangedRanges((from, to, newFrom, newTo) => {
    const [start, end] = [left.lineAt(from).from, left.lineAt(to).to];
    const last = stretches.at(-1);
    const isJoined = last !== undefined && start <= last.to;
    if (isJoined) stretches.pop();
    stretches.push({
      from: isJoined ? last.from : start,
      to: end,
      newFrom: isJoined ? last.newFrom : newFrom - (from - start),
      newTo: newTo + (end - to),
      isMissing: from === to && (!isJoined || last.isMissing),
    });
  });
  return stretches;
}

/** The lines in which these stretches differ from the text before. */
function changedLines(stretches: readonly Stretch[], left: Text, before: Text): ChangedLines[] {
  return stretches.flatMap(({ from, to, newFrom, newTo }) => {
    const own = left.sliceString(from, to).split("\n");
    const old = before.sliceString(newFrom, newTo).split("\n");
    const shorter = Math.min(own.length, old.length);
    let start = 0;
    while (start < shorter && own[start] === old[start]) start++;
    let end = 0;
    while (end < shorter - start && own.at(-1 - end) === old.at(-1 - end)) end++;
    if (own.length === old.length && start === own.length) return [];
    return {
      at: left.lineAt(from).number - 1 + start,
      left: own.slice(start, own.length - end),
      before: old.slice(start, old.length - end),
    };
  });
}

/** What takes the change of some lines back; undefined if others have written over them. */
function lineChange(
  { at, left, before }: ChangedLines,
  allOwn: string,
  text: Text,
  since: ChangeDesc,
  now: Text,
): TextChange | undefined {
  const start = at < text.lines ? text.line(at + 1).from : text.length;
  const end = left.length > 0 ? text.line(at + left.length).to : start;
  const place = since.mapPos(start, -1);
  const from = now.lineAt(place).from;
  const to = now.lineAt(since.mapPos(end, 1)).to;
  const [own, old] = [left.join("\n"), before.join("\n")];
  if (left.length > 0) {
    const isLong = Math.max(to - from, own.length) > MOST_SEARCHED;
    const present = isLong && to - from !== own.length ? "" : now.sliceString(from, to);
    const found = present === own ? 0 : isLong ? -1 : placeOfLines(own, present);
    if (found >= 0) {
      // Of two such lines side by side, nobody can tell which one others have removed.
      const isTwinGone =
        before.length === 0 && twinsOf(own, text, start) > twinsOf(own, now, from + found);
      return isTwinGone ? undefined : withLines(now, from + found, own.length, before);
    }
    // A line that was only written in is still the same one, whatever is left of it.
    const isKept =
      own.trim() !== "" && !present.includes("\n") && since.touchesRange(start, end) !== "cover";
    const same = isKept ? { text: present, at: 0 } : undefined;
    const line = left.length > 1 || isLong ? undefined : (lineLike(own, present) ?? same);
    if (line) {
      // A line that the step has added goes as a whole.
      const change = before.length > 0 ? wordsBack(old, own, line.text) : undefined;
      if (!change) return undefined;
      const words = old.slice(change.oldFrom, change.oldTo);
      const insert = change.gapBefore + words + change.gapBehind;
      return { from: from + line.at + change.from, to: from + line.at + change.to, insert };
    }
  }
  const removed = own.trim() === "" ? { from: 0, to: old.length } : missingIn(old, own);
  const words = removed && old.slice(removed.from, removed.to);
  const missing = left.length > 0 ? words?.trim() : words;
  if (missing === undefined || (missing === "" && left.length > 0)) return undefined;
  // What the step has only moved isn't there again.
  const isMoved = allOwn.includes(missing);
  if (!isMoved && timesNear(now, place, missing) > timesNear(text, start, missing)) {
    return { from, to: from, insert: "" };
  }
  return place === from
    ? { from, to: from, insert: `${missing}\n` }
    : withLines(now, now.lineAt(place).to, 0, ["", missing]);
}

/** Where lines stand in a text as a whole, or -1. */
function placeOfLines(lines: string, text: string): number {
  return `\n${text}\n`.lastIndexOf(`\n${lines}\n`);
}

/** How often lines stand around a place one below the other. */
function timesNear(text: Text, place: number, lines: string): number {
  const { number } = text.lineAt(place);
  const reach = lines.split("\n").length + 1;
  const first = text.line(Math.max(1, number - reach));
  const last = text.line(Math.min(text.lines, number + reach));
  return `\n${text.sliceString(first.from, last.to)}\n`.split(`\n${lines}\n`).length - 1;
}

/** Puts lines in the place of some characters; of whole lines, if there are none. */
function withLines(text: Text, from: number, length: number, lines: readonly string[]): TextChange {
  const to = from + length;
  if (lines.length > 0) return { from, to, insert: lines.join("\n") };
  const isLast = to === text.length;
  return { from: Math.max(0, from - Number(isLast)), to: to + Number(!isLast), insert: "" };
}

/** How many of the stretches right above and below a place are like the lines that begin there. */
function twinsOf(lines: string, text: Text, from: number): number {
  if (lines === "") return 0;
  const to = from + lines.length;
  const above = text.sliceString(from - lines.length - 1, from) === `${lines}\n`;
  const below = text.sliceString(to, to + lines.length + 1) === `\n${lines}`;
  return Number(above) + Number(below);
}

/** The line that still has the most of another one, if any has some of its words. */
function lineLike(line: string, text: string): { text: string; at: number } | undefined {
  let [most, at] = [0, 0];
  let best: { text: string; at: number } | undefined;
  for (const each of text.split("\n")) {
    const common = sameLetters(line, each);
    if (common > most) [most, best] = [common, { text: each, at }];
    at += each.length + 1;
  }
  return best;
}
