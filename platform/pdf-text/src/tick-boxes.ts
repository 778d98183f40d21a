import { type Frame, framesIn, isMiddleIn, turned } from "./drawn-squares.ts";
import { byDirection, type DrawnText } from "./drawn-text.ts";
import type { Box, PaintedPaths } from "./painted-paths.ts";
import { isRightToLeft } from "./reading-order.ts";
import { alongText, cutAt, edgesOf, firstFrom } from "./text-places.ts";

interface Word {
  drawn: DrawnText;
  /** The places of its letters in the text. */
  from: number;
  to: number;
  start: number;
  end: number;
  /** Where the middle of its small letters is. */
  middle: number;
}

/** What a person sees in the place of a word, or before it. */
interface Mark {
  word: Word;
  box: "[x]" | "[ ]";
  /** The word is a cross or tick in the box. */
  isTick: boolean;
}

/** A page with more is a drawing, and no form. */
const MAX_PATHS = 5000;
const MAX_WORDS = 20_000;
/** In box sizes: how far a label is from its box at most, and a box from the next one below. */
const MAX_LABEL_GAP = 3;
const MAX_STEP = 3;
/** A letter that ticks a box. */
const TICK = /^[xX×✓✔✕✖✗✘☓■●•]$/u;

/**
 * Puts the boxes to tick that are drawn on a page before their labels. `fields` are the places of a form's
 * real fields, which have boxes of their own. Boxes that stand in one row or list are read all, or not at all:
 * where one is missed, the next seems to belong to another label.
 */
export function withTickBoxes(
  texts: DrawnText[],
  painted: readonly PaintedPaths[],
  fields: readonly Box[],
): DrawnText[] {
  const count = painted.reduce((sum, { paths }) => sum + paths.length, 0);
  if (count === 0 || count > MAX_PATHS || texts.length === 0) return texts;
  const [group] = byDirection(texts) as [DrawnText[]];
  const angle = group[0]!.angle;
  const isLevel = Math.abs(Math.sin(2 * angle)) < 0.01;
  // In right-to-left scripts, labels stand on the other side.
  if (!isLevel || texts.some(isRightToLeft)) return texts;
  const places = fields.map((field) => turned(field, angle));
  const frames = framesIn(painted, angle).filter(
    (frame) => !places.some((place) => isMiddleIn(frame, place) || isMiddleIn(place, frame)),
  );
  if (frames.length === 0) return texts;
  const words = group.flatMap((drawn) => wordsOf(drawn, angle));
  if (words.length > MAX_WORDS) return texts;
  words.sort((a, b) => a.middle - b.middle);
  const marks = new Map(frames.map((frame) => [frame, markOf(frame, frames, words)]));
  // Several squares in a row without any label are something else: a legend, or boxes for single letters.
  const boxes = frames.filter((frame) => {
    const row = frames.filter((other) => areInOneRow(frame, other));
    return row.length === 1 || row.some((other) => marks.get(other));
  });
  const found = listsOf(boxes).flatMap((list) => {
    const all = list.flatMap((frame) => marks.get(frame) ?? []);
    return all.length === list.length ? all : [];
  });
  return withMarks(texts, found);
}

/** Sorts boxes into those that stand beside or below each other. */
function listsOf(frames: readonly Frame[]): Frame[][] {
  const lists: Frame[][] = [];
  const rest = new Set(frames);
  for (const first of rest) {
    rest.delete(first);
    const list = [first];
    for (const frame of list) {
      for (const other of rest) {
        if (!areInOneRow(frame, other) && !areInOneColumn(frame, other)) continue;
        rest.delete(other);
        list.push(other);
      }
    }
    lists.push(list);
  }
  return lists;
}

function areInOneRow(a: Frame, b: Frame): boolean {
  return Math.abs(a.low - b.low) < 0.5 * a.size;
}

function areInOneColumn(a: Frame, b: Frame): boolean {
  return Math.abs(a.start - b.start) < 0.3 * a.size && Math.abs(a.low - b.low) < MAX_STEP * a.size;
}

function wordsOf(drawn: DrawnText, angle: number): Word[] {
  const edges = edgesOf(drawn);
  const [left, baseline] = alongText(...drawn.origin, angle);
  return Array.from(drawn.text.matchAll(/\S+/gu), ({ index: from, 0: letters }) => {
    const to = from + letters.length;
    const middle = baseline + 0.33 * drawn.size;
    return { drawn, from, to, start: left + edges[from]!, end: left + edges[to]!, middle };
  });
}

/** The mark for a box, before its label or on the tick in it; nothing if it is unsure what it belongs to. */
function markOf(frame: Frame, frames: readonly Frame[], words: readonly Word[]): Mark | undefined {
  const row = wordsBeside(frame, words);
  const isInside = ({ start, end }: Word) =>
    frame.start < (start + end) / 2 && (start + end) / 2 < frame.end;
  const [tick, ...more] = row.filter(isInside);
  const isTickOrEmpty = more.length === 0 && (!tick || TICK.test(textOf(tick)));
  const label = labelOf(
    frame,
    row.filter((word) => word !== tick),
  );
  if (frame.isTicked === undefined || !isTickOrEmpty || !label) return undefined;
  const isBetween = (other: Frame) => other.start > frame.start && other.start < label.start;
  if (frames.some((other) => isBetween(other) && areInOneRow(frame, other))) return undefined;
  if (tick) return { word: tick, box: "[x]", isTick: true };
  return { word: label, box: frame.isTicked ? "[x]" : "[ ]", isTick: false };
}

/** The words on the line of a box, if their letters have its size. */
function wordsBeside({ low, high, size }: Frame, words: readonly Word[]): Word[] {
  const middle = (low + high) / 2;
  const [lowest, highest] = [middle - size, middle + size].map((height) =>
    firstFrom(words, height, (word) => word.middle),
  );
  return words.slice(lowest, highest).filter((word) => {
    const letter = word.drawn.size;
    const isLevel = Math.abs(word.middle - middle) < 0.5 * letter;
    return isLevel && size > 0.45 * letter && size < 2 * letter;
  });
}

/** The next word after a box, unless the box is nearer to the text before it, and belongs to that. */
function labelOf({ start, end, size }: Frame, row: readonly Word[]): Word | undefined {
  const label = row
    .filter((word) => word.start > end - 0.2 * size)
    .reduce<Word | undefined>((a, b) => (a && a.start <= b.start ? a : b), undefined);
  const before = row
    .filter((word) => word.end < start + 0.2 * size)
    .reduce((most, word) => Math.max(most, word.end), -Infinity);
  const gap = label ? label.start - end : Infinity;
  return gap <= MAX_LABEL_GAP * size && start - before >= 0.8 * gap ? label : undefined;
}

function textOf({ drawn, from, to }: Word): string {
  return drawn.seen ?? drawn.text.slice(from, to);
}

function withMarks(texts: DrawnText[], marks: readonly Mark[]): DrawnText[] {
  const byText = Map.groupBy(marks, ({ word }) => word.drawn);
  return texts.flatMap((drawn) => {
    const own = byText.get(drawn);
    if (!own) return drawn;
    const places = own.flatMap(({ word, isTick }) => (isTick ? [word.from, word.to] : word.from));
    return cutAt(drawn, places, (from, to) => {
      const mark = own.find(({ word }) => word.from === from);
      if (!mark) return {};
      const letters = drawn.text.slice(from, to).trim();
      return { seen: mark.isTick ? mark.box : `${mark.box} ${letters}` };
    });
  });
}
