// A process that extracts the text of one document, so that no document engine runs in the main process.
import { text } from "node:stream/consumers";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { AuthoringDocument } from "@kyr/authoring/document.ts";
import { createEngine } from "@kyr/authoring/engine.ts";
import { nativePdfPageTexts } from "@kyr/native-sdk/pdf-page-text.ts";
import { WORKER_RESULT_PREFIX, WorkerRequestSchema } from "./current-citation-protocol.ts";

async function pageTexts(input: string): Promise<string[]> {
  const request = WorkerRequestSchema.parse(JSON.parse(input));
  const bytes = Buffer.from(request.bytes, "base64");
  const runtimeDir = request.runtimeDir ?? undefined;
  if (request.kind === "pdf") return nativePdfPageTexts(bytes, { runtimeDir });
  const engine = createEngine({ runtimeDir });
  try {
    const document = await engine.surface.open(bytes, { fileName: request.docPath });
    return [await citableText(document)];
  } finally {
    await engine.close();
  }
}

/**
 * Every paragraph and cell that has text, one a line, written as citations quote it. The document's
 * plain `text()` lacks the notes and the marks for note references, images and nested tables, so an
 * unchanged block with one of those would not be found again.
 */
async function citableText(document: AuthoringDocument): Promise<string> {
  return (await document.elementsNow())
    .flatMap((element) => (element.kind === "table" ? element.cells : element))
    .map((block) => block.text.replace(/\s+/g, " "))
    .filter((line) => line !== "")
    .join("\n");
}

// The exit is explicit because an SDK may leave handles open, and waits for the pipe to take the text.
try {
  const pages = await pageTexts(await text(process.stdin));
  process.stdout.write(WORKER_RESULT_PREFIX + JSON.stringify(pages), () => process.exit(0));
} catch (error) {
  process.stderr.write(`${describeError(error)}\n`, () => process.exit(1));
}
