import { stat } from "node:fs/promises";
import type { LiveDocumentCalls } from "@kyr/agent-protocol/live-document.ts";
import { revisionOf } from "@kyr/agent-protocol/live-document-paths.ts";
import { DiskRevisionSchema } from "@kyr/desktop-protocol/records.ts";
import { isPdf } from "@kyr/docbundle/pdf-revisions.ts";
import { isInside, readRegularFile } from "@kyr/node-kit/files.ts";
import { MAX_BYTES_IN_LINE } from "@kyr/node-kit/json-line.ts";
import { z } from "zod";
import { announceSave, commitSave } from "./commit-save.ts";
import {
  findHolderOnceLoaded,
  findSourceHolding,
  type HeldDocument,
  recordOf,
  requireCapability,
} from "./held-documents.ts";
import { type CallerLookup, requireCaller } from "./live-callers.ts";
import type { SaveServices } from "./live-document-save.ts";
import type { RpcParams } from "./rpc-params.ts";

/** What work on PDF files that are not open needs. */
export interface PdfServices extends SaveServices {
  resolveCaller: CallerLookup;
  /** Whether a workspace consists of links to documents that lie elsewhere. */
  isLinkedRoot?(root: string): boolean;
}

// One check for the whole list: a schema for each item is too slow for millions of them.
const ByteListSchema = z.custom<number[]>(
  (value) => Array.isArray(value) && value.every((item) => (item & 0xff) === item),
  "expected a list of integers from 0 to 255",
);

/** Throws for a document that is too large for the socket. `advice` says what can be done instead. */
export function assertFitsInLine(size: number, advice: string): void {
  if (size <= MAX_BYTES_IN_LINE) return;
  throw new Error(
    `A document of more than ${Math.floor(MAX_BYTES_IN_LINE / 1_000_000)} MB ${advice}`,
  );
}

/** Returns a PDF's bytes with their hash, or its record when it is open and must be edited there. */
export async function pdfSnapshot(
  host: PdfServices,
  params: RpcParams,
): Promise<LiveDocumentCalls["pdfSnapshot"]["result"]> {
  const { agentId, path, canonical } = await resolvePdf(host, params);
  const holder = await findHolderOnceLoaded(host, canonical, agentId);
  if (holder) return recordOfOpenPdf(holder);
  const { size } = await stat(path);
  assertFitsInLine(
    size,
    "can only be changed while it is open. Open it with open_document, then make the change again.",
  );
  const bytes = await readRegularFile(path);
  if (!isPdf(bytes)) throw new Error("Native PDF operations require a PDF file.");
  const lateHolder = await findSourceHolding(host, canonical, agentId);
  if (lateHolder) return recordOfOpenPdf(lateHolder);
  return { snapshot: { path, hash: revisionOf(bytes), bytes } };
}

/** Writes an edited snapshot back, if the file is unchanged and still not open. */
export async function pdfSave(
  host: PdfServices,
  params: RpcParams,
): Promise<LiveDocumentCalls["pdfSave"]["result"]> {
  const { agentId, path, canonical } = await resolvePdf(host, params);
  if (await findSourceHolding(host, canonical, agentId)) {
    throw new Error("The PDF is now open in the UI; native edits were not saved.");
  }
  const hash = DiskRevisionSchema.safeParse(params.hash).data;
  if (hash === undefined) throw new Error("A PDF save requires its source hash.");
  const bytes = new Uint8Array(ByteListSchema.parse(params.bytes));
  if (!isPdf(bytes)) throw new Error("A native PDF save must contain PDF bytes.");
  const guard = { kind: "native-hash", hash } as const;
  const outcome = await commitSave(host, { agentId, docPath: path, bytes, guard });
  const written = outcome.status === "saved" ? outcome.written : undefined;
  await announceSave(host, agentId, path, written);
  return { path, canonical, bytes: bytes.length, hash: revisionOf(bytes), ...written };
}

async function resolvePdf(host: PdfServices, params: RpcParams) {
  const { agentId, workspaceRoot } = requireCaller(host.resolveCaller, params.token);
  if (typeof params.path !== "string") throw new Error("PDF path must be a string.");
  const path = await host.resolveWritePath(workspaceRoot, params.path);
  const canonical = await host.diskRevisions.keyFor(workspaceRoot, path);
  if (!host.isLinkedRoot?.(workspaceRoot)) {
    const root = await host.diskRevisions.keyFor(workspaceRoot, ".");
    if (canonical === root || !isInside(canonical, root)) {
      throw new Error("PDF operations are confined to the caller's workspace.");
    }
  }
  return { agentId, path, canonical };
}

async function recordOfOpenPdf(held: HeldDocument) {
  if (held.announcement.kind !== "pdf") throw new Error("The open document is not a PDF viewer.");
  requireCapability(held.announcement, "operate-in-place");
  return { record: await recordOf(held) };
}
