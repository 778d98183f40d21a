import type { AnswerPart, Model } from "../gateway/conversation.ts";
import { subjectsOf } from "../text/words.ts";
import { type Intent, intentOf } from "./intent.ts";
import { bestQuotes, documentOf, keySentences, type Passage, passagesIn } from "./passages.ts";
import { furtherQuery, subjectOf } from "./subject.ts";
import { type Turn, turnOf } from "./turn.ts";
import * as wording from "./wording.ts";

const SEARCH = "search_documents";
const READ = "read";
const LIST = "ls";

const MOST_QUOTES = 3;
const MOST_KEY_SENTENCES = 4;

/** From this score on, a passage has the greater part of what was asked for. */
const GOOD_SCORE = 0.5;
const WORST_SCORE = 0.2;

/**
 * Answers questions about documents without understanding them: it searches them through the agent's
 * tools and quotes the sentences whose words fit the question best, each with its citation.
 */
export const quotingModel: Model = (conversation) => {
  const turn = turnOf(conversation);
  return STEPS[intentOf(turn.request.text)](turn);
};

const say = (text: string): AnswerPart[] => [{ kind: "text", text }];
const call = (name: string, args: Record<string, unknown>): AnswerPart => ({
  kind: "call",
  name,
  arguments: args,
});

const STEPS: Record<Intent, (turn: Turn) => AnswerPart[]> = {
  greeting: () => say(wording.GREETING),
  thanks: () => say(wording.THANKS),
  help: () => say(wording.HELP),
  connect: () => say(wording.CONNECT),
  edit: () => say(wording.CANNOT_EDIT),
  documents: listDocuments,
  overview: quoteKeySentences,
  more: quotePassages,
  question: quotePassages,
};

function quotePassages(turn: Turn): AnswerPart[] {
  if (!turn.tools.includes(SEARCH)) return say(wording.NO_TOOLS);
  const subject = subjectOf(turn);
  if (subject.keywords.length === 0) return say(wording.HELP);
  const searches = turn.uses.filter(({ name }) => name === SEARCH);
  if (searches.length === 0) return [call(SEARCH, { query: subject.keywords.join(" ") })];

  const passages = searches.flatMap(({ result }) => passagesIn(result));
  const wasSaid = (text: string) => turn.said.includes(wording.quoted(text));
  const quotes = bestQuotes(inScope(turn, passages), subject, {
    limit: MOST_QUOTES,
    // What has been said is rarely the answer to a question that goes on from it.
    interest: (text) => (subject.goesOn && wasSaid(text) ? (subject.isMore ? 0 : 0.5) : 1),
  });
  const score = quotes[0]?.score ?? 0;
  const further = furtherQuery(subject);
  if (score < GOOD_SCORE && searches.length === 1 && further)
    return [call(SEARCH, { query: further })];
  if (score < WORST_SCORE) return say(wording.nothingFound(subject));
  const opening = score < GOOD_SCORE ? wording.CLOSEST : wording.FOUND;
  return say(wording.quotesAnswer(opening, quotes, turn.said === ""));
}

/** The passages that the answer may come from: of the documents that are meant, if any are. */
function inScope({ request }: Turn, passages: Passage[]): Passage[] {
  const named = passages.filter(({ target }) => isNamed(documentOf(target), request.text));
  if (named.length > 0) return named;
  const chosen = passages.filter(({ target }) => isAmong(documentOf(target), request.documents));
  return chosen.length > 0 ? chosen : passages;
}

/** Whether a text names a document by its file name, with or without the extension. */
function isNamed(path: string, text: string): boolean {
  const name = path.slice(path.lastIndexOf("/") + 1).toLowerCase();
  const plain = name.replace(/\.\w+$/, "");
  const words = text.toLowerCase();
  return (
    words.includes(name) || (plain.length > 4 && / |-|_|\d/.test(plain) && words.includes(plain))
  );
}

/** Whether a document is one of the given ones; those that end in a slash are folders. */
function isAmong(path: string, documents: readonly string[]): boolean {
  return documents.some((one) => (one.endsWith("/") ? path.startsWith(one) : path === one));
}

function listDocuments(turn: Turn): AnswerPart[] {
  const listing = turn.uses.find(({ name }) => name === LIST);
  if (!listing) return turn.tools.includes(LIST) ? [call(LIST, {})] : say(wording.NO_TOOLS);
  const paths = pathsIn(listing.result);
  return say(paths.length > 0 ? wording.documentList(paths) : wording.NO_DOCUMENTS);
}

/** What stands in for a summary: the sentences that say most about what the document is about. */
function quoteKeySentences(turn: Turn): AnswerPart[] {
  const { uses, tools, request, said } = turn;
  if (!tools.includes(READ)) return quotePassages(turn);
  const reading = uses.find(({ name }) => name === READ);
  if (reading) {
    const sentences = keySentences(passagesIn(reading.result), MOST_KEY_SENTENCES);
    if (sentences.length === 0) return say(wording.NOTHING_TO_QUOTE);
    return say(wording.quotesAnswer(wording.NO_SUMMARY, sentences, said === ""));
  }
  const listing = uses.find(({ name }) => name === LIST);
  const listed = listing && pathsIn(listing.result);
  const [path, ...others] = listed ? closestPaths(listed, request.text) : request.documents;
  if (path && others.length === 0 && !path.endsWith("/")) return [call(READ, { path })];
  if (!listed && tools.includes(LIST)) return [call(LIST, {})];
  return say(path ? wording.whichDocument([path, ...others]) : wording.NO_DOCUMENTS);
}

/** The paths that have most words in common with a text; all of them when none has any. */
function closestPaths(paths: readonly string[], text: string): string[] {
  const wanted = new Set(subjectsOf(text));
  const counts = paths.map((path) => subjectsOf(path).filter((stem) => wanted.has(stem)).length);
  const most = Math.max(...counts);
  return paths.filter((_, index) => counts[index] === most);
}

const DOCUMENT = /^\s*(?:[-•]\s+)?(.*\.(?:pdf|docx?|md|markdown|txt|rtf|odt))\b/i;

/** The documents that a listing names, one a line. */
function pathsIn(listing: string): string[] {
  return listing.split("\n").flatMap((line) => DOCUMENT.exec(line)?.[1] ?? []);
}
