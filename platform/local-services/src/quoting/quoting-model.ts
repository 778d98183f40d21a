import type { AnswerPart, Model } from "../gateway/conversation.ts";
import { alsoNamed, closestPaths, inScope, pathsIn } from "./documents.ts";
import { type Intent, intentOf } from "./intent.ts";
import { notesOn } from "./notes.ts";
import {
  isWordTarget,
  mayGoOn,
  type Passage,
  passagesIn,
  passagesInOrder,
  placeOf,
} from "./passages.ts";
import { bestQuotes, fitsAsWell, keySentences, type Quote } from "./ranking.ts";
import { absentWords, furtherWords, type Subject, subjectOf } from "./subject.ts";
import { type Request, type ToolUse, type Turn, turnOf } from "./turn.ts";
import * as wording from "./wording.ts";

const SEARCH = "search_documents";
const READ = "read";
const GREP = "grep";
const FIND = "find";
const ASK = "ask";

const MOST_QUOTES = 3;
const MOST_KEY_SENTENCES = 4;
/** The most documents that the person is offered to choose from. */
const MOST_CHOICES = 8;

/** How often a search is made while documents are still being read. Each waits a few seconds. */
const MOST_TRIES = 4;

/** From this score on, it is worth reading what stands below a heading. */
const GOOD_SCORE = 0.5;

/** Below this, not even the closest passage is worth quoting. */
const WORST_CERTAINTY = 0.1;

/**
 * Answers questions about documents without understanding them: it searches them through the agent's
 * tools and quotes the sentences whose words fit the question best, each with its citation. Whether they
 * answer it is for the person to see. A further passage is quoted if it has all that the best one has of
 * the question. `ranking.ts` says what fits, and `placement.ts` where a word of the question has to stand
 * in the row of a table.
 */
export const quotingModel: Model = (conversation) => {
  const turn = turnOf(conversation);
  const notes = notesOn(turn.request.text);
  if (notes) return say(notes);
  return STEPS[intentOf(turn.request.text)](turn);
};

const say = (text: string): AnswerPart[] => [{ kind: "text", text }];
const call = (name: string, args: Record<string, unknown>): AnswerPart => ({
  kind: "call",
  name,
  arguments: args,
});

const LIST_ALL = call(FIND, { pattern: "**/*" });

const STEPS: Record<Intent, (turn: Turn) => AnswerPart[]> = {
  greeting: () => say(wording.GREETING),
  thanks: () => say(wording.THANKS),
  help: () => say(wording.HELP),
  connect: () => say(wording.CONNECT),
  edit: () => say(wording.CANNOT_EDIT),
  compare: () => say(wording.CANNOT_COMPARE),
  documents: listDocuments,
  overview: quoteKeySentences,
  more: quotePassages,
  question: quotePassages,
};

function quotePassages(turn: Turn): AnswerPart[] {
  if (!turn.tools.includes(SEARCH)) return say(wording.NO_TOOLS);
  const subject = subjectOf(turn);
  if (subject.keywords.length === 0) return say(wording.HELP);
  const searches = turn.uses.filter(isSearch);
  const unfinished = searches.find(
    ({ result, count }) => wording.isStillReading(result) && count < MOST_TRIES,
  );
  if (unfinished) return [call(unfinished.name, JSON.parse(unfinished.arguments))];
  const results = searches.map(({ result }) => result);
  const [first] = results;
  if (first === undefined) return [call(SEARCH, { query: subject.query })];
  const problem = wording.searchProblem(first);
  if (problem) return say(problem);

  const canRead = turn.tools.includes(READ) && !turn.uses.some(({ name }) => name === READ);
  const [promising] = canRead ? quotesFor(turn, subject, { headings: true }) : [];
  if (promising?.isHeading && promising.score >= GOOD_SCORE) return [readFrom(promising)];
  const quotes = quotesFor(turn, subject, { headings: false });
  if (results.length === 1) {
    const further = furtherSearches(turn, subject, quotes[0]);
    if (further.length > 0) return further;
  }
  const certainty = quotes[0]?.certainty ?? 0;
  if (certainty < WORST_CERTAINTY) {
    const absent = absentWords(subject, results.flatMap(passagesIn));
    return say(wording.nothingFound(subject, absent, results));
  }
  const shown = quotes.slice(0, MOST_QUOTES);
  const cut = shown.filter(mayGoOn);
  if (canRead && cut.length > 0) {
    // Quotes from the same page need it once.
    return [...new Map(cut.map((quote) => [quote.target.split("&")[0], readFrom(quote)])).values()];
  }
  const quoted = new Set(shown.map(({ target }) => placeOf(target).path));
  const others = quotesFor(turn, subject, { headings: false, except: quoted });
  const hasMore = [...quotes, ...others].some(
    (other) => !shown.includes(other) && fitsAsWell(other, shown.at(-1)!),
  );
  const opening = shown.length > 1 ? wording.FOUND.several : wording.FOUND.one;
  const answer = wording.quotesAnswer(opening, shown, { isFirst: turn.said === "", hasMore });
  const left = wording.notSearched(results);
  return say(turn.said.includes(left) ? answer : answer + left);
}

const isSearch = ({ name }: ToolUse) => name === SEARCH || name === GREP;

/** Looks for other forms of the words that the best quote lacks, and for words that mean the same. */
function furtherSearches({ tools }: Turn, subject: Subject, best: Quote | undefined): AnswerPart[] {
  const { stems, synonyms } = furtherWords(subject, best);
  return [
    ...(synonyms.length > 0 ? [call(SEARCH, { query: synonyms.join(" ") })] : []),
    ...(stems.length > 0 && tools.includes(GREP)
      ? [call(GREP, { pattern: `\\b(?:${stems.join("|")})` })]
      : []),
  ];
}

function quotesFor(
  { uses, request, said }: Turn,
  subject: Subject,
  { headings, except }: { headings: boolean; except?: ReadonlySet<string> },
): Quote[] {
  const found = uses.filter(isSearch).flatMap(({ result }) => passagesIn(result));
  const read = uses
    .filter(({ name }) => name === READ)
    .flatMap(({ result }) => passagesInOrder(result));
  // Only a search tells what stands above the columns of a row.
  const rows = found.filter(({ heading }) => heading);
  const all = [...found, ...read, ...rows];
  const passages = new Map(all.map((passage) => [passage.target, passage]));

  const interest = ({ target, text, isHeading }: Passage) => {
    if (isHeading && !headings && !subject.fact?.test(text)) return 0;
    if (said.includes(wording.quoted(text))) return subject.repeatWorth;
    return placeOf(target).path === request.onScreen ? 1.2 : 1;
  };
  const best = (candidates: readonly Passage[]) =>
    bestQuotes(
      candidates.filter(({ target }) => !except?.has(placeOf(target).path)),
      subject,
      { limit: MOST_QUOTES + 1, interest },
    );
  const meant = inScope([...passages.values()], request);
  return best([...meant, ...alsoNamed([...passages.values()], request)]).map((quote) => {
    const { rest, ...whole } = quote;
    const isLast = passages.get(quote.target)?.text.endsWith(quote.text);
    return rest && isLast ? quote : whole;
  });
}

/** Reads what follows a passage, on its page or the next: the answer below a heading, or a sentence's end. */
function readFrom({ target }: Passage): AnswerPart {
  const { path, page } = placeOf(target);
  if (isWordTarget(target)) return call(READ, { path, block: target.split("block=")[1] });
  return call(READ, target.includes("lines=") ? { path } : { path, from: page, to: page + 1 });
}

function listDocuments({ uses, tools }: Turn): AnswerPart[] {
  const listing = uses.find(({ name }) => name === FIND);
  if (!listing) return tools.includes(FIND) ? [LIST_ALL] : say(wording.NO_TOOLS);
  const paths = pathsIn(listing.result);
  return say(paths.length > 0 ? wording.documentList(paths) : wording.NO_DOCUMENTS);
}

/** A substitute for a summary: quotes the sentences that best represent the document. */
function quoteKeySentences(turn: Turn): AnswerPart[] {
  const { uses, tools, request, said } = turn;
  if (!tools.includes(READ) || !tools.includes(FIND)) return quotePassages(turn);
  const reading = uses.find(({ name }) => name === READ);
  if (reading) {
    const sentences = keySentences(passagesIn(reading.result), MOST_KEY_SENTENCES);
    if (sentences.length === 0) return say(wording.nothingToQuote(reading.result));
    const answer = wording.quotesAnswer(wording.NO_SUMMARY, sentences, { isFirst: said === "" });
    return say(answer + wording.notSearched([reading.result]));
  }
  const listing = uses.find(({ name }) => name === FIND);
  if (!listing) return [LIST_ALL];
  const paths = documentsMeant(pathsIn(listing.result), request);
  const [path] = paths;
  if (!path) return say(wording.NO_DOCUMENTS);
  return paths.length === 1 ? [call(READ, { path })] : letChoose(paths, turn);
}

/** Has the person choose one of several documents, which is read then. */
function letChoose(paths: string[], { uses, tools }: Turn): AnswerPart[] {
  const asked = uses.find(({ name }) => name === ASK);
  const path = paths.find((one) => asked?.result.endsWith(`: ${one}`));
  if (path) return [call(READ, { path })];
  if (asked || !tools.includes(ASK) || paths.length > MOST_CHOICES) {
    return say(wording.whichDocument(paths));
  }
  return [call(ASK, { question: wording.WHICH_DOCUMENT, options: paths })];
}

/** The documents that a request may be about, by its words, the selection and what is on screen. */
function documentsMeant(listed: string[], { text, selected, onScreen }: Request): string[] {
  const closest = closestPaths(listed, text);
  if (closest.length < listed.length || listed.length === 1) return closest;
  if (selected.length > 0) return selected;
  return onScreen ? [onScreen] : listed;
}
