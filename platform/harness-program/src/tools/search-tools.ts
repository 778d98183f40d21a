import { readdir } from "node:fs/promises";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { AgentTool } from "@earendil-works/pi-agent-core";
import { bool, obj, opt, str } from "@earendil-works/pi-schema";
import { isDocumentEntry } from "@kyr/harness/added-files.ts";
import type { DocumentLibrary, Passage, Shelf } from "../documents/library.ts";
import { searchPassages, type WordIndex } from "../documents/passage-search.ts";
import type { FoundFile, TaskFiles } from "../documents/task-files.ts";
import { linearPattern, pathPattern } from "./linear-pattern.ts";
import { defineTool, fittingLines } from "./tool.ts";

/** How many passages a search gives at most, and how long each may be. */
const MAX_PASSAGES = 20;
const MAX_PASSAGE_LENGTH = 1500;
/** How many documents that can't be read for the same reason are named. */
const MAX_UNREAD_NAMES = 5;

const FOLDER = opt(str({ description: "The folder to look in; the task's folder when left out." }));

export function searchTools(files: TaskFiles, library: DocumentLibrary): AgentTool[] {
  async function* within(folder = "."): AsyncGenerator<FoundFile> {
    yield* files.walk(await files.toRead(folder));
  }

  const searchDocuments = defineTool({
    name: "search_documents",
    description:
      "Searches the text of all documents of the task for the words of a question, in any order and form. Gives the best passages, one a line: the link target to cite it with, a tab, and its text. Start here when you don't know where something stands.",
    parameters: obj({ query: str({ minLength: 1 }), folder: FOLDER }),
    async run({ query, folder }, { signal }) {
      const shelf = await library.readAll(within(folder), signal);
      const { documents } = shelf;
      const indexes: WordIndex[] = [];
      for await (const { document } of oneByOne(shelf, signal)) indexes.push(document.words);
      const matches = searchPassages(indexes, query);
      const lines = matches.slice(0, MAX_PASSAGES).map(({ document: place, passage }) => {
        const { file, document } = documents[place]!;
        return lineOf(file, document.passages[passage]!);
      });
      return withHeading(lines, matches.length, shelf);
    },
  });

  const grep = defineTool({
    name: "grep",
    description:
      "Finds every passage of the documents that matches a regular expression, in the same form as search_documents. Use it for exact words, numbers and names.",
    parameters: obj({
      pattern: str({ minLength: 1 }),
      folder: FOLDER,
      matchCase: opt(bool({ description: "Whether capital letters must match." })),
    }),
    async run({ pattern, folder, matchCase = false }, { signal }) {
      const matches = linearPattern(pattern, !matchCase);
      const shelf = await library.readAll(within(folder), signal);
      const lines: string[] = [];
      for await (const { file, document } of oneByOne(shelf, signal)) {
        for (const passage of document.passages) {
          if (matches(passage.text)) lines.push(lineOf(file, passage));
        }
      }
      return withHeading(lines, lines.length, shelf);
    },
  });

  const find = defineTool({
    name: "find",
    description:
      'Lists the files whose path matches a pattern such as "**/*.pdf" or "contracts/*2024*".',
    parameters: obj({ pattern: str({ minLength: 1 }), folder: FOLDER }),
    async run({ pattern, folder }) {
      const fits = pathPattern(pattern);
      const found: string[] = [];
      for await (const { name } of within(folder)) if (fits(name)) found.push(name);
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
      const names = entries
        .filter((entry) => isDocumentEntry(entry.name))
        .map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name))
        .sort((a, b) => a.localeCompare(b));
      return names.length > 0 ? listed(names) : "The folder is empty.";
    },
  });

  return [searchDocuments, grep, find, ls];
}

/** The documents, with time for other work of the process between them. */
async function* oneByOne({ documents }: Shelf, signal: AbortSignal) {
  for (const document of documents) {
    yield document;
    await nextTurn(undefined, { signal });
  }
}

/** Puts before the passages how many there are, and what could not be searched. */
function withHeading(lines: string[], found: number, { documents, unread }: Shelf): string {
  const shown = fittingLines(lines);
  const searched = documents.length === 1 ? "1 document" : `${documents.length} documents`;
  const counted =
    found > shown.length
      ? `The first ${shown.length} of ${found} passages found in ${searched}.`
      : `${found === 1 ? "1 passage" : `${found || "No"} passages`} found in ${searched}.`;
  const left = unread.length > 0 ? ` Not searched: ${listUnread(unread)}.` : "";
  return [counted + left, ...shown].join("\n");
}

/** Names the first documents for each reason. */
function listUnread(unread: Shelf["unread"]): string {
  const byReason = Map.groupBy(unread, ({ reason }) => reason);
  return [...byReason]
    .map(([reason, documents]) => {
      const names = documents.slice(0, MAX_UNREAD_NAMES).map(({ name }) => name);
      const others = documents.length - names.length;
      return `${[...names, ...(others > 0 ? [`${others} more`] : [])].join(", ")} (${reason})`;
    })
    .join(", ");
}

function listed(names: string[]): string {
  const shown = fittingLines(names);
  const left = names.length - shown.length;
  return [...shown, ...(left > 0 ? [`… and ${left} more`] : [])].join("\n");
}

/** How to cite a passage, and what it says. */
function lineOf({ name }: FoundFile, { target, text }: Passage): string {
  const isLong = text.length > MAX_PASSAGE_LENGTH;
  return `${target(name)}\t${isLong ? `${text.slice(0, MAX_PASSAGE_LENGTH)}…` : text}`;
}
