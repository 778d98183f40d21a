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
import { rewordRange } from "./reword.ts";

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
  const replaced = changes.reduceRight(
    (current, { match, replacement }) =>
      rewordRange(current, match, [{ text: replacement }], editing).paragraph,
    paragraph,
  );
  return { paragraph: replaced, count: changes.length };
}
