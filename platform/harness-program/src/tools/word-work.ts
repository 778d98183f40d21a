// The work of the Word tools. A thread runs it, so that a large document doesn't stop the program.
import type { BlockEditResult, ChangeOptions, InsertPosition } from "@kyr/authoring/block-edits.ts";
import {
  type BlockSummary,
  hasTrackedChange,
  resolveId,
  summaryAt,
} from "@kyr/authoring/blocks.ts";
import type { AuthoringDocument } from "@kyr/authoring/document.ts";
import { replaceEachCallback } from "@kyr/authoring/document-callbacks.ts";
import { parseInline } from "@kyr/authoring/edit-lines.ts";
import type { Decision } from "@kyr/authoring/revision-decision.ts";
import { replacementsIn, withCharactersOf } from "@kyr/authoring/word-hunks.ts";
import {
  BEFORE_TYPED_ASTERISK,
  isRunningText,
  languageOf,
  opensWithFigure,
} from "@kyr/node-kit/prose.ts";
import { figuresOnTheLine } from "@kyr/node-kit/raised-figures.ts";
import { withSymbolsOf } from "@kyr/node-kit/symbol-characters.ts";
import { withBoxesOf } from "@kyr/node-kit/tick-boxes.ts";
import { typesetLike } from "@kyr/node-kit/typed-characters.ts";
import { typedNumberIn } from "@kyr/node-kit/typed-numbers.ts";
import { blockTarget } from "../documents/citation-target.ts";
import {
  bulletedIn,
  CLAUSE_MARKER,
  clauseNumbersOf,
  headingLevelsOf,
  headingMark,
} from "../documents/clause-numbers.ts";
import { indexWord, onOneLine } from "../documents/word-index.ts";
import { newIdLine, type Place, type SeenNumbers } from "./insertions.ts";
import { leftInIndex, tellingSideEffects } from "./side-effects.ts";
import { counted } from "./tool.ts";

/** An open document, and what the agent calls it. */
interface NamedDocument {
  document: AuthoringDocument;
  name: string;
}

/** How a change is made. */
interface ChangeArguments {
  /** The name to work under. */
  propose?: string;
  untracked?: boolean;
}

/** The name under which changes are proposed, unless the model or the app gives another. */
export const DEFAULT_AUTHOR = "Document Assistant";

/** Most blocks that are shown after their words were replaced. */
const MAX_CHANGED_SHOWN = 20;

/** What `read` shows of strikeout and comments. Copied into a new text, it would become words. */
const SHOWN_MARKUP = /~~|\{>>(?:(?!\{>>).)*?<<\}/g;
/** A tracked change as `read` shows it; the group is what it inserts. */
const SHOWN_CHANGE = /\{(?:--[^{}]*--|\+\+([^{}]*)\+\+)\}/g;

/** A line break as `read` shows it. */
const SHOWN_BREAK = /<br ?\/?>/g;

const PLAIN_ONLY =
  "replace-text writes plain text, in which these marks would show, so nothing was changed. Use edit-block for bold and italic words.";

/** What each tool does to an open document. It returns a description of the outcome. */
export const WORD_WORK = {
  async editBlock(
    { document, name }: NamedDocument,
    args: ChangeArguments & {
      id: string;
      text: string;
      style?: string;
      seen?: SeenNumbers | undefined;
    },
  ) {
    const options = { ...changeOptions(args), style: args.style };
    const { text: old, path } = resolveId(await document.elementsNow(), args.id);
    if (!NOTE_MARKER.test(old)) refuseNotes(args.text);
    refuseLinks(args.text, old);
    const known = numbersKnown(name, args.seen);
    const written = args.text.trim() && (await withoutWhatReadAdds(document, { ...args, known }));
    const text = await inItsCharacters(document, withCharactersOf(old, written));
    // A block with tracked changes can't be reworded, but its words can be emphasised.
    let count = hasTrackedChange(old)
      ? await document.emphasise(path, text, { ...options, isExact: true })
      : 0;
    if (count === 0) {
      count = (await document.editBlock(args.id, text, options)).count;
      count += await document.emphasise(path, text, { ...options, isExact: count === 0 });
    }
    const heading = count > 0 ? "The block now reads:" : "The block already reads so:";
    const now = summaryAt(await document.elementsNow(), path);
    return withBlocks(heading, await asRead(document, now ? [now] : []), name);
  },

  async insertBlock(
    { document, name }: NamedDocument,
    args: ChangeArguments & Place & { text: string },
  ) {
    refuseNotes(refuseLinks(args.text));
    const above = args.after ? resolveId(await document.elementsNow(), args.after) : undefined;
    const result = await document.insertBlocks(
      await inItsCharacters(document, withSigns(withoutShownMarkup(args.text))),
      { ...positionOf(args), past: args.past, known: numbersKnown(name, args.seen) },
      changeOptions(args),
    );
    const blocks = await asRead(document, result.blocks);
    const inserted = withBlocks(`Inserted ${counted(result.count, "block")}:`, blocks, name);
    const aboveNow = above && summaryAt(await document.elementsNow(), above.path);
    if (!aboveNow || aboveNow.id === above.id) return inserted;
    return `${inserted}\n${newIdLine(above.id, aboveNow.id)}`;
  },

  async removeBlocks({ document }: NamedDocument, args: ChangeArguments & { ids: string[] }) {
    return withRemoved("block", await document.removeBlocks(args.ids, changeOptions(args)), args);
  },

  async removeRows({ document }: NamedDocument, args: ChangeArguments & { ids: string[] }) {
    return withRemoved("row", await document.removeRows(args.ids, changeOptions(args)), args);
  },

  async replaceText(
    { document, name }: NamedDocument,
    {
      find,
      replacement,
      all,
      ...args
    }: ChangeArguments & { find: string; replacement: string; all?: boolean },
  ) {
    refuseClauseMarkers(replacement);
    if (!NOTE_MARKER.test(find)) refuseNotes(replacement);
    refuseLinks(replacement, find);
    if (hasEmphasis(replacement) && !hasEmphasis(find)) throw new Error(PLAIN_ONLY);
    const words = find.replace(SHOWN_BREAK, "\n");
    const isRaised = figuresOnTheLine(words) !== words;
    const raised = isRaised ? await document.textAsRead() : undefined;
    const text = await document.allText();
    const written = replacement.replace(SHOWN_CHANGE, "$1").replace(SHOWN_BREAK, "\n");
    const old = withSymbolsOf(text, withBoxesOf(text, words));
    const fresh = withBoxesOf(text, written);
    const replacements = replacementsIn(text, old, fresh, raised);
    const trial = await document.read((draft) => replaceEachCallback(draft, [...replacements]));
    if (trial.count === 0) {
      throw new Error(
        `That text doesn't stand in a paragraph of ${name}, or already reads so. Read it again to copy it, without its markup.`,
      );
    }
    if (trial.count > 1 && !all) {
      throw new Error(
        `That text stands in ${name} ${trial.count} times, so nothing was changed. Give more of the text around it, or set all.`,
      );
    }
    const known = new Set((await textsOf(document)).map(({ id }) => id));
    const { count } = await document.replaceEach(replacements, changeOptions(args));
    const left = await leftInIndex(document, [...replacements.keys()]);
    const outcome = `Replaced in ${counted(count, "place")}.${left}`;
    const changed = (await textsOf(document)).filter(({ id }) => !known.has(id));
    if (changed.length === 0 || changed.length > MAX_CHANGED_SHOWN) return outcome;
    const heading = `${outcome} ${changed.length === 1 ? "The block now reads" : "The blocks now read"}:`;
    return withBlocks(heading, await asRead(document, changed), name);
  },

  async listComments({ document, name }: NamedDocument) {
    const line = ({ author = "an unnamed author", text }: { author?: string; text: string }) =>
      `${author}: ${onOneLine(text)}`;
    const lines = (await document.comments()).flatMap((thread, index) => [
      `${index + 1}. ${thread.resolved ? "(resolved) " : ""}${line(thread)}`,
      ...thread.replies.map((reply) => `   Reply by ${line(reply)}`),
    ]);
    return lines.join("\n") || `${name} has no comments.`;
  },

  async replyComment(
    { document }: NamedDocument,
    { thread, text, ...args }: ChangeArguments & { thread: number | string; text: string },
  ) {
    const wanted = /^\d+$/.test(String(thread)) ? Number(thread) : thread;
    const reply = await document.replyToComment(wanted, refuseLinks(text), changeOptions(args));
    return `Replied as ${reply.author} to: ${onOneLine(reply.thread)}`;
  },

  async listRevisions({ document, name }: NamedDocument) {
    const lines = (await document.revisionsByBlock()).flatMap((group) => [
      group.id ? `Block ${group.id}: ${onOneLine(group.text)}` : "In no block:",
      ...group.revisions.map(
        ({ id, type, author = "an unnamed author", date, context, isBreak }) =>
          `- id ${id}, ${type} by ${author}${date ? ` on ${date}` : ""}: ${isBreak ? "only the paragraph break after " : ""}${JSON.stringify(context)}`,
      ),
    ]);
    return lines.join("\n") || `The body of ${name} has no tracked changes.`;
  },

  async decideRevisions(
    { document }: NamedDocument,
    args: { decision: Decision; ids?: string[]; author?: string; "include-others"?: boolean },
  ) {
    const { decision, ids, author, "include-others": includeOthers } = args;
    const count = await document[`${decision}Revisions`]({ ids, author }, { includeOthers });
    const outcome = `${counted(count, "tracked change")} ${decision}ed`;
    const hasMoves = ids !== undefined && count > new Set(ids).size;
    return `${outcome}${hasMoves ? ", as moved text is decided at its old and new place together" : ""}.`;
  },
};

/** Does a tool's work on a document. Returns a description of the outcome, side effects included. */
export function doWork(
  named: NamedDocument,
  work: keyof typeof WORD_WORK,
  args: object,
  isReading: boolean,
): Promise<string> {
  const run = () => WORD_WORK[work](named, args as never);
  return isReading ? run() : tellingSideEffects(named.document, run);
}

/**
 * Advice of the authoring package that names its functions for scripts, and what the agent can do
 * instead.
 */
const ADVICE: [string, string][] = [
  [
    "so it cannot be rewritten whole.",
    "so it cannot be rewritten whole. Change your own words in it, and those that nobody has changed, with replace-text.",
  ],
  ["edit its text instead", "edit its text, or remove its row with remove-rows"],
  ["Use edit() on the cell's paragraphs.", "Use replace-text for words in them."],
  [", or edit() and the engine's TextView.", "."],
  [
    "Use edit() on the block itself — for a table, its rows() and cells().",
    "Use replace-text with all set if every copy is to change, and a script if only this one is, as the authoring skill shows for the empty cells of a form. To insert something beside it, name the block on its other side.",
  ],
  [
    "these edits reach the body's paragraphs, tables and cells only",
    "use replace-text for words in it",
  ],
  ["is in a endnote", "is in an endnote"],
  [
    "add one with edit() and addTable(), or write it as paragraphs",
    "write it as paragraphs, or add the table by a script, as the authoring skill shows. A new row goes beside a cell of its table",
  ],
];

/** A message of the authoring package as advice that the agent can follow. */
export function forAgent(message: string): string {
  return ADVICE.reduce((text, [advice, own]) => text.replace(advice, own), message);
}

function changeOptions({ propose, untracked }: ChangeArguments): ChangeOptions {
  return { propose: !untracked, author: propose ?? DEFAULT_AUTHOR };
}

/** A new text with the quotation marks and tick boxes that the document has. */
async function inItsCharacters(document: AuthoringDocument, written: string): Promise<string> {
  const text = await document.allText();
  return withBoxesOf(text, typesetLike(text, written));
}

/** A new text without the marks that reading adds, but with those that the old one has as text. */
function withoutShownMarkup(written: string, old = ""): string {
  return written
    .replace(SHOWN_MARKUP, (mark) => (old.includes(mark) ? mark : ""))
    .replace(SHOWN_CHANGE, "$1");
}

/** A block's new text without the markup and the number that were copied from a read. */
async function withoutWhatReadAdds(
  document: AuthoringDocument,
  { id, text: written, known }: { id: string; text: string; known: ReadonlyMap<string, string> },
) {
  const elements = await document.elementsNow();
  const target = resolveId(elements, id);
  const { pointer } = elements
    .flatMap((element) => (element.kind === "table" ? [element, ...element.cells] : [element]))
    .find((element) => element.id === target.id)!;
  const mark = headingMark((await headingLevelsOf(document)).get(pointer));
  const shown = written.trimStart();
  const unmarked = mark && shown.startsWith(mark) ? shown.slice(mark.length) : written;
  const text = withSigns(withoutShownMarkup(unmarked, target.text).replace(CLAUSE_MARKER, ""));
  const place = target.kind === "cell" ? `${pointer}/elements/0` : pointer;
  if ((await bulletedIn(document)).has(place)) {
    return TYPED_BULLET.test(target.text) ? text : text.replace(TYPED_BULLET, "");
  }
  const number = (await clauseNumbersOf(document)).get(place);
  if (!number) return withTypedNumber(target.text, text);
  if (opensWithFigure(text, languageOf(await document.allText()))) return text;
  // Another change may have given the clause a new number since the model saw it.
  const [seen = number] = known
    .entries()
    .filter(([start]) => target.id.startsWith(start))
    .map(([, each]) => each);
  const ownNumber = [number, seen]
    .map((each) => openingNumber(each, Boolean(mark)))
    .find((each) => each.test(text));
  return !ownNumber || ownNumber.test(target.text) ? text : text.replace(ownNumber, "$1$3");
}

/** The bullet of a list item in Markdown. */
const TYPED_BULLET = /^\s*[-*+•]\s+/u;

/** A clause's new text with the number that is typed in front of the old one, if it has none itself. */
function withTypedNumber(old: string, text: string): string {
  const [mark] = /^\s*(?:#+\s+)?/.exec(text)!;
  const words = text.slice(mark.length);
  const [typed, own] = [old, words.replace(/\*|<\/?u>/g, "")].map(typedNumberIn);
  if (!typed) return text;
  const isTabbed = typed.gap.includes("\t");
  if (!own) {
    // "2.5 Zimmer" has no number.
    const mayBeAmount = /^\d+\.\d+$/.test(typed.written) && !isRunningText(old);
    // Only a tab or a sign tells "Article 3 – Term" from "Room 3 ceiling".
    const mayBeName = /^\p{L}+\.?\s[\p{L}\d.]*[\p{L}\d]$/u.test(typed.written);
    const isSure = typed.isSure && !mayBeAmount && !mayBeName && !opensWithFigure(old);
    const isWhole = old.trim() === typed.written;
    const isNumber = !isWhole && (isTabbed || isSure);
    return isNumber ? mark + typed.written + typed.gap + words : text;
  }
  // The gap after a number stays a tab, which the model writes as a space. An emphasised one stands as it was read.
  if (!isTabbed || !words.startsWith(own.written)) return text;
  return mark + own.written + typed.gap + words.slice(own.written.length).trimStart();
}

/** Matches a clause's automatic number where a text opens with it. "2.1(a)" is also written "(a)", "a)" or "a.". */
function openingNumber(number: string, isHeading: boolean): RegExp {
  // Without any punctuation, as in "3 months" or "A tenant", it is the first word of a sentence, but not in "3 Rent".
  const stop = isHeading && /^\d+$/.test(number) ? "(?:[.)]|(?=\\s+\\p{Lu}))" : "[.)]";
  const whole = RegExp.escape(number) + (/^\w+$/.test(number) ? stop : "\\.?");
  const [, last] = /.\(([^()]+)\)$/.exec(number) ?? [];
  const either = last ? `(?:${whole}|\\(?${RegExp.escape(last)}[.)])` : whole;
  return new RegExp(`^(\\s*(?:#+ )?)(?:(\\*+)${either}\\2|(\\**)${either})\\s+`, "u");
}

/** The Markdown of new blocks. Throws if it holds the marker of a clause's number. */
export function newMarkdown(text: string): string {
  return withSigns(refuseClauseMarkers(refuseNotes(refuseLinks(text))));
}

/** Escapes the asterisks of "12 * 900 + 3 * 50", "900 €*" and "Mieter*innen", which are no emphasis. */
function withSigns(markdown: string): string {
  return markdown
    .replace(/(?<=\S )\*(?= )|(?<=\d\*?)\*(?=\*?\d)/g, "\\*")
    .replace(EMPHASIS_OR_SIGN, (match, emphasis) =>
      emphasis ? match : match.replaceAll("*", "\\*"),
    );
}

/** Whether words of a text are bold, italic or underlined as Markdown. */
function hasEmphasis(markdown: string): boolean {
  return parseInline(withSigns(markdown)).some((run) => run.bold || run.italic || run.underline);
}

const EMPHASIS_OR_SIGN = new RegExp(
  String.raw`(?<![\d%\p{Sc}*\\]|${BEFORE_TYPED_ASTERISK})(\*{1,3})(?=[^\s*])[^*\n]*\1|(?<=[\d%\p{Sc}])\*{1,3}(?=[\s,.;:)-]|$)|(?<=${BEFORE_TYPED_ASTERISK})\*`,
  "gu",
);

/** New text can't choose its automatic number, and the marker must not become text. */
function refuseClauseMarkers(text: string): string {
  const [marker] = text.match(CLAUSE_MARKER) ?? [];
  if (!marker) return text;
  throw new Error(
    `${marker.trim()} shows an automatic number and is not text, so nothing was changed. Leave it out.`,
  );
}

/** The number of a footnote or endnote as `read` shows it. */
const NOTE_MARKER = /\[\^(?:en)?\d+\]/;

/** In a new text it would stand as it is written, without a note. */
function refuseNotes(text: string): string {
  const [marker] = NOTE_MARKER.exec(text) ?? [];
  if (!marker) return text;
  throw new Error(
    `${marker} shows a note, and no new notes can be written, so nothing was changed. Leave it out, and tell the person.`,
  );
}

/** A Markdown link to a cited passage or an address. */
const LINK = /\[[^[\]\n]*\]\((?:https?:|mailto:|[^\s()]*#page=)[^\s()]*\)/;

/** Word would show such a link as it is written. The text that is replaced may have it already. */
function refuseLinks(text: string, old = ""): string {
  const [link] = (!LINK.test(old) && LINK.exec(text)) || [];
  if (!link) return text;
  throw new Error(
    `${link} would show as it is written, so nothing was changed. Name the source in words, such as (lease.pdf, page 3), or write the plain address.`,
  );
}

function positionOf({ after, before, at }: Place) {
  const given: InsertPosition[] = [
    ...(after ? [{ after }] : []),
    ...(before ? [{ before }] : []),
    ...(at ? [{ at }] : []),
  ];
  if (given.length === 1) return given[0]!;
  throw new Error("Give exactly one of after, before and at. Nothing was changed.");
}

/** The numbers by which the model knows the blocks of this document, by the beginnings of their ids. */
function numbersKnown(name: string, seen: SeenNumbers = new Map()): ReadonlyMap<string, string> {
  const start = blockTarget(name, 0, "");
  const own = seen.entries().filter(([target]) => target.startsWith(start));
  return new Map(own.map(([target, number]) => [target.slice(start.length), number]));
}

/** All paragraphs and table cells that have an id. */
async function textsOf(document: AuthoringDocument): Promise<BlockSummary[]> {
  const elements = await document.elementsNow();
  return elements
    .flatMap((element) => (element.kind === "table" ? element.cells : [element]))
    .map(({ id, raised, text }) => ({ id, markdown: raised ?? text }));
}

/** Blocks with the text that reading shows, with its emphasis, comments and automatic numbers. */
async function asRead(document: AuthoringDocument, blocks: readonly BlockSummary[]) {
  const [numbers, headings] = [await clauseNumbersOf(document), await headingLevelsOf(document)];
  const { elements } = indexWord(await document.readingModel(), numbers, headings);
  const texts = elements.flatMap((element) => ("cells" in element ? element.cells : element));
  const shown = new Map(texts.map(({ id, markdown }) => [id, markdown]));
  return blocks.map(({ id, markdown }) => ({ id, markdown: shown.get(id) ?? markdown }));
}

/** The blocks with their targets, so that they can be cited. */
function withBlocks(heading: string, blocks: readonly BlockSummary[], name: string): string {
  const lines = blocks.map(
    ({ id, markdown }) => `${blockTarget(name, 0, id)}\t${onOneLine(markdown)}`,
  );
  return [heading, ...lines].join("\n");
}

/** What was removed, as it read before. */
function withRemoved(
  noun: string,
  { count, blocks }: BlockEditResult,
  { untracked }: ChangeArguments,
): string {
  const heading = `${untracked ? "Removed" : "Marked as deleted"}: ${counted(count, noun)}.`;
  return [heading, ...blocks.map(({ markdown }) => `- ${onOneLine(markdown)}`)].join("\n");
}
