import { randomUUID } from "node:crypto";
import type { ThreadPool } from "@kyr/node-kit/limited-threads.ts";
import { serveRequests } from "@kyr/node-kit/thread-server.ts";
import { json, Refusal, type Reply } from "../server/route.ts";
import { assemblePdf, assembleTexts, textsOf, type Uploads } from "./assembly.ts";
import { checkParseInstructions, notSupported, readBuildInstructions } from "./instructions.ts";

/**
 * Runs in a thread of its own, since a small PDF can repeat its pages or drawings without end: carries
 * out the instructions of one request at a time.
 */

export interface DocumentRequest {
  instructions: unknown;
  uploads: Uploads;
}

const WORK = { build, parse };

interface UploadRequest extends DocumentRequest {
  work: keyof typeof WORK;
}

/** A refusal crosses to the other thread as plain values. */
type Outcome = { reply: Reply } | { refusal: [status: number, code: string, message: string] };

export type UploadReaders = ThreadPool<UploadRequest, Outcome>;

serveRequests<UploadRequest, Outcome>(async ({ work, ...request }) => {
  try {
    return { reply: await WORK[work](request) };
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    return { refusal: [error.status, error.code, error.message] };
  }
});

async function build({ instructions, uploads }: DocumentRequest): Promise<Reply> {
  const whole = readBuildInstructions(instructions);
  const { type } = whole.output;
  if (type === "pdf") {
    const body = await assemblePdf(whole, uploads);
    return { status: 200, headers: { "content-type": "application/pdf" }, body };
  }
  const texts = await assembleTexts(whole, uploads);
  if (type === "json-content") {
    return json({ pages: texts.map((plainText, pageIndex) => ({ pageIndex, plainText })) });
  }
  const headers = { "content-type": "text/markdown; charset=utf-8" };
  return { status: 200, headers, body: markdownOf(texts) };
}

async function parse({ instructions, uploads }: DocumentRequest): Promise<Reply> {
  checkParseInstructions(instructions);
  const file = uploads.get("file");
  if (!file) throw new Refusal(400, "invalid_request", 'No file was uploaded as "file".');
  const texts = await textsOf(file);
  const markdown = markdownOf(texts);
  if (!markdown) throw notSupported("a file without text, which needs OCR");
  return json({
    requestId: randomUUID(),
    configuration: { mode: "text", outputFormat: "markdown" },
    output: { markdown },
    metrics: { pagesProcessed: texts.length },
  });
}

/** A page's text has one block on each line; each becomes a paragraph. */
function markdownOf(texts: readonly string[]): string {
  return texts.flatMap((text) => text.split("\n").filter(Boolean)).join("\n\n");
}
