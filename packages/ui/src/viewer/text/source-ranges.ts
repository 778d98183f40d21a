import type { LineRange } from "@kyr/agent-protocol/citation-link.ts";
import type { ShownLines } from "@kyr/agent-protocol/shown-lines.ts";
import type { CitationTarget } from "@kyr/desktop-protocol/records.ts";
import { uniquePieces } from "@kyr/node-kit/common-pieces.ts";

/** One span of a text and what takes its place, in UTF-16 code units. */
export interface TextReplacement {
  readonly from: number;
  readonly to: number;
  readonly insert: string;
}

/** Whether the code unit is the first half of a surrogate pair. */
function isHighSurrogate(code: number): boolean {
  return code >= 0xd800 && code <= 0xdbff;
}

/** Whether the code unit is the second half of a surrogate pair. */
function isLowSurrogate(code: number): boolean {
  return code >= 0xdc00 && code <= 0xdfff;
}

/** The smallest change from one text to another that splits no surrogate pair; null when equal. */
export function computeReplacement(current: string, next: string): TextReplacement | null {
  if (current === next) return null;
  const shorter = Math.min(current.length, next.length);

  let prefix = 0;
  while (prefix < shorter && current.charCodeAt(prefix) === next.charCodeAt(prefix)) prefix++;
  if (prefix > 0 && isHighSurrogate(current.charCodeAt(prefix - 1))) prefix--;

  let suffix = 0;
  const fromEnd = (text: string) => text.charCodeAt(text.length - 1 - suffix);
  while (suffix < shorter - prefix && fromEnd(current) === fromEnd(next)) suffix++;
  if (suffix > 0 && isLowSurrogate(current.charCodeAt(current.length - suffix))) suffix--;

  return {
    from: prefix,
    to: current.length - suffix,
    insert: next.slice(prefix, next.length - suffix),
  };
}

/** What two texts are compared by: first their lines, then the words of those that differ. */
const PIECE_ENDS = [/(?<=\n)/, /(?<=\s)|(?=\s)/];

/** Comparing the pieces of more characters than this could hold up the window for seconds. */
const MOST_COMPARED = 2_000_000;

/**
 * The few changes from one text to another, in order, that leave a place such as the caret's beside the
 * same words as before, also when their line has moved.
 */
export function replacementsAround(
  place: number,
  current: string,
  next: string,
): TextReplacement[] {
  const from = current.lastIndexOf("\n", place - 1) + 1;
  const [line = ""] = current.slice(from).split("\n", 1);
  const [old, now] = [onlyPlaceOf(line, current), onlyPlaceOf(line, next)];
  if (old === undefined || now === undefined) return replacementsByPieces(place, current, next);
  // New lines above come behind the last one, as a caret at the start of this line would stay before them.
  const above = old > 0 && now > 0 ? 1 : 0;
  const before = computeReplacement(current.slice(0, old - above), next.slice(0, now - above));
  const [end, newEnd] = [old + line.length, now + line.length];
  const after = computeReplacement(current.slice(end), next.slice(newEnd));
  return [
    ...(before ? [before] : []),
    ...(after ? [{ ...after, from: end + after.from, to: end + after.to }] : []),
  ];
}

/** Where a text has a line, if it has it exactly once. Empty ones can't be told apart. */
function onlyPlaceOf(line: string, text: string): number | undefined {
  const [all, piece] = [`\n${text}\n`, `\n${line}\n`];
  const at = line.trim() === "" ? -1 : all.indexOf(piece);
  return at >= 0 && at === all.lastIndexOf(piece) ? at : undefined;
}

/** The same for a place in a line that was changed. */
function replacementsByPieces(
  place: number,
  current: string,
  next: string,
  [pieceEnd, ...finerEnds] = PIECE_ENDS,
): TextReplacement[] {
  const whole = computeReplacement(current, next);
  if (!whole) return [];
  const { from, to, insert } = whole;
  const isLong = to - from + insert.length > MOST_COMPARED;
  if (!pieceEnd || isLong || place <= from || place > to) return [whole];

  const [old, now] = [current.slice(from, to).split(pieceEnd), insert.split(pieceEnd)];
  const [oldFrom, oldTo, newFrom, newTo] = spanAround(pieceAt(old, place - from), old, now);
  const changes: TextReplacement[] = [];
  let offset = from;
  for (const [before, after] of [
    [old.slice(0, oldFrom), now.slice(0, newFrom)],
    [old.slice(oldFrom, oldTo), now.slice(newFrom, newTo)],
    [old.slice(oldTo), now.slice(newTo)],
  ] as const) {
    const text = before.join("");
    for (const change of replacementsByPieces(place - offset, text, after.join(""), finerEnds)) {
      changes.push({ ...change, from: offset + change.from, to: offset + change.to });
    }
    offset += text.length;
  }
  return changes;
}

/** The pieces that have become one another at this index: where they begin and end in both texts. */
function spanAround(at: number, old: readonly string[], now: readonly string[]) {
  const kept = [[-1, -1] as const, ...uniquePieces(old, now), [old.length, now.length] as const];
  const next = kept.findIndex(([index]) => index >= at);
  const [[start, newStart], [end, newEnd]] = [kept[next - 1]!, kept[next]!];
  if (at === end) return [at, at + 1, newEnd, newEnd + 1] as const;
  // As many pieces as before are the same ones, changed.
  const newAt = at - start + newStart;
  if (end - start === newEnd - newStart) return [at, at + 1, newAt, newAt + 1] as const;
  return [start + 1, end, newStart + 1, newEnd] as const;
}

/** The index of the piece that holds the character after a caret, or of the last one. */
function pieceAt(pieces: readonly string[], offset: number): number {
  let end = 0;
  const index = pieces.findIndex((piece) => {
    end += piece.length;
    return end > offset;
  });
  return index < 0 ? pieces.length - 1 : index;
}

/** Stands for what is around a piece of a text. No line of a text is like it. */
const AROUND = "\0\n";

/** Where the cited lines are in a text that may have changed since the agent was shown them. */
export function citedLinesNow(
  { lines, shown }: Pick<CitationTarget, "lines" | "shown">,
  text: string,
): LineRange | undefined {
  if (!lines || !shown) return lines;
  const first = lineOfShown(shown, text) ?? lineOfPassage(shown, text);
  if (first !== undefined) {
    const moved = first - shown.first;
    return { start: lines.start + moved, end: lines.end + moved };
  }
  const old = `${AROUND}${shown.text}\n${AROUND}`;
  // A search shows the lines of a passage as one.
  const isJoined = shown.text.split("\n").length <= lines.end - shown.first;
  const lineNow = (line: number) => {
    // Within the line, as others may have been added right before it.
    const place = lineStart(old, line - shown.first + 1) + 1;
    const changes = replacementsAround(place, old, text);
    // A single one leaves nothing of what was shown.
    if (changes.length === 1) return line;
    const before = changes.filter(({ from }) => from < place);
    const now = before.reduce((sum, { from, to, insert }) => {
      const left = Math.max(0, to - place);
      // Of several lines that were written anew, it is the one as far down as before.
      const isAmongOthers = old.slice(place, to).includes("\n");
      const share = isAmongOthers ? (place - from) / (to - from) : 1;
      const isInPassage = isJoined && !isAmongOthers;
      const end = Math.round(insert.length * share) - (isInPassage ? left : 0);
      return sum + Math.max(0, end) - (Math.min(to, place) - from);
    }, place);
    return text.slice(0, isJoined ? lineStartNear(now, text) : now).split("\n").length;
  };
  const start = lineNow(lines.start);
  const end = isJoined ? start + lines.end - lines.start : lineNow(lines.end);
  return { start, end: Math.max(start, end) };
}

/** The nearest start of a line that isn't empty, as every passage begins with one. */
function lineStartNear(place: number, text: string): number {
  const before = text.lastIndexOf("\n", place - 1) + 1;
  const after = text.indexOf("\n", place) + 1 || text.length;
  const start = place - before < after - place ? before : after;
  return start + text.slice(start).search(/\S|$/);
}

/** The line at which the text still has what the agent was shown, word for word; of several the nearest. */
function lineOfShown({ first, text: shown }: ShownLines, text: string): number | undefined {
  const [all, piece] = [`\n${text}\n`, `\n${shown}\n`];
  const old = lineStart(text, first - 1);
  let nearest = all.indexOf(piece, old);
  for (let at = all.indexOf(piece); at >= 0 && at < old; ) {
    if (nearest < 0 || old - at < Math.abs(nearest - old)) nearest = at;
    // The next one may begin with the line end of this one.
    at = all.indexOf(piece, at + piece.length - 1);
  }
  return nearest < 0 ? undefined : all.slice(0, nearest).split("\n").length;
}

/** A search shows a long passage in part, and says how many characters are missing on each side. */
const SHOWN_PASSAGE = /^(?:\[(\d+) characters before\] …)?(.*?)(… \[\d+ more characters\])?$/;

/**
 * The line at which the text still has a passage that a search has shown; of several the nearest. A search joins the
 * lines of a passage by spaces, without what each begins and ends with.
 */
function lineOfPassage({ first, text: shown }: ShownLines, text: string): number | undefined {
  const [, missing = "0", words, isCut] = SHOWN_PASSAGE.exec(shown) ?? [];
  if (!words) return undefined;
  // The empty one at the end gives the last line its end.
  const lines = [...text.split("\n").map((line) => line.trim()), ""];
  const joined = lines.join(" ");
  const lineAt = new Map<number, number>();
  let next = 0;
  for (const [index, line] of lines.entries()) {
    lineAt.set(next, index + 1);
    next += line.length + 1;
  }
  let nearest: number | undefined;
  for (let at = joined.indexOf(words); at >= 0; at = joined.indexOf(words, at + 1)) {
    const line = lineAt.get(at - Number(missing));
    if (line === undefined || !(isCut || lineAt.has(at + words.length + 1))) continue;
    if (nearest === undefined || Math.abs(line - first) < Math.abs(nearest - first)) nearest = line;
  }
  return nearest;
}

/** Where a line begins, counted from 0, or else the text's end. */
function lineStart(text: string, line: number): number {
  let at = 0;
  for (let left = line; left > 0; left--) at = text.indexOf("\n", at) + 1 || text.length;
  return at;
}

/** A citation's lines, clamped to those that the text has. Throws when it names none. */
export function resolveCitationLines(
  lineCount: number,
  { lines }: Pick<CitationTarget, "lines">,
): LineRange {
  if (!lines) {
    throw new Error("citation has no line range — a text document can only be located by lines");
  }
  if (lineCount < 1)
    throw new Error(`cannot resolve a citation in a document of ${lineCount} lines`);
  if (lines.end < lines.start) {
    throw new Error(`citation line range is inverted: lines ${lines.start}–${lines.end}`);
  }
  const start = Math.min(Math.max(lines.start, 1), lineCount);
  return { start, end: Math.min(Math.max(lines.end, start), lineCount) };
}
