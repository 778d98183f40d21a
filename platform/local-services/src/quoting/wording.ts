import { sentencesOf } from "../text/words.ts";
import { type Passage, passagesIn } from "./passages.ts";
import type { Subject } from "./subject.ts";

export const GREETING =
  "Hello! Ask me something about the documents of this task, and I'll quote the passages that fit it best.";

export const THANKS = "You're welcome. Ask away if there's more that you'd like to find.";

/** The steps for connecting a model that can do more than quote. */
const STEPS = `1. Open Settings, choose About and click the version line five times. "Advanced" then appears in the list.
2. Under Advanced, choose Model providers. Connect Ollama, which runs on this computer, or save an Anthropic key, or sign in with ChatGPT.
3. Pick the new model in the model list below the message field.`;

export const HELP = `I look through the documents of this task and quote the passages that fit your question best, each with a link to its place. I only quote: I don't explain, summarise or write.

For answers in full sentences, or to have documents edited, connect a model of your own:

${STEPS}`;

export const CONNECT = `To connect a model that answers in its own words and edits documents:

${STEPS}`;

export const CANNOT_EDIT = `I can only quote from your documents. I can't write, change or translate anything, and I have left your files as they are.

For that, connect a model of your own:

${STEPS}`;

export const CANNOT_COMPARE = `I can only quote from your documents. I can't compare them. Ask me about one point, such as the notice period, and I'll quote what they say about it.

For a comparison, connect a model of your own:

${STEPS}`;

export const NO_TOOLS =
  "I answer by quoting from documents, but in this conversation I have no way to search or read any. Start a task in a folder that holds documents, and ask me there.";

export const NO_DOCUMENTS = "I found no documents in this task's folder.";

/** Words tell what a passage is about, and not whether it has the answer. */
export const FOUND = {
  one: "This passage fits your question best. See whether it answers it:",
  several: "These passages fit your question best. See whether they answer it:",
};

export const NO_SUMMARY =
  "I can't summarise, but these sentences say the most about what the document is about:";

/** What a tool says instead of a document's text. */
const UNREADABLE = /^.* can't be read: .*$/m;

/** The answer when there is nothing to quote. `reading` is the result of reading the document. */
export function nothingToQuote(reading: string): string {
  const [reason] = UNREADABLE.exec(reading) ?? [];
  return reason
    ? asPlainText(reason)
    : "I found no sentences in that document that I could quote. Ask me about something that it should say.";
}

const MORE = "There are more such passages: I quote those that fit best.";

const ONLY_QUOTES =
  "I only quote: I find passages by their words, may miss some, and don't interpret them.";

const HOW_TO_GO_ON = "If you'd like answers in full sentences, ask me “How do I connect a model?”";

/**
 * Quotes as an answer: each in a paragraph of its own, followed by its citation. `hasMore` says that
 * passages which aren't quoted answer the question as well.
 */
export function quotesAnswer(
  opening: string,
  quotes: readonly Passage[],
  { isFirst, hasMore = false }: { isFirst: boolean; hasMore?: boolean },
): string {
  const places = quotes.flatMap((quote) => {
    const { text, rest } = quote;
    if (!rest) return quote;
    return [
      { ...quote, text: `${text} …` },
      { ...rest, text: sentencesOf(rest.text)[0] ?? rest.text },
    ];
  });
  const paragraphs = places.map((quote, index) => {
    const citation = `${quoted(quote.text)} [${index + 1}](${quote.target})`;
    return isProposed(quote) ? `${citation} ${PROPOSED}` : citation;
  });
  const closing = isFirst ? `${ONLY_QUOTES} ${HOW_TO_GO_ON}` : ONLY_QUOTES;
  return [opening, ...paragraphs, ...(hasMore ? [MORE] : []), closing].join("\n\n");
}

const PROPOSED = "This includes changes that nobody has accepted yet.";

/** Whether a quote has words that are only proposed, or lacks some that are only to be deleted. */
function isProposed({ text, unchanged }: Passage): boolean {
  return unchanged !== undefined && !unchanged.includes(text.replace(/ …$/, ""));
}

/** A quote as it stands in an answer. */
export function quoted(text: string): string {
  return `“${asPlainText(text)}”`;
}

const EITHER = new Intl.ListFormat("en", { type: "disjunction" });

/** How the part about documents and pages begins that a search or a reading could not read. */
const NOT_SEARCHED = /\bNot (?:searched|read): /g;

/** That part of a line. The text of a passage, which follows on a tab, may begin with the same words. */
function notSearchedIn(line: string): string | undefined {
  const [own = ""] = line.split("\t", 1);
  const whole = own.slice(0, own.lastIndexOf(").") + 2);
  const start = [...whole.matchAll(NOT_SEARCHED)].at(-1)?.index;
  return whole.length > 2 && start !== undefined ? whole.slice(start) : undefined;
}

/** Whether a search was answered before all documents had been read. */
export function isStillReading(result: string): boolean {
  return notSearched([result]).includes("still being read");
}

/** A last paragraph about the documents that may have the answer, but could not be read, if any. */
export function notSearched(results: readonly string[]): string {
  let left: string | undefined;
  for (const line of results.join("\n").split("\n")) {
    left = notSearchedIn(line) ?? left;
    if (left && line.includes("\t")) break;
  }
  return left ? `\n\n${asPlainText(left)}` : "";
}

/** The notice for the person when a search had nothing to look through. */
export function searchProblem(result: string): string | undefined {
  if (passagesIn(result).length > 0) return undefined;
  if (!/\bpassages? found\b/.test(result)) return asPlainText(result);
  return /\bin 0 documents\.$/.test(result) ? NO_DOCUMENTS : undefined;
}

/** `absent` are the question's words that stand nowhere in the documents. */
export function nothingFound(
  { isMore }: Subject,
  absent: readonly string[],
  results: readonly string[],
): string {
  const words = EITHER.format(absent.map((word) => `“${word}”`));
  const found = isMore
    ? "I found nothing further about that in the documents of this task."
    : `I found no passage ${words ? `about ${words}` : "that answers this"} in the documents of this task. Try the words that the document itself would use: I find passages by their words, and only quote them.`;
  return found + notSearched(results);
}

export function documentList(paths: readonly string[]): string {
  return `This task's folder holds:\n\n${listOf(paths)}\n\nAsk me about any of them, and I'll quote what it says.`;
}

export const WHICH_DOCUMENT = "Which document do you mean?";

export function whichDocument(paths: readonly string[]): string {
  return `${WHICH_DOCUMENT}\n\n${listOf(paths)}`;
}

function listOf(paths: readonly string[]): string {
  return paths.map((path) => `- ${asPlainText(path)}`).join("\n");
}

/** Keeps a document's own characters from acting as Markdown. */
function asPlainText(text: string): string {
  return text
    .replace(/\s+/g, " ")
    .replace(/[\\`*[\]<]|(?<![\p{L}\d])_|_(?![\p{L}\d])/gu, (character) => `\\${character}`);
}
