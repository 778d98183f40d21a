import { stat } from "node:fs/promises";
import { resolve } from "node:path";
import { hasViewer } from "@kyr/agent-protocol/documents.ts";
import { EMPTY_SCRIPT, embeddedDocumentOf } from "@kyr/agent-protocol/embedded-documents.ts";
import { exists } from "@kyr/node-kit/files.ts";
import type { JobFiles } from "../documents/job-files.ts";

/** Limits embedded documents, because a page gets them as text within its HTML. */
const MAX_EMBEDDED_MEGABYTES = 25;

/**
 * The documents that a canvas page embeds: each is named by an empty script element, which the app
 * fills with the document's bytes whenever the page loads. Throws when the agent may not read one.
 */
export async function embeddedDocuments(html: string, files: JobFiles): Promise<string[]> {
  const embedded: string[] = [];
  let total = 0;
  for (const [, attributes = ""] of html.matchAll(EMPTY_SCRIPT)) {
    const document = embeddedDocumentOf(attributes);
    if (document === undefined) continue;
    const { path, name } = await files.toRead(document);
    // The app, which fills the page, knows no citations.
    if (!(await exists(resolve(files.root, document))))
      throw new Error(`A page names a document by its path: "${name}", not "${document}".`);
    const stats = await stat(path);
    if (!stats.isFile() || !hasViewer(path)) {
      throw new Error(`${name} is no document that a page can show, so it can't embed it.`);
    }
    total += stats.size;
    if (total > MAX_EMBEDDED_MEGABYTES * 1024 * 1024) {
      throw new Error(
        `A page can embed ${MAX_EMBEDDED_MEGABYTES} MB, and ${name} goes beyond that. Show it with open_document instead.`,
      );
    }
    embedded.push(document);
  }
  return embedded;
}
