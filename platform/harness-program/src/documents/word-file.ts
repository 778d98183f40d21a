import { describeError } from "@kyr/agent-protocol/errors.ts";
import { collectText } from "@kyr/authoring/document-text.ts";
import type { AuthoringEngine } from "@kyr/authoring/engine.ts";
import { PdfImportError } from "@kyr/authoring/errors.ts";
import { RenditionExtractionError } from "@kyr/docbundle/errors.ts";
import type { Draft } from "@kyr/docx-model/draft.ts";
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
    marginTexts: await document.read(marginTextsIn),
    showsDate: await document.read((draft) =>
      draft
        .fields()
        .all()
        .some(({ definition: { type } }) => type === "date" || type === "time"),
    ),
  };
}

/** What the headers and footers say once their tracked changes are accepted; a lone page number says nothing. */
function marginTextsIn(draft: Draft): string[] {
  const changes = draft
    .revisions()
    .all()
    .filter(({ story: { kind } }) => kind === "header" || kind === "footer");
  draft.revisions().accept({ ids: changes.map(({ id }) => id) });
  const texts = draft.headersAndFooters().map((each) => collectText(each.blocklevels()));
  return [...new Set(texts)].filter((text) => /\p{L}|\d\D+\d/u.test(text));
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
