import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { AuthoringEngine } from "@kyr/authoring/engine.ts";
import { PdfImportError } from "@kyr/authoring/errors.ts";
import { RenditionExtractionError } from "@kyr/docbundle/errors.ts";
import type { Container, Draft } from "@kyr/docx-model/draft.ts";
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
    .filter(({ story: { kind } }) => ["header", "footer", "textbox"].includes(kind));
  draft.revisions().accept({ ids: changes.map(({ id }) => id) });
  const texts = draft.headersAndFooters().map((each) => linesIn(each).join("\n"));
  return [...new Set(texts)].filter((text) => /\p{L}|\d\D+\d/u.test(text));
}

/** The text of each paragraph that has any, with those of its text boxes behind it. */
function linesIn(container: Container): string[] {
  return container.blocklevels().flatMap((block) => {
    if (block.type === "table") return block.rows().flatMap((row) => row.cells().flatMap(linesIn));
    const view = block.asTextView();
    const boxes = view
      .inlines()
      .flatMap(({ inline }) => (inline.type === "shape" && inline.text()) || []);
    // Stands for a picture, a text box or the like.
    const text = view.getPlainText().replaceAll("\ufffc", "").trim();
    return [...(text ? [text] : []), ...boxes.flatMap(linesIn)];
  });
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
