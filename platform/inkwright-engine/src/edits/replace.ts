import { deletionOf, OBJECT_CHARACTER, piecesOf, type TextRange } from "../model/pieces.ts";
import type { XmlElement } from "../xml/tree.ts";
import type { Editing } from "./editing.ts";
import { replaceRange } from "./text.ts";

/** A match in a paragraph. Its range may span deleted text, which `text` leaves out. */
export interface Match extends TextRange {
  readonly text: string;
}

/** A search for literal text, or for a pattern, as a global regular expression. */
export function globalPattern(pattern: string | RegExp, literalFlags = ""): RegExp {
  if (typeof pattern === "string") return new RegExp(RegExp.escape(pattern), `g${literalFlags}`);
  return new RegExp(pattern.source, `${pattern.flags.replace(/[gy]/g, "")}g`);
}

/** The matches that are not empty in the text of a paragraph that is not deleted. */
export function liveMatches(paragraph: XmlElement, pattern: RegExp): Match[] {
  const live = piecesOf(paragraph).filter((piece) => piece.text !== "" && !deletionOf(piece));
  function offsetOf(liveOffset: number): number {
    let rest = liveOffset;
    let index = 0;
    for (; rest >= live[index]!.text.length; index++) rest -= live[index]!.text.length;
    return live[index]!.begin + rest;
  }
  return [
    ...live
      .map(({ text }) => text)
      .join("")
      .matchAll(pattern),
  ]
    .filter(([text]) => text !== "")
    .map(({ 0: text, index }) => ({
      text,
      begin: offsetOf(index),
      end: offsetOf(index + text.length - 1) + 1,
    }));
}

/** Replaces the matches in a paragraph. Those that hold an object, or would not change, are left. */
export function replaceMatches(
  paragraph: XmlElement,
  pattern: RegExp,
  replacementFor: (matched: string) => string,
  editing: Editing,
): { paragraph: XmlElement; count: number } {
  const changes = liveMatches(paragraph, pattern)
    .filter(({ text }) => !text.includes(OBJECT_CHARACTER))
    .map((match) => ({ match, replacement: replacementFor(match.text) }))
    .filter(({ match, replacement }) => replacement !== match.text);
  const replaced = changes.reduceRight(
    (current, { match, replacement }) => replaceLive(current, match, replacement, editing),
    paragraph,
  );
  return { paragraph: replaced, count: changes.length };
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
