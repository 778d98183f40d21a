// A process that extracts the text of one document, so that no document engine runs in the main process.
import { text } from "node:stream/consumers";
import { describeError } from "@kyr/agent-protocol/errors.ts";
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
    return [await document.text()];
  } finally {
    await engine.close();
  }
}

// The exit is explicit because an SDK may leave handles open, and waits for the pipe to take the text.
try {
  const pages = await pageTexts(await text(process.stdin));
  process.stdout.write(WORKER_RESULT_PREFIX + JSON.stringify(pages), () => process.exit(0));
} catch (error) {
  process.stderr.write(`${describeError(error)}\n`, () => process.exit(1));
}
