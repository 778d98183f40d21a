import { uniquePieces } from "@kyr/node-kit/common-pieces.ts";
import {
  deletionOf,
  isFormChoice,
  liveTextOf,
  OBJECT_CHARACTER,
  piecesOf,
  plainTextOf,
  type TextRange,
} from "../model/pieces.ts";
import type { XmlElement } from "../xml/tree.ts";
import type { Editing } from "./editing.ts";
import { insertText, replaceRange } from "./text.ts";

/** A match in a paragraph. Its range may span deleted text, which `text` leaves out. */
export interface Match extends TextRange {
  readonly text: string;
}

/** A search for literal text, or for a pattern, as a global regular expression. */
export function globalPattern(pattern: string | RegExp): RegExp {
  if (typeof pattern === "string") return new RegExp(RegExp.escape(pattern), "g");
  return new RegExp(pattern.source, `${pattern.flags.replace(/[gy]/g, "")}g`);
}

/** The non-empty matches in a paragraph's text, ignoring deleted text. */
export function liveMatches(paragraph: XmlElement, pattern: RegExp): Match[] {
  return [...liveTextOf(paragraph).matchAll(pattern)]
    .filter(([text]) => text !== "")
    .map(({ 0: text, index }) => ({
      text,
      begin: liveOffset(paragraph, 0, index),
      end: liveOffset(paragraph, 0, index + text.length - 1) + 1,
    }));
}

/** The offset reached by advancing `count` characters from `from`, not counting deleted ones. */
function liveOffset(paragraph: XmlElement, from: number, count: number): number {
  let rest = count;
  for (const piece of piecesOf(paragraph)) {
    if (piece.end <= from || deletionOf(piece)) continue;
    const begin = Math.max(piece.begin, from);
    if (begin + rest < piece.end) return begin + rest;
    rest -= piece.end - begin;
  }
  return plainTextOf(paragraph).length;
}

/**
 * Replaces the matches in a paragraph. Those that hold an object or a part of a choice in a form, or would
 * not change, are left.
 */
export function replaceMatches(
  paragraph: XmlElement,
  pattern: RegExp,
  replacementFor: (matched: string) => string,
  editing: Editing,
): { paragraph: XmlElement; count: number } {
  const choices = piecesOf(paragraph).filter(isFormChoice);
  const choicesIn = ({ begin, end }: Match) =>
    choices.filter((choice) => choice.begin < end && begin < choice.end);
  const cutsChoice = (match: Match) =>
    choicesIn(match).some(({ begin, end }) => begin < match.begin || match.end < end);
  const changes = liveMatches(paragraph, pattern)
    .filter((match) => !match.text.includes(OBJECT_CHARACTER) && !cutsChoice(match))
    .map((match) => ({ match, replacement: replacementFor(match.text) }))
    .filter(({ match, replacement }) => replacement !== match.text);
  const replaced = changes.reduceRight((current, { match, replacement }) => {
    const parts = changedParts(match.text, replacement).map(({ begin, end, text }): Match => {
      const offsetAt = (count: number) => liveOffset(paragraph, match.begin, count);
      const last = end > 0 ? offsetAt(end - 1) + 1 : match.begin;
      return { begin: begin < end ? offsetAt(begin) : last, end: last, text };
    });
    // A choice can't be changed in part.
    const changed = parts.some(cutsChoice) ? [{ ...match, text: replacement }] : parts;
    return changed.reduceRight((result, { begin, end, text }) => {
      if (end > match.begin) return replaceLive(result, { begin, end }, text, editing);
      return insertText(result, { offset: begin, side: "before" }, text, editing).paragraph;
    }, current);
  }, paragraph);
  return { paragraph: replaced, count: changes.length };
}

/** The most parts of a match that are changed one by one, each of which rebuilds the paragraph. */
const MOST_PARTS = 50;

/**
 * What of a text has to be replaced. The words that its replacement shares with it are not tracked, and keep
 * their formatting, links and fields.
 */
function changedParts(text: string, replacement: string): Match[] {
  const parts = differencesOf(text, replacement);
  if (parts.length <= MOST_PARTS) return parts;
  const [{ begin }, { end }] = [parts[0]!, parts.at(-1)!];
  return [{ begin, end, text: replacement.slice(begin, replacement.length - text.length + end) }];
}

/** What differs between a text, which begins at `start`, and its replacement. */
function differencesOf(text: string, replacement: string, start = 0): Match[] {
  let [old, fresh] = [tokensOf(text), tokensOf(replacement)];
  let head = 0;
  while (head < old.length && old[head] === fresh[head]) head++;
  let begin = start + old.slice(0, head).join("").length;
  [old, fresh] = [old.slice(head), fresh.slice(head)];
  while (old.length > 0 && old.at(-1) === fresh.at(-1)) {
    old.pop();
    fresh.pop();
  }
  if (old.length + fresh.length === 0) return [];
  const shared = uniquePieces(old, fresh).filter(([at]) => old[at]!.trim() !== "");
  if (shared.length === 0) {
    return [{ begin, end: begin + old.join("").length, text: fresh.join("") }];
  }
  let [from, since] = [0, 0];
  return [...shared, [old.length, fresh.length] as const].flatMap(([at, to]) => {
    const part = old.slice(from, at).join("");
    const differences = differencesOf(part, fresh.slice(since, to).join(""), begin);
    begin += part.length + (old[at]?.length ?? 0);
    [from, since] = [at + 1, to + 1];
    return differences;
  });
}

/** The words of a text and the gaps between them. */
function tokensOf(text: string): string[] {
  return text.match(/\s+|\S+/g) ?? [];
}

/** Deleted text inside the range stays, even when the replacement is not tracked. */
function replaceLive(
  paragraph: XmlElement,
  range: TextRange,
  text: string,
  editing: Editing,
): XmlElement {
  const gap = piecesOf(paragraph).findLast(
    (piece) =>
      piece.text !== "" &&
      piece.begin >= range.begin &&
      piece.end <= range.end &&
      deletionOf(piece),
  );
  if (!gap || editing.author !== null)
    return replaceRange(paragraph, range, text, editing).paragraph;
  const shortened = replaceRange(
    paragraph,
    { begin: gap.end, end: range.end },
    "",
    editing,
  ).paragraph;
  return replaceLive(shortened, { begin: range.begin, end: gap.begin }, text, editing);
}
