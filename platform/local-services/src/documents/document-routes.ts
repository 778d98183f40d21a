import { randomUUID } from "node:crypto";
import type { Authorize } from "../account/authorize.ts";
import { PRODUCT_SCOPES } from "../account/scopes.ts";
import { DOCUMENT_OPERATION_PRICE, pay } from "../billing/ledger.ts";
import type { ProductName, Store } from "../data/state.ts";
import {
  type Call,
  json,
  parseJson,
  Refusal,
  type Reply,
  type Route,
  readBytes,
  refusalReply,
} from "../server/route.ts";
import { assemblePdf, assembleTexts, textsOf, type Uploads } from "./assembly.ts";
import { checkParseInstructions, notSupported, readBuildInstructions } from "./instructions.ts";

const MAX_UPLOAD_BYTES = 200 * 1024 * 1024;

interface DocumentRequest {
  instructions: unknown;
  uploads: Uploads;
}

/**
 * The document API, as far as it can really be done here: pages are put together and rotated, and
 * text is extracted. Everything else is refused whole, and costs nothing.
 */
export function documentRoutes(store: Store, authorize: Authorize): Route[] {
  function route(
    path: Route["path"],
    product: ProductName,
    work: (request: DocumentRequest) => Promise<Reply>,
    price = DOCUMENT_OPERATION_PRICE,
  ): Route {
    async function handle(call: Call): Promise<Reply> {
      const { account } = authorize(call, PRODUCT_SCOPES[product]);
      const reply = await work(await readDocumentRequest(call));
      const receipt = price > 0 && (await pay(store, account, product, price));
      return { ...reply, headers: { ...reply.headers, ...receipt } };
    }
    return { method: "POST", path, handle: (call) => handle(call).catch(refusalWithReason) };
  }
  const refusing = (what: string) => () => Promise.reject(notSupported(what));

  return [
    route("/build", "processor", build),
    route("/analyze_build", "processor", analyzeBuild, 0),
    route("/sign", "processor", refusing("signing")),
    route("/ai/redact", "processor", refusing("redaction")),
    route("/extraction/parse", "data_extraction", parse),
    route("/extraction/extract", "data_extraction", refusing("field extraction")),
  ];
}

async function build(request: DocumentRequest): Promise<Reply> {
  const instructions = readBuildInstructions(request.instructions);
  const { type } = instructions.output;
  if (type === "pdf") {
    const body = await assemblePdf(instructions, request.uploads);
    return { status: 200, headers: { "content-type": "application/pdf" }, body };
  }
  const texts = await assembleTexts(instructions, request.uploads);
  if (type === "json-content") {
    return json({ pages: texts.map((plainText, pageIndex) => ({ pageIndex, plainText })) });
  }
  const headers = { "content-type": "text/markdown; charset=utf-8" };
  return { status: 200, headers, body: markdownOf(texts) };
}

async function analyzeBuild({ instructions }: DocumentRequest): Promise<Reply> {
  const { parts, output } = readBuildInstructions(instructions);
  return json({ parts: parts.length, output: output.type });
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

/** Reads a JSON body of instructions, or a form with the instructions and the files. */
async function readDocumentRequest(call: Call): Promise<DocumentRequest> {
  const body = await readBytes(call, MAX_UPLOAD_BYTES);
  const type = call.request.headers["content-type"] ?? "";
  const uploads = new Map<string, Uint8Array>();
  if (!type.startsWith("multipart/")) return { instructions: parseJson(body.toString()), uploads };
  const form = await new Response(body, { headers: { "content-type": type } })
    .formData()
    .catch(() => {
      throw new Refusal(400, "invalid_request", "The body is no form.");
    });
  for (const [name, value] of form) {
    if (typeof value !== "string") uploads.set(name, await value.bytes());
  }
  const instructions = form.get("instructions");
  return { instructions: typeof instructions === "string" ? parseJson(instructions) : {}, uploads };
}

/** A client that expects bytes doesn't read an error's body, so the status text has the reason too. */
function refusalWithReason(error: unknown): Reply {
  if (!(error instanceof Refusal)) throw error;
  return {
    ...refusalReply(error),
    statusText: error.message.replace(/[^ -~]/g, "?").slice(0, 300),
  };
}
