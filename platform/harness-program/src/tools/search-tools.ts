/*
 * Gives the model four ways to find things in the task's files: by words, by regular expression,
 * by path and by listing a folder. The two searches load a shelf of documents through the library,
 * go through it one document at a time, and turn matches into hits that showHits lays out. Each
 * hit carries a function that makes its line, not the line itself. Finding by path walks the same
 * files without reading documents, and listing reads a single folder directly.
 */
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { isDocumentEntry } from "@kyr/harness/added-files.ts";
import { folderState } from "@kyr/node-kit/folder-state.ts";
import type { WalkedFile } from "../documents/folder-walk.ts";
import type { JobFiles } from "../documents/job-files.ts";
import type { DocumentLibrary, Shelf } from "../documents/library.ts";
import { searchPassages, type WordIndex, wordsOf } from "../documents/passage-search.ts";
import type { Passage } from "../documents/read-document.ts";
import { withAmountsInAnySpelling } from "./amount-pattern.ts";
import { excerptsOf, type Hit, openingOf, showHits } from "./hits.ts";
import { type Finder, linearPattern, pathPattern } from "./linear-pattern.ts";
import { bool, int, obj, opt, str } from "./parameters.ts";
import { defineTool, listed, type Tool } from "./tool.ts";

/** How many passages a search for words gives at a time. */
const MAX_PASSAGES = 20;

/**
 * Shared by both searches. The value goes through within, where a missing one becomes the task's
 * folder.
 */
const PLACE = opt(
  str({
    description: "The folder or the one document to search; the task's folder when left out.",
  }),
);
const FROM = opt(
  int({ minimum: 1, description: "The number of the first passage, to continue a search." }),
);
const FOLDER = opt(str({ description: "The folder to look in; the task's folder when left out." }));

export function searchTools(files: JobFiles, library: DocumentLibrary): Tool[] {
  // As a generator it does nothing until it is iterated, so a folder that can't be resolved fails
  // in the loop that consumes it, not at the call.
  async function* within(folder = "."): AsyncGenerator<WalkedFile> {
    yield* files.walk(await files.toRead(folder));
  }

  const searchDocuments = defineTool({
    name: "search_documents",
    description:
      "Searches the text of all documents of the task for the words of a question, in any order and form. Gives the best passages, one a line: the link target to cite it with, a tab, and its text. A date is found in every spelling. Start here when you don't know where something stands.",
    parameters: obj({ query: str({ minLength: 1 }), folder: PLACE, from: FROM }),
    async run({ query, folder, from = 1 }, { signal }) {
      const shelf = await library.readAll(within(folder), signal);
      const { documents } = shelf;
      const indexes: WordIndex[] = [];
      // Indexes are pushed in the shelf's order, because a match names its document by position:
      // place 2 among the indexes has to be documents[2] below. Skipping a document here would
      // shift all later matches to the wrong file.
      for await (const { document } of oneByOne(shelf, signal)) indexes.push(document.words);
      const hits = searchPassages(indexes, query).map(({ document: place, passage }): Hit => {
        const { file, document } = documents[place]!;
        const found = document.passages[passage]!;
        // For a table row the cells are searched, so that the citation leads to the cell with the
        // word and not just to the row.
        const line = () => lineFor(query, found.cells ?? [found], file.name);
        return { ...placeIn(file, found), line };
      });
      return showHits(hits, shelf, { from, limit: MAX_PASSAGES });
    },
  });

  const grep = defineTool({
    name: "grep",
    description:
      "Finds every passage of the documents that matches a regular expression (RE2), in the same form as search_documents. Use it for exact words, numbers and names. An amount such as 1663.40 is found in every spelling: 1,663.40, 1.663,40, 1 663,40. A date is not: search_documents finds those.",
    parameters: obj({
      pattern: str({ minLength: 1 }),
      folder: PLACE,
      from: FROM,
      matchCase: opt(bool({ description: "Whether capital letters must match." })),
    }),
    async run({ pattern, folder, from = 1, matchCase = false }, { signal }) {
      // The last argument asks to ignore case, hence the negation: with matchCase left out,
      // capitals make no difference.
      const find = linearPattern(withAmountsInAnySpelling(pattern), !matchCase);
      const shelf = await library.readAll(within(folder), signal);
      const hits: Hit[] = [];
      for await (const { file, document } of oneByOne(shelf, signal)) {
        for (const passage of document.passages) {
          // A row is matched cell by cell, and each excerpt keeps the target of its own cell. One
          // passage can therefore give several hits.
          const texts = passage.cells ?? [passage];
          const found = texts.flatMap((text) =>
            Array.from(excerptsOf(text.text, find), (excerpt) => ({ ...text, text: excerpt })),
          );
          // The words may stand in several cells of a row.
          const isAcross = found.length === 0 && passage.cells && matches(passage.text, find);
          // If no single cell matches but the row's text does, the row gives one hit with the
          // target and the full text of its first cell. A pattern such as Rent.*500 can match that
          // way when "Rent" and "500" stand in neighbouring cells.
          for (const { target, text } of isAcross ? texts.slice(0, 1) : found) {
            const line = () => `${target(file.name)}\t${text}`;
            hits.push({ ...placeIn(file, passage), line });
          }
        }
      }
      return showHits(hits, shelf, { from, limit: Infinity });
    },
  });

  const find = defineTool({
    name: "find",
    description:
      'Lists the files whose path matches a pattern such as "**/*.pdf" or "contracts/*2024*".',
    parameters: obj({ pattern: str({ minLength: 1 }), folder: FOLDER }),
    async run({ pattern, folder }, { signal }) {
      const fits = pathPattern(pattern);
      const found: string[] = [];
      for await (const { name } of within(folder)) {
        // The walk isn't given the signal, so a cancelled search stops here, at the next file.
        signal.throwIfAborted();
        if (fits(name)) found.push(name);
      }
      return found.length > 0 ? listed(found) : "No file matches.";
    },
  });

  const ls = defineTool({
    name: "ls",
    description: "Lists what a folder holds. The names of folders end in a slash.",
    parameters: obj({ path: FOLDER }),
    async run({ path = "." }) {
      const folder = await files.toRead(path);
      const entries = await readdir(folder.path, { withFileTypes: true });
      const shown = entries.filter((entry) => isDocumentEntry(entry.name));
      const names = await Promise.all(
        shown.map(async (entry) => {
          // A directory entry for a symbolic link never counts as a directory, whatever it points
          // to. The link's target is looked up, so that a linked folder gets its slash too.
          const isFolder = entry.isSymbolicLink()
            ? (await folderState(join(folder.path, entry.name))) === "folder"
            : entry.isDirectory();
          return isFolder ? `${entry.name}/` : entry.name;
        }),
      );
      // This is also the answer if the folder holds only entries that isDocumentEntry turns down.
      if (names.length === 0) return "The folder is empty.";
      return listed(names.sort((a, b) => a.localeCompare(b)));
    },
  });

  return [searchDocuments, grep, find, ls];
}

/** Yields the documents, letting the event loop run between them. */
async function* oneByOne({ documents }: Shelf, signal: AbortSignal) {
  for (const document of documents) {
    yield document;
    // The pause comes once the consumer has dealt with the document and asks for the next. It
    // rejects when the signal is aborted, which ends the consumer's loop with that error.
    await nextTurn(undefined, { signal });
  }
}

function placeIn(
  { name }: WalkedFile,
  { columns, opening, cells, text }: Passage,
): Omit<Hit, "line"> {
  // Only a passage with cells gets a row, its whole text; spreading undefined adds no key.
  return { name, columns, opening, ...(cells && { row: text }) };
}

function matches(text: string, find: Finder): boolean {
  // One excerpt is enough to know, so no second one is asked for.
  return !excerptsOf(text, find).next().done;
}

/** The line of the text that has the query's longest word. A long one is cut to what is around it. */
function lineFor(query: string, texts: readonly Passage[], name: string): string {
  // The words of the index have no accents.
  const typedWords = query.toLowerCase().match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];
  // Typed words go in first, and the sort below keeps the order of equals, so of two spellings
  // with the same length the typed one is tried first.
  const words = new Set([...typedWords, ...wordsOf(query)]);
  // Every text is tried with one word before a shorter word gets its turn. For "notice of
  // termination" that is "termination" (11 letters), then "notice" (6), then "of", unless wordsOf
  // adds others.
  for (const word of [...words].sort((a, b) => b.length - a.length)) {
    const find = linearPattern(withAmountsInAnySpelling(word), true);
    for (const { target, text } of texts) {
      const [excerpt] = excerptsOf(text, find);
      if (excerpt) return `${target(name)}\t${excerpt}`;
    }
  }
  // No word was found as it is spelled, so the line shows how the first text opens. There has to
  // be at least one text; the cast only tells the compiler so.
  const [{ target, text }] = texts as [Passage];
  return `${target(name)}\t${openingOf(text)}`;
}
