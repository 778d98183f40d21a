import { opensWithFigure } from "@kyr/node-kit/prose.ts";
import { BLOCK_MARKER, sentencesOf, withoutWordMarkup, wordsOf } from "../text/words.ts";

/** A line break ends a statement only at an empty line, a heading, a list item or a table's row. */
const BLOCK_START = /^\s*(?:$|\||#|\d{1,9}[.)]\s)/;

/** The row of a table has this between its columns. */
export const COLUMN_BORDER = /(?<=^|\s)\|(?=\s|$)/;

const STRUCK_OUT = /~~(?=\S)[^~]+(?<=\S)~~/g;

/** A text without Word markup and without what was deleted or struck out. */
export function currentText(text: string): string {
  return withoutWordMarkup(text.replace(STRUCK_OUT, " "));
}

const startsBlock = (line: string) =>
  BLOCK_MARKER.test(line) ||
  COLUMN_BORDER.test(line) ||
  (BLOCK_START.test(line) && !opensWithFigure(line));

/** The sentences of a text, each with the marker of a list's item that it opens with. */
function markedSentencesOf(text: string): string[] {
  const blocks: string[][] = [];
  let above = "";
  let isApart = false;
  for (const line of text.replace(ITEM_IN_LINE, "\n• ").split("\n")) {
    if (line.trim() === "") {
      isApart = true;
      continue;
    }
    const isPart = isApart ? /^\P{L}*\p{Ll}/u.test(line) && !FINISHED.test(above) : true;
    const endsAbove = above.startsWith("#") || COLUMN_BORDER.test(above);
    const goesOn = isPart && !startsBlock(line) && !endsAbove;
    if (goesOn && blocks.length > 0) blocks.at(-1)!.push(line);
    else blocks.push([line]);
    above = line;
    isApart = false;
  }
  return blocks.flatMap((lines) => sentencesOf(lines.join(" ").replace(/\s+/g, " ")));
}

const FINISHED = /[.!?…。！？]["'”’»)\]]*\s*$/;

/** Where a list's items were joined to one line. */
const ITEM_IN_LINE = /\s•\s+/g;

/** The sentences of a claim, all of which it states. */
export function statementsOf(text: string): string[] {
  return withoutMarkers(markedSentencesOf(text));
}

/** The sentences of a passage that say something without the others. */
export function independentStatementsOf(text: string): string[] {
  return withoutMarkers(withoutDependentItems(withoutSpeech(markedSentencesOf(text))));
}

function withoutMarkers(sentences: readonly string[]): string[] {
  return sentences
    .map((sentence) => sentence.replace(BLOCK_MARKER, ""))
    .filter((sentence) => wordsOf(sentence).length > 0);
}

/**
 * Leaves out what says something only together with other sentences: the items below "If the rent is
 * late:", and "The tenant may sublet" above the item "with consent".
 */
function withoutDependentItems(sentences: readonly string[]): string[] {
  const kept: string[] = [];
  /** The marker of the sentence that the items depend on. The next one marked so ends them. */
  let holder: { kind: string | undefined } | undefined;
  for (const [index, sentence] of sentences.entries()) {
    const kind = itemKind(sentence);
    if (holder && kind && kind !== holder.kind) continue;
    if (!kind && /:\s*$/.test(sentences[index - 1] ?? "")) continue;
    if (kind) holder = undefined;
    const next = sentences[index + 1] ?? "";
    const nextKind = itemKind(next);
    const hasItems = nextKind !== undefined && nextKind !== kind && !FINISHED.test(sentence);
    const goesOn = /[:,]\s*$/.test(sentence) || /^\p{Ll}/u.test(withoutItemMarker(next));
    if ((hasItems && goesOn) || sentence.split(/:\s+/).slice(1).some(itemKind)) holder = { kind };
    if (!hasItems && !REMARK.test(next) && !isRest(sentence)) kept.push(sentence);
  }
  return kept;
}

/** Whether the sentence began on the page or in the paragraph before, and perhaps with a condition. */
const isRest = (sentence: string) => /^\p{Ll}+[\s,]/u.test(withoutItemMarker(sentence));

/** A sentence in brackets, which may restrict the one before it. */
const REMARK = /^\(\p{Lu}[\p{L}\s]/u;

const QUOTED = /[“„«»][^“”„«»]*[“”«»]/g;
const OPENING_QUOTE = /[“„«](?=\s?[\p{L}\d])/u;
const CLOSING_QUOTE = /[“”»][.,;)]*\s*$/;
/** In sentences. */
const LONGEST_SPEECH = 50;

/** Leaves out what goes on with somebody's words, as in "Keller says: “The flat is damp. It is void.”" */
function withoutSpeech(sentences: readonly string[]): string[] {
  const kept: string[] = [];
  for (let index = 0; index < sentences.length; index += 1) {
    const sentence = sentences[index]!;
    kept.push(sentence);
    if (sentence.replace(QUOTED, "").search(OPENING_QUOTE) <= 0) continue;
    const further = sentences.slice(index + 1, index + LONGEST_SPEECH);
    index += further.findIndex((one) => CLOSING_QUOTE.test(one)) + 1;
  }
  return kept;
}

function withoutItemMarker(sentence: string): string {
  const text = sentence.replace(BLOCK_MARKER, "");
  return opensWithFigure(text) ? text : text.replace(CLAUSE_NUMBER, "");
}

/** The form of an item's marker: "1." also for "2.", "(a)" also for "(b)". */
function itemKind(sentence: string): string | undefined {
  const [marker] = /^\s*[#>]/.test(sentence)
    ? []
    : (BLOCK_MARKER.exec(sentence) ?? CLAUSE_NUMBER.exec(sentence) ?? []);
  if (!marker || opensWithFigure(sentence)) return undefined;
  return marker
    .trim()
    .replace(/\d+/g, "1")
    .replace(/[a-z]+/i, "a");
}

/** A sentence without the number of its clause, which a claim need not repeat. A day stays. */
export function withoutNumber(sentence: string): string[] {
  const rest = sentence.replace(CLAUSE_NUMBER, "");
  return rest === sentence || opensWithFigure(sentence) ? [] : [rest];
}

const CLAUSE_NUMBER =
  /^\s*(?:\d{1,4}(?:\.\d{1,4}){1,5}\.?|\d{1,4}[.)]|\((?:\d{1,4}|[ivx]{1,5}|[A-Za-z])\))\s+/;
