import { resolve } from "node:path";
import { embeddedDocumentOf, SCRIPT_TAG } from "@kyr/agent-protocol/embedded-documents.ts";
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

/** A script element, up to its end tag. */
const SCRIPT = new RegExp(`(${SCRIPT_TAG.source})[^<]*`, SCRIPT_TAG.flags);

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
  for (const { 0: element, 1: startTag = "", 2: attributes = "", index } of html.matchAll(SCRIPT)) {
    const name = embeddedDocumentOf(attributes);
    if (name === undefined || !names.includes(name)) continue;
    const bytes = await read(root, name).catch(() => undefined);
    if (!bytes) continue;
    revisions.set(resolve(root, name), revisionOf(bytes));
    pieces.push(html.slice(end, index), startTag, Buffer.from(bytes).toString("base64"));
    end = index + element.length;
  }
  return { html: [...pieces, html.slice(end)].join(""), revisions };
}
