import { resolve } from "node:path";
import { EMPTY_SCRIPT, embeddedDocumentOf } from "@kyr/agent-protocol/embedded-documents.ts";
import { revisionOf } from "@kyr/agent-protocol/live-document-paths.ts";
import type { DiskRevision } from "@kyr/desktop-protocol/records.ts";

/** The documents that a job's page was given, by their names, which count from the job's folder. */
export interface EmbeddedDocuments {
  agentId: string;
  root: string;
  names: readonly string[];
}

/** Reads a document that a job's agent may read. */
export type ReadJobFile = (root: string, name: string) => Promise<Uint8Array>;

/**
 * Fills a page's embedded documents with the files as they are now, and returns their revisions by
 * path. A file that can't be read leaves its element as it is.
 */
export async function embedCurrentFiles(
  html: string,
  { root, names }: EmbeddedDocuments,
  read: ReadJobFile,
): Promise<{ html: string; revisions: Map<string, DiskRevision> }> {
  const revisions = new Map<string, DiskRevision>();
  const pieces: string[] = [];
  let end = 0;
  for (const { 0: startTag, 1: attributes = "", index } of html.matchAll(EMPTY_SCRIPT)) {
    const name = embeddedDocumentOf(attributes);
    if (name === undefined || !names.includes(name)) continue;
    const bytes = await read(root, name).catch(() => undefined);
    if (!bytes) continue;
    revisions.set(resolve(root, name), revisionOf(bytes));
    const start = index + startTag.length;
    pieces.push(html.slice(end, start), Buffer.from(bytes).toString("base64"));
    end = start;
  }
  return { html: [...pieces, html.slice(end)].join(""), revisions };
}
