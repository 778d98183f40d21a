import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { AuthoringEngine } from "@kyr/authoring/engine.ts";
import { PdfImportError } from "@kyr/authoring/errors.ts";
import { RenditionExtractionError } from "@kyr/docbundle/errors.ts";
import type { Container } from "@kyr/docx-model/draft.ts";
import { clauseNumbersOf, headingLevelsOf } from "./clause-numbers.ts";
import { engineInThread, type ThreadData } from "./word-engine.ts";
import { indexWord, type WordIndex } from "./word-index.ts";

let engine: AuthoringEngine | undefined;

/** Throws an error whose message completes the sentence that says why the file can't be read. */
export async function indexWordFile(
  bytes: Uint8Array,
  fileName: string,
  thread: ThreadData,
): Promise<WordIndex> {
  engine ??= engineInThread(thread);
  const document = await engine.surface.open(bytes, { fileName }).catch((error) => {
    throw refusalOf(error) ?? error;
  });
  return {
    ...indexWord(
      await document.readingModel(),
      await clauseNumbersOf(document),
      await headingLevelsOf(document),
    ),
    hasMarginText: await document.read((draft) => draft.headersAndFooters().some(hasWords)),
    showsDate: await document.read((draft) =>
      draft
        .fields()
        .all()
        .some(({ definition: { type } }) => type === "date" || type === "time"),
    ),
  };
}

/** Whether a container has a word in any paragraph; a lone page number is none. */
function hasWords(container: Container): boolean {
  return container
    .blocklevels()
    .some((block) =>
      block.type === "paragraph"
        ? /\p{L}/u.test(block.asTextView().getPlainText())
        : block.rows().some((row) => row.cells().some(hasWords)),
    );
}

/**
 * What the engine says against the file itself, which it will say each time. Its own message is a whole
 * sentence about the file, and the bare reason is the cause.
 */
function refusalOf(error: unknown): Error | undefined {
  const refuse = (reason: string) =>
    new RenditionExtractionError("unreadable", reason, { cause: error });
  if (error instanceof PdfImportError) return refuse("it is a PDF file, whatever its name says");
  const isRefusal = error instanceof Error && error.name === "DocumentImportError";
  return isRefusal ? refuse(describeError(error.cause)) : undefined;
}
