import { readFile, stat } from "node:fs/promises";
import { hasViewer } from "@kyr/agent-protocol/documents.ts";
import { embeddedDocumentOf, SCRIPT_TAG } from "@kyr/agent-protocol/embedded-documents.ts";
import type { JobFiles } from "../documents/job-files.ts";

/** Limits embedded documents, because the app keeps every page in memory for as long as it runs. */
const MAX_EMBEDDED_MEGABYTES = 25;

/** The start tag of an empty script element. */
const EMPTY_SCRIPT = new RegExp(`${SCRIPT_TAG.source}(?=\\s*</script>)`, SCRIPT_TAG.flags);

/**
 * Fills each empty script element of a canvas page that names a document with the document's bytes
 * in Base64. A page can't read files, and a model can't write their bytes. "embedded" lists the names.
 */
export async function embedDocuments(
  html: string,
  files: JobFiles,
): Promise<{ html: string; embedded: string[] }> {
  const embedded: string[] = [];
  const contents: string[] = [];
  let total = 0;
  for (const [, attributes = ""] of html.matchAll(EMPTY_SCRIPT)) {
    const document = embeddedDocumentOf(attributes);
    if (document === undefined) continue;
    const { path, name } = await files.toRead(document);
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
    contents.push(await readFile(path, "base64"));
    embedded.push(document);
  }
  const filled = html.replace(EMPTY_SCRIPT, (startTag, attributes: string) =>
    embeddedDocumentOf(attributes) === undefined ? startTag : startTag + contents.shift(),
  );
  return { html: filled, embedded };
}
