import { LimitError, readingLimitMs } from "@kyr/node-kit/limited-threads.ts";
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
import { notSupported, readBuildInstructions } from "./instructions.ts";
import type { DocumentRequest, UploadReaders } from "./upload-reader.ts";

const MAX_UPLOAD_BYTES = 200 * 1024 * 1024;

/**
 * The document API, as far as it can really be done here: pages are put together and rotated, and
 * text is extracted. Everything else is refused whole, and costs nothing.
 */
export function documentRoutes(
  store: Store,
  authorize: Authorize,
  readers: UploadReaders,
): Route[] {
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
  const inThread = (work: "build" | "parse") => (request: DocumentRequest) =>
    replyInThread(readers, work, request);
  const refusing = (what: string) => () => Promise.reject(notSupported(what));

  return [
    route("/build", "processor", inThread("build")),
    route("/analyze_build", "processor", analyzeBuild, 0),
    route("/sign", "processor", refusing("signing")),
    route("/ai/redact", "processor", refusing("redaction")),
    route("/extraction/parse", "data_extraction", inThread("parse")),
    route("/extraction/extract", "data_extraction", refusing("field extraction")),
  ];
}

async function analyzeBuild({ instructions }: DocumentRequest): Promise<Reply> {
  const { parts, output } = readBuildInstructions(instructions);
  return json({ parts: parts.length, output: output.type });
}

/** Throws with `Refusal` for a file that takes too long or too much memory, too. */
async function replyInThread(
  readers: UploadReaders,
  work: "build" | "parse",
  request: DocumentRequest,
): Promise<Reply> {
  const length = [...request.uploads.values()].reduce((sum, { length }) => sum + length, 0);
  const limitMs = readingLimitMs({ length });
  const outcome = await readers.run({ work, ...request }, { limitMs }).catch((error) => {
    throw error instanceof LimitError ? notSupported(`this file: ${error.message}`) : error;
  });
  if ("reply" in outcome) return outcome.reply;
  throw new Refusal(...outcome.refusal);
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
