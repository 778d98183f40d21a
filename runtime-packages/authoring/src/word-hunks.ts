import { commonPieces } from "@kyr/node-kit/common-pieces.ts";
import { normalized } from "@kyr/node-kit/normalized.ts";
import { asTypedFigures, figuresOnTheLine, piecesByHeight } from "@kyr/node-kit/raised-figures.ts";
import { asTyped, placesOf, typesetLike, withMarksOf } from "@kyr/node-kit/typed-characters.ts";
import type { InlineRun } from "./edit-lines.ts";

/** One change of words. Everything but `segments` is taken from the old text. */
export interface WordHunk {
  /** The text before the change. */
  prefix: string;
  /** What the change replaces; empty for a pure insertion. */
  old: string;
  segments: HunkRun[];
  /** For a pure insertion: the word that it goes beside, and the text before that word. */
  anchor: { placement: "before" | "after"; head: string; word: string } | null;
}

/** New text in a paragraph. Null is plain, whatever it is put beside; what is false looks like its place. */
export type HunkRun = Omit<InlineRun, Emphasis> & Record<Emphasis, boolean | null>;
type Emphasis = "bold" | "italic" | "underline";

/** Token positions; the ends are exclusive. */
interface Span {
  oldStart: number;
  oldEnd: number;
  newStart: number;
  newEnd: number;
}

/**
 * The changes that turn a text into a new one, so that an edit rewrites only the words that differ. Those
 * that differ in nothing but the kind of quotation marks, spaces or dashes stay as they are. `raised` is the old text
 * as it was read, with raised figures; those that are new in its place are formatted so.
 */
export function wordHunks(
  before: string,
  after: readonly InlineRun[],
  raised = before,
): WordHunk[] {
  const newText = withMarksOf(before, after.map(({ text }) => text).join(""));
  const runs = withText(after, newText);
  const a = tokens(before);
  const b = tokens(newText);
  const [oldStarts, newStarts] = [startsOf(a), startsOf(b)];
  return differingSpans(tokens(raised).map(comparable), b.map(comparable)).map(
    ({ oldStart, oldEnd, newStart, newEnd }) => {
      let prefix = before.slice(0, oldStarts[oldStart]);
      let begin = newStarts[newStart]!;
      let end = newStarts[newEnd]!;
      let old = before.slice(oldStarts[oldStart], oldStarts[oldEnd]);
      while (old.length > 1 && old.endsWith(" ") && end - begin > 1 && newText[end - 1] === " ") {
        old = old.slice(0, -1);
        end--;
      }
      // What is written into a blank leaves what is around it, which may not be in the same field.
      const [, behind] = FILLED.exec(old) ?? [];
      if (behind !== undefined && newText.slice(begin, end).endsWith(behind)) {
        old = old.slice(0, old.length - behind.length);
        end -= behind.length;
        if (old.startsWith(" ") && newText[begin] === " ") {
          old = old.slice(1);
          prefix += " ";
          begin++;
        }
      }
      const isRaised = raised.slice(prefix.length, prefix.length + old.length) !== old;
      const written = runsWithin(runs, begin, end);
      const segments = isRaised ? written.flatMap(withHeights) : written;
      if (old !== "") return { prefix, old, segments, anchor: null };
      const next = a[oldStart];
      const last = a.at(-1) ?? "";
      const anchor: WordHunk["anchor"] =
        next === undefined
          ? { placement: "after", head: before.slice(0, before.length - last.length), word: last }
          : { placement: "before", head: prefix, word: next };
      return { prefix, old, segments, anchor };
    },
  );
}

/** The runs with another text of the same length. */
function withText(runs: readonly InlineRun[], text: string): InlineRun[] {
  const starts = startsOf(runs.map((run) => run.text));
  return runs.map((run, at) => ({ ...run, text: text.slice(starts[at], starts[at + 1]) }));
}

/** The run, cut where its figures stand at another height. */
function withHeights(run: HunkRun): HunkRun[] {
  return piecesByHeight(run.text).map((piece) => ({ ...run, ...piece }));
}

/** Matches the gap that a template leaves for words. */
const BLANK = /^[^\S\t\n]{2,}$/;
/** Matches such a gap with what closes its sentence or brackets. */
const FILLED = /^[^\S\t\n]{2,}(\p{P}*)$/u;
const WORD = /[\p{L}\p{N}]/u;

/**
 * The Markdown of a new text in which what it shares with the old one has the old quotation marks, dashes and
 * gaps in place of plain ones, and its soft hyphens.
 */
export function withCharactersOf(old: string, markdown: string): string {
  const [present, written] = [tokens(old), tokens(markdown)];
  const bare = (token: string) =>
    asTyped(token)
      .replace(/[*\\\u00ad]|<\/?u>/g, "")
      .replace(/^\s+$/, " ");
  const common = new Map(commonPieces(present.map(bare), written.map(bare)));
  /** Whether the words around a gap are still there, and others have come between them. */
  const isFilled = (gap: number) => {
    const next = present.slice(gap + 1, gap + 4).findIndex((token) => WORD.test(token));
    const isLast = next < 0 && gap + 4 >= present.length;
    const left = gap === 0 ? -1 : common.get(gap - 1);
    const right = isLast ? written.length : common.get(gap + 1 + next);
    return (
      left !== undefined && written.slice(left + 1, right ?? 0).some((each) => WORD.test(each))
    );
  };
  for (const [before, now] of common) {
    // A gap between other words is another one: the tab after a number isn't that after the next word.
    const isBesideCommon = [-1, 1].some((step) => common.get(before + step) === now + step);
    if (present[before]!.trim() === "" && !isBesideCommon) continue;
    if (BLANK.test(present[before]!) && isFilled(before)) continue;
    written[now] = withItsCharacters(present[before]!, written[now]!);
  }
  return written.join("");
}

/** Both are gaps, or words with the same letters but for soft hyphens and the marks of emphasis. */
function withItsCharacters(old: string, written: string): string {
  // A line break would make two blocks of the new text.
  if (old.trim() === "") return written === " " && !old.includes("\n") ? old : written;
  let at = 0;
  const characters = written.split("").map((character) => {
    const start = at;
    while (old[at] === "\u00ad") at++;
    const present = old[at] ?? "";
    if (asTyped(present) !== asTyped(character)) return old.slice(start, at) + character;
    at++;
    return old.slice(start, at - 1) + (asTyped(character) === character ? present : character);
  });
  return characters.join("") + old.slice(at);
}

/** By this a word is recognised, however it was typed. */
function comparable(token: string): string {
  return asTypedFigures(asTyped(normalized(token, "NFC"), { keepsLongDashes: true }));
}

/**
 * The changes that replace `find` in a text: each way in which it is written there, and what that becomes.
 * The words that `find` and its replacement share stay as they are. Where the replacement only has other
 * quotation marks, spaces or dashes, `find` has to stand there exactly. `raised` is the text as it was read,
 * with raised figures that are formatted as such.
 */
export function replacementsIn(
  text: string,
  find: string,
  replacement: string,
  raised = text,
): Map<string, string> {
  const isExact = asTyped(find) === asTyped(replacement);
  if (isExact) return new Map(text.includes(find) ? [[find, replacement]] : []);
  const matches = matchesOf(find, text);
  if (matches.size === 0 && matchesOf(find, raised).size > 0) {
    const plain = figuresOnTheLine(find);
    if (placesOf(plain, text).toArray().length > placesOf(find, raised).toArray().length) {
      throw new Error(
        `"${plain}" stands there too, without raised figures, so nothing was changed. Give more of the text around "${find}".`,
      );
    }
    for (const match of matchesOf(plain, text)) matches.add(match);
  }
  return new Map(
    Array.from(matches, (match) => [
      match,
      typesetLike(text, replacementIn(match, find, replacement)),
    ]),
  );
}

function matchesOf(words: string, text: string): Set<string> {
  return new Set(placesOf(words, text).map(({ start, end }) => text.slice(start, end)));
}

function replacementIn(match: string, find: string, replacement: string): string {
  const [present, old] = [tokens(match), tokens(find)];
  const fresh = tokens(withMarksOf(match, replacement));
  for (const [before, now] of commonPieces(old, tokens(replacement))) {
    // The other quotation mark of the pair may stand at a new word.
    const isHalfQuoted = fresh[now] !== '"' && fresh[now]!.split('"').length === 2;
    if (!isHalfQuoted) fresh[now] = present[before]!;
  }
  return fresh.join("");
}

/** Where each token starts in its text, and where the last one ends. */
function startsOf(tokens: readonly string[]): number[] {
  const starts = [0];
  for (const token of tokens) starts.push(starts.at(-1)! + token.length);
  return starts;
}

/** The words of a text and the gaps between them. */
function tokens(text: string): string[] {
  return text.match(/\s+|\S+/g) ?? [];
}

/** Spaces between two changed words don't end a span; any other common token does. */
function differingSpans(a: readonly string[], b: readonly string[]): Span[] {
  const spans: Span[] = [];
  let open: Span | undefined;
  let [i, j] = [0, 0];
  for (const [nextI, nextJ] of [...commonPieces(a, b), [a.length, b.length] as const]) {
    if (nextI > i || nextJ > j) {
      if (!open) {
        open = { oldStart: i, oldEnd: i, newStart: j, newEnd: j };
        spans.push(open);
      }
      Object.assign(open, { oldEnd: nextI, newEnd: nextJ });
    }
    if (!/^ +$/.test(a[nextI] ?? "")) open = undefined;
    [i, j] = [nextI + 1, nextJ + 1];
  }
  return spans;
}

/** The runs between two places. The plain words right beside emphasised ones are meant to be plain. */
function runsWithin(runs: readonly InlineRun[], begin: number, end: number): HunkRun[] {
  let offset = 0;
  return runs.flatMap((run, at) => {
    const [from, to] = [Math.max(0, begin - offset), Math.max(0, end - offset)];
    offset += run.text.length;
    const text = run.text.slice(from, to);
    const beside = [
      run.text.slice(0, from).trim() === "" ? runs[at - 1] : undefined,
      run.text.slice(to).trim() === "" ? runs[at + 1] : undefined,
    ];
    const emphasis = (key: Emphasis) =>
      run[key] || (beside.some((each) => each?.[key]) ? null : false);
    const [bold, italic, underline] = [emphasis("bold"), emphasis("italic"), emphasis("underline")];
    return text === "" ? [] : { ...run, text, bold, italic, underline };
  });
}
