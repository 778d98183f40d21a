/*
 * Turns one document into the text or picture that the model gets back. The tool resolves the
 * path, makes sure that it is a file, and lets readingOf choose the way to read it. PDF and Word
 * documents come from the library as passages, and their range is cut by the functions of read-pdf
 * and read-word. A text file is streamed instead: its bytes are hashed on the way to the line
 * reader, and afterwards the hash and the stretch shown are put into knownTexts, which the caller
 * passes in. Failures to read are rethrown with the file's name in front.
 */
import { createHash, type Hash } from "node:crypto";
import { readFile, stat } from "node:fs/promises";
import { readingOf } from "@kyr/agent-protocol/documents.ts";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { OpenDocuments } from "../app/open-documents.ts";
import { linesTarget } from "../documents/citation-target.ts";
import { UNSUPPORTED } from "../documents/folder-documents.ts";
import type { FoundFile } from "../documents/folder-walk.ts";
import type { JobFiles } from "../documents/job-files.ts";
import type { DocumentLibrary } from "../documents/library.ts";
import { decodedText, linesOfText } from "../documents/text-file.ts";
import { wordBlocksOf } from "../documents/word-reader.ts";
import { READ_TOOL } from "../model/tool-names.ts";
import { END, type KnownTexts } from "./known-texts.ts";
import { bool, int, obj, opt, str } from "./parameters.ts";
import { pictureOf } from "./pictures.ts";
import { howToReadOn, lastShown, portionOf, rangeWithin, spanOf } from "./portion.ts";
import { showPdfOutline, showPdfPages } from "./read-pdf.ts";
import { showWordDocument } from "./read-word.ts";
import { defineTool, MAX_RESULT_LENGTH, type Tool } from "./tool.ts";

const UNSAVED_EDITS = "This is the file; the person has edits on screen that could not be saved.";

const PARAMETERS = obj({
  path: str({ description: "The file, relative to the task's folder, or its whole path." }),
  from: opt(
    int({
      minimum: 1,
      description: "The first page of a PDF, block of a Word document, or line of a text file.",
    }),
  ),
  to: opt(int({ minimum: 1, description: "The last page, block or line." })),
  offset: opt(
    int({
      minimum: 0,
      description:
        "How many characters of the first page, block or line to skip, if it is very long.",
    }),
  ),
  outline: opt(bool({ description: "In a PDF: list its chapters with their pages instead." })),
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
  offset?: number;
}

export function readTool(
  files: JobFiles,
  library: DocumentLibrary,
  openDocuments: OpenDocuments,
  knownTexts: KnownTexts,
): Tool {
  async function readText(file: FoundFile, range: Range): Promise<string> {
    const hash = createHash("sha256");
    // The hash fills only while readLines pulls the text through, so its digest has to be taken
    // after that. If readLines throws, nothing is recorded in knownTexts.
    const text = decodedText(hashing(await openDocuments.read(file.path), hash));
    const { result, shown } = await readLines(file, text, range);
    knownTexts.add(file.path, hash.digest("hex"), shown, result);
    return result;
  }

  return defineTool({
    name: READ_TOOL,
    description:
      'Reads a document. A PDF or Word document comes as one passage a line: the link target to cite it with, a tab, and its text. What is filled into a form, typed onto a page or signed stands in brackets. The columns of a table in a PDF have "|" between them, also beside an empty cell. Boxes to tick are [x] or [ ]; those that are only drawn on a page are missing where it is unsure which words they belong to. Words between ~~ are struck out. In a Word document, # marks a heading as in Markdown, and {#4.2} before a paragraph is its automatic number: call it clause 4.2, and search for it so. A text file comes as its lines, each with its number and a tab before it.',
    parameters: PARAMETERS,
    // The rest parameter also carries block, which only the Word branch uses.
    async run({ path, outline, ...range }) {
      const file = await files.toRead(path);
      // This stands before the choice by kind, so a folder whose name ends like a document's gets
      // a message that points to ls.
      if (!(await stat(file.path)).isFile()) {
        throw new Error(`${file.name} is no file. See what a folder holds with ls.`);
      }
      switch (readingOf(file.path)) {
        case "pdf": {
          const document = await library.read(file).catch((error) => explainFailure(file, error));
          return (outline ? showPdfOutline : showPdfPages)(file.name, document, range);
        }
        case "word": {
          // Citations are resolved against the file, so the person's latest edits go there first.
          const unsaved = await openDocuments.save(file.path, { isUnasked: true }).then(
            () => [],
            (error) => [`${UNSAVED_EDITS} ${describeError(error)}`],
          );
          // The read has to follow the save, or it could miss edits that the save writes. A failed
          // save doesn't stop it: the note in unsaved goes below the text instead.
          const { passages, remark = [] } = await library
            .read(file)
            .catch((error) => explainFailure(file, error));
          const shown = showWordDocument(file.name, wordBlocksOf(passages), range);
          // Flattening takes in a remark that is one string or a list, and drops empty lists, so
          // that they leave no blank line.
          return [shown, remark, unsaved].flat().join("\n");
        }
        case "image":
          return readImage(file);
        case "unsupported":
          throw new Error(`${file.name} can't be read: ${UNSUPPORTED}.`);
        default:
          return readText(file, range);
      }
    },
  });
}

/**
 * Each piece is hashed before it is handed on, so the hash covers exactly what the consumer has
 * asked for. A consumer that stops early leaves the rest out of it.
 */
async function* hashing(pieces: AsyncIterable<Uint8Array> | Iterable<Uint8Array>, hash: Hash) {
  for await (const piece of pieces) {
    hash.update(piece);
    yield piece;
  }
}

/** Returns the result for the model, and the stretch of the file that it shows. */
async function readLines(file: FoundFile, text: AsyncIterable<string>, range: Range) {
  const start = { from: range.from ?? 1, offset: range.offset ?? 0 };
  const wanted = { ...start, to: range.to ?? Infinity, room: MAX_RESULT_LENGTH };
  const { lines, count } = await linesOfText(text, wanted).catch((error) =>
    explainFailure(file, error),
  );
  // The range can only be checked here, because the number of lines is known once the text has
  // been read.
  const [from, to] = rangeWithin(range, count, "lines", file.name);
  // The first of the lines is the one numbered from, so with from at 40 the third gets the number
  // 42.
  const portion = portionOf(
    lines.map((line, index) => ({ unit: from + index, label: String(from + index), text: line })),
    start,
  );
  const last = lastShown(portion, to);
  const span = `${spanOf("line", from, last)} of ${count}.${howToReadOn(portion, "line")}`;
  const heading = `${file.name}, ${span} Cite lines like this, and a single one as lines=${from}-${from}: ${linesTarget(file.name, from, last)}`;
  const end = portion.next ?? (to < count ? { from: to + 1, offset: 0 } : END);
  return { result: [heading, ...portion.lines].join("\n"), shown: { start, end } };
}

/**
 * The return type never lets this stand in a catch without changing the type of the awaited
 * result. The first error is kept as the cause.
 */
function explainFailure({ name }: FoundFile, error: unknown): never {
  throw new Error(`${name} can't be read: ${describeError(error)}.`, { cause: error });
}

async function readImage({ path, name }: FoundFile) {
  return [{ type: "text" as const, text: name }, pictureOf(await readFile(path), name)];
}
