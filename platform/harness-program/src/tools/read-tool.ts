import { readFile, stat } from "node:fs/promises";
import type { AgentTool } from "@earendil-works/pi-agent-core";
import { int, obj, opt, str } from "@earendil-works/pi-schema";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { OpenDocuments } from "../app/open-documents.ts";
import { linesTarget } from "../documents/citation-target.ts";
import { type DocumentLibrary, readingOf, UNSUPPORTED } from "../documents/library.ts";
import type { FoundFile, TaskFiles } from "../documents/task-files.ts";
import { linesOf, textOf } from "../documents/text-file.ts";
import type { WordPassage } from "../documents/word-reader.ts";
import type { KnownTexts } from "./known-texts.ts";
import { showWordDocument } from "./read-word.ts";
import { defineTool, fittingLines, MAX_RESULT_LENGTH } from "./tool.ts";

/** Providers refuse images that take more than 5 MiB in a request, which are a third longer there. */
const MAX_IMAGE_BYTES = 3_900_000;

const UNSAVED_EDITS = "\nThis is the file; the person has edits on screen that could not be saved.";

const PARAMETERS = obj({
  path: str({ description: "The file, relative to the task's folder." }),
  from: opt(
    int({
      minimum: 1,
      description: "The first page of a PDF, block of a Word document, or line of a text file.",
    }),
  ),
  to: opt(int({ minimum: 1, description: "The last page, block or line." })),
  block: opt(
    str({
      minLength: 1,
      description: "In a Word document: read around the block with this id, and on.",
    }),
  ),
});

interface Range {
  from?: number;
  to?: number;
}

export function readTool(
  files: TaskFiles,
  library: DocumentLibrary,
  openDocuments: OpenDocuments,
  knownTexts: KnownTexts,
): AgentTool {
  const bytesOf = async (path: string) => knownTexts.watch(path, await openDocuments.read(path));

  return defineTool({
    name: "read",
    description:
      "Reads a document. A PDF or Word document comes as one passage a line: the link target to cite it with, a tab, and its text. A text file comes as its lines, each with its number and a tab before it.",
    parameters: PARAMETERS,
    async run({ path, ...range }) {
      const file = await files.toRead(path);
      if (!(await stat(file.path)).isFile()) {
        throw new Error(`${file.name} is no file. See what a folder holds with ls.`);
      }
      switch (readingOf(file.path)) {
        case "pdf":
          return readPdf(file, range, library);
        case "word": {
          // Citations are resolved against the file, so the person's latest edits go there first.
          const remark = await openDocuments.save(file.path).then(
            () => "",
            () => UNSAVED_EDITS,
          );
          const { passages } = await library
            .read(file)
            .catch((error) => explainFailure(file, error));
          return showWordDocument(file.name, passages as readonly WordPassage[], range) + remark;
        }
        case "image":
          return readImage(file);
        case "unsupported":
          throw new Error(`${file.name} can't be read: ${UNSUPPORTED}.`);
        default:
          return readLines(file, textOf(await bytesOf(file.path)), range);
      }
    },
  });
}

async function readPdf(file: FoundFile, range: Range, library: DocumentLibrary): Promise<string> {
  const { pageCount, passages } = await library
    .read(file)
    .catch((error) => explainFailure(file, error));
  const [from, to] = within(range, pageCount, "pages", file.name);
  const wanted = passages.filter(({ pageIndex }) => pageIndex >= from - 1 && pageIndex < to);
  const lines = fittingLines(wanted.map(({ target, text }) => `${target(file.name)}\t${text}`));
  const next = wanted[lines.length]?.pageIndex;
  // A page that didn't fit is read again from its start, unless it is the only one.
  const last = next === undefined ? to : Math.max(next, from);
  const shown = lines.filter((_, index) => wanted[index]!.pageIndex < last);
  const rest = last < to ? ` Read on from page ${last + 1}.` : "";
  return [`${file.name}, ${spanOf("page", from, last)} of ${pageCount}.${rest}`, ...shown].join(
    "\n",
  );
}

async function readLines(
  file: FoundFile,
  text: AsyncIterable<string>,
  range: Range,
): Promise<string> {
  const wanted = { from: range.from ?? 1, to: range.to ?? Infinity, room: MAX_RESULT_LENGTH };
  const found = await linesOf(text, wanted).catch((error) => explainFailure(file, error));
  const [from, to] = within(range, found.count, "lines", file.name);
  const lines = fittingLines(found.lines.map((line, index) => `${from + index}\t${line}`));
  const last = from + lines.length - 1;
  const rest = last < to ? ` Read on from line ${last + 1}.` : "";
  const cite = `Cite lines like this: ${linesTarget(file.name, from, last)}`;
  return [
    `${file.name}, ${spanOf("line", from, last)} of ${found.count}.${rest} ${cite}`,
    ...lines,
  ].join("\n");
}

function explainFailure({ name }: FoundFile, error: unknown): never {
  throw new Error(`${name} can't be read: ${describeError(error)}.`, { cause: error });
}

function within({ from = 1, to }: Range, count: number, unit: string, name: string) {
  if (from > count || (to !== undefined && to < from)) {
    throw new Error(`${name} has ${count} ${unit}; there are none from ${from} to ${to ?? count}.`);
  }
  return [from, Math.min(to ?? count, count)] as const;
}

function spanOf(unit: string, from: number, to: number): string {
  return from === to ? `${unit} ${from}` : `${unit}s ${from} to ${to}`;
}

async function readImage({ path, name }: FoundFile) {
  const bytes = await readFile(path);
  if (bytes.length > MAX_IMAGE_BYTES) throw new Error(`${name} is too large to be looked at.`);
  const mimeType = `image/${path.toLowerCase().split(".").at(-1)!.replace("jpg", "jpeg")}`;
  return [
    { type: "text" as const, text: name },
    { type: "image" as const, data: bytes.toString("base64"), mimeType },
  ];
}
