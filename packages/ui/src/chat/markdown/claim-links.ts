/*
 * Takes the links out of one Markdown block. A link that is part of its sentence leaves its label
 * behind; a citation mark leaves nothing, and may end the sentence before it.
 */

/** The minimum number of words in a claim. */
const MIN_CLAIM_WORDS = 4;

/** The paragraph separator, at which the sentence segmenter always ends a sentence. */
const BREAK = "\u2029";

const SENTENCE_END = "[.!?。！？]";
const DESTINATION = String.raw`\((?:<[^<>]*>|(?:[^()\s]|\([^()]*\))*)\)`;
const LINK = String.raw`\[([^\]]*)\]${DESTINATION}`;

/**
 * Matches a link label with its optional destination. Consuming labels that have none keeps the
 * search linear in a text full of "[".
 */
const LINK_CANDIDATE = new RegExp(String.raw`\[([^\]]*)(\]${DESTINATION})?`, "g");
const LONE_LINK = new RegExp(String.raw`^\s*${LINK}\s*$`);
const ENDED = new RegExp(String.raw`${SENTENCE_END}[”’"')\]*_]*\s*$`);

// These look at the text that follows a link.
const END_OF_PAIR = new RegExp(String.raw`^\s*·\s*${LINK}(?=\s*${SENTENCE_END})`);
const CHAINED = /^\s*(?:(?:[,;&·]|and\b)\s*)?(?=\[)/;
const NUMBERED_LABEL = /^\[\s*\d+\s*\]/;
const CLOSING_PUNCTUATION = new RegExp(String.raw`^\s*(${SENTENCE_END})`);
const NEW_SENTENCE = new RegExp(String.raw`^\s*(?:\p{Lu}|\||${SENTENCE_END}|$)`, "u");
const SAME_SENTENCE = /^\s*\p{Ll}/u;

/** Where one link stood in the block, and where that is in the text without links. */
export interface PlacedLink {
  readonly start: number;
  readonly end: number;
  readonly position: number;
  readonly isMark: boolean;
}

/** A block after its links have been resolved. */
export interface Prose {
  readonly text: string;
  /** The block is a table row of short cells, which is one claim as a whole. */
  readonly byCell: boolean;
  readonly links: readonly PlacedLink[];
}

/** Whether a link's label only numbers it. */
export function isNumeral(label: string): boolean {
  return /^\s*\d+\s*$/.test(label);
}

/** Resolves every link of a block that has been put on one line. */
export function withoutLinks(block: string): Prose {
  const byCell = citesByCell(block);
  const output = new Output();
  const links: PlacedLink[] = [];
  let consumed = 0;
  for (const { 0: link, 1: label = "", 2: destination, index } of block.matchAll(LINK_CANDIDATE)) {
    if (!destination || index < consumed) continue;
    output.append(block.slice(consumed, index));
    consumed = index + link.length;
    const pair = byCell ? undefined : END_OF_PAIR.exec(block.slice(consumed))?.[0];
    consumed += pair?.length ?? 0;
    const rest = block.slice(consumed);
    const standsApart = output.hasEnded && (CHAINED.test(rest) || NEW_SENTENCE.test(rest));
    const isMark = !byCell && (pair !== undefined || isNumeral(label) || standsApart);
    links.push({ start: index, end: consumed, position: output.text.length, isMark });
    if (isMark) consumed += closeMark(output, rest);
    else output.append(label);
  }
  return { text: output.text + block.slice(consumed), byCell, links };
}

/**
 * Ends the sentence if the citation mark ends it. Returns how much of `rest` was consumed with the
 * mark.
 */
function closeMark(output: Output, rest: string): number {
  const { hasEnded } = output;
  const closing = CLOSING_PUNCTUATION.exec(rest);
  if (closing) {
    output.append(hasEnded ? BREAK : closing[1] + BREAK);
    return closing[0].length;
  }
  const separator = CHAINED.exec(rest)?.[0];
  if (separator !== undefined && (hasEnded || NUMBERED_LABEL.test(rest.slice(separator.length)))) {
    if (hasEnded) output.append(BREAK);
    return separator.length;
  }
  if (hasEnded && !SAME_SENTENCE.test(rest)) output.append(BREAK);
  return 0;
}

/** How much of a text's end decides whether its last sentence has ended. */
const ENDING_CHARS = 64;

/**
 * The text being built. Its ending is stored separately, so that the cost of a link does not grow
 * with the text before it.
 */
class Output {
  text = "";
  #ending = "";

  append(piece: string): void {
    this.text += piece;
    this.#ending = (this.#ending + piece).replace(/\s+/g, " ").slice(-ENDING_CHARS);
  }

  get hasEnded(): boolean {
    return ENDED.test(this.#ending);
  }
}

function citesByCell(block: string): boolean {
  if (!block.trimStart().startsWith("|")) return false;
  let hasWordedLink = false;
  for (const cell of block.split("|")) {
    const label = LONE_LINK.exec(cell)?.[1];
    if (label !== undefined) hasWordedLink ||= !isNumeral(label);
    else if (hasClaimLength(cell)) return false;
  }
  return hasWordedLink;
}

const words = new Intl.Segmenter(undefined, { granularity: "word" });

/** Whether a text of any script has enough words and numbers to be a claim. */
export function hasClaimLength(text: string): boolean {
  // Spares the segmenter the thousands of empty cells that a model may write in one row.
  if (text.length < MIN_CLAIM_WORDS) return false;
  let count = 0;
  for (const { isWordLike } of words.segment(text)) {
    if (isWordLike && ++count === MIN_CLAIM_WORDS) return true;
  }
  return false;
}
