import { blank } from "@kyr/node-kit/markdown-fences.ts";
import { CODE_SPAN_MARKER, FENCE_MARKER, maskCode, maskDelimitedRuns } from "./code-masks.ts";

/** The Markdown that is rendered for a text part. Citation offsets count in this text. */
export function sourceOf(part: { text: string; streaming?: boolean }): string {
  return bracketSpacedLinkDestinations(safeStreamingMarkdown(part.text, part.streaming === true));
}

/**
 * While a text streams, withholds the end of its last line where that would change its looks a
 * moment later: an unfinished link, web address, bold run or code span.
 */
export function safeStreamingMarkdown(text: string, streaming: boolean): string {
  if (!streaming) return text;
  const fenceMasked = maskDelimitedRuns(text, FENCE_MARKER);
  const codeMasked = maskDelimitedRuns(fenceMasked, CODE_SPAN_MARKER);
  const cuts = [
    withholdTrailingLinkOrImage(codeMasked),
    withholdTrailingAutolink(codeMasked),
    withholdOddDelimiterRun(codeMasked, /\*\*/g, (masked, _, end) => canOpenEmphasis(masked, end)),
    withholdOddDelimiterRun(codeMasked, /__/g, canOpenUnderscore),
    withholdOddDelimiterRun(fenceMasked, CODE_SPAN_MARKER),
  ];
  return text.slice(0, Math.min(...cuts.map((cut) => bound(text, cut))));
}

// Each rule returns the offset to cut at; the length of its text means no cut.

/** Nothing is withheld from a line that has ended. */
function bound(text: string, candidate: number): number {
  return candidate > text.lastIndexOf("\n") ? candidate : text.length;
}

function withholdTrailingLinkOrImage(text: string): number {
  const open = text.lastIndexOf("[");
  const close = open < 0 ? -1 : text.indexOf("]", open);
  if (close < 0) return text.length;
  const after = text.slice(close + 1);
  const isUnfinished = after === "" || (after[0] === "(" && !hasClosedLinkDestination(after));
  return isUnfinished ? open : text.length;
}

/** `after` begins with the parenthesis that opens the destination. */
function hasClosedLinkDestination(after: string): boolean {
  let depth = 1;
  let isInAngles = false;
  let hasStarted = false;
  for (let index = 1; index < after.length; index++) {
    const char = after[index]!;
    if (char === "\\") index++;
    else if (isInAngles) isInAngles = char !== ">";
    else if (char === "<" && !hasStarted) isInAngles = true;
    else if (char === "(") depth++;
    else if (char === ")" && --depth === 0) return true;
    hasStarted ||= /\S/.test(char);
  }
  return false;
}

function withholdTrailingAutolink(text: string): number {
  // Searching beyond the last ")" would scan the rest of the text once for every open "](".
  const closedEnd = text.lastIndexOf(")") + 1;
  const masked = text.slice(0, closedEnd).replace(/\]\([^)]*\)/g, blank) + text.slice(closedEnd);
  let wordStart = masked.length;
  while (wordStart > 0 && /\S/.test(masked[wordStart - 1]!)) wordStart--;
  const address = masked.slice(wordStart).search(/(?:https?:\/\/|www\.)\S/i);
  return address < 0 ? text.length : wordStart + address;
}

function withholdOddDelimiterRun(
  text: string,
  pattern: RegExp,
  canOpen: (text: string, start: number, end: number) => boolean = () => true,
): number {
  const runs = [...text.matchAll(pattern)];
  if (runs.length % 2 === 0) return text.length;
  const last = runs.at(-1)!;
  return canOpen(text, last.index, last.index + last[0].length) ? last.index : text.length;
}

function canOpenEmphasis(text: string, matchEnd: number): boolean {
  return !/\s/.test(text.charAt(matchEnd));
}

function canOpenUnderscore(text: string, matchStart: number, matchEnd: number): boolean {
  return canOpenEmphasis(text, matchEnd) && !/[A-Za-z0-9]/.test(text.charAt(matchStart - 1));
}

/**
 * Puts angle brackets around relative link destinations that hold white space, such as
 * `My Report.pdf#page=2`, which Markdown would otherwise not read as links.
 */
export function bracketSpacedLinkDestinations(text: string): string {
  const masked = maskCode(text);
  const closingOf = matchParens(masked);
  let repaired = "";
  let copiedTo = 0;
  let examinedTo = 0;
  for (const labelEnd of labelledDestinations(masked)) {
    const end = closingOf.get(labelEnd + 1);
    // What looks like a link inside another link's destination is part of that destination.
    if (end === undefined || labelEnd < examinedTo) continue;
    examinedTo = end;
    const start = labelEnd + 2;
    const replacement = repairDestination(text.slice(start, end).trim());
    if (replacement === undefined) continue;
    repaired += text.slice(copiedTo, start) + replacement;
    copiedTo = end;
  }
  return repaired + text.slice(copiedTo);
}

/** Maps the offset of each "(" to that of its ")" on the same line. */
function matchParens(text: string): Map<number, number> {
  const closingOf = new Map<number, number>();
  const open: number[] = [];
  for (let index = 0; index < text.length; index++) {
    const char = text[index];
    if (char === "\\") index++;
    else if (char === "\n") open.length = 0;
    else if (char === "(") open.push(index);
    else if (char === ")" && open.length > 0) closingOf.set(open.pop()!, index);
  }
  return closingOf;
}

/** The offset of every "]" that ends a label and is followed by "(". */
function labelledDestinations(text: string): number[] {
  const labelEnds: number[] = [];
  let openLabels = 0;
  for (let index = 0; index < text.length; index++) {
    const char = text[index];
    if (char === "\\") index++;
    else if (char === "\n" && startsBlankLine(text, index + 1)) openLabels = 0;
    else if (char === "[") openLabels++;
    else if (char === "]" && openLabels > 0) {
      openLabels--;
      if (text[index + 1] === "(") labelEnds.push(index);
    }
  }
  return labelEnds;
}

const BLANK_LINE = /[ \t\r]*(?:\n|$)/y;

function startsBlankLine(text: string, index: number): boolean {
  BLANK_LINE.lastIndex = index;
  return BLANK_LINE.test(text);
}

const DESTINATION_WITH_TITLE = /^\S+\s+(?:"[^"]*"|'[^']*'|\([^()]*\))$/;
const SPACED_DESTINATION_WITH_TITLE = /^(.*\S)\s+("[^"]*"|'[^']*')$/s;

function repairDestination(destination: string): string | undefined {
  if (!/\s/.test(destination) || /[<>]/.test(destination)) return undefined;
  const [path = "", fragment] = destination.split("#", 2);
  if (path.includes(":")) return undefined;
  if (fragment !== undefined && !/^[a-z]+=/i.test(fragment)) return undefined;
  if (DESTINATION_WITH_TITLE.test(destination)) return undefined;
  const titled = SPACED_DESTINATION_WITH_TITLE.exec(destination);
  return titled ? `<${titled[1]}> ${titled[2]}` : `<${destination}>`;
}
