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
    // A choice can't keep the words that it shares with its replacement.
    const replace = choicesIn(match).length > 0 ? replaceLive : replaceWords;
    return replace(current, match, replacement, editing);
  }, paragraph);
  return { paragraph: replaced, count: changes.length };
}

/**
 * Leaves the words that the match and its replacement share at either end, so that they are not
 * tracked and keep their formatting, links and fields.
 */
function replaceWords(
  paragraph: XmlElement,
  match: Match,
  replacement: string,
  editing: Editing,
): XmlElement {
  const [old, fresh] = [tokensOf(match.text), tokensOf(replacement)];
  let head = 0;
  for (; old.length > 0 && old[0] === fresh[0]; fresh.shift()) head += old.shift()!.length;
  for (; old.length > 0 && old.at(-1) === fresh.at(-1); fresh.pop()) old.pop();
  const text = fresh.join("");
  const { length } = old.join("");
  const offsetAt = (count: number) => liveOffset(paragraph, match.begin, count);
  if (head + length === 0) {
    return insertText(paragraph, { offset: match.begin, side: "before" }, text, editing).paragraph;
  }
  const end = offsetAt(head + length - 1) + 1;
  return replaceLive(paragraph, { begin: length > 0 ? offsetAt(head) : end, end }, text, editing);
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
