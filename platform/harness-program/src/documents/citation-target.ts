import { basename, isAbsolute } from "node:path";
import {
  isWorkspaceCitationHref,
  parseDocumentLink,
  parseWorkspaceCitation,
} from "@kyr/agent-protocol/citation-link.ts";

/**
 * The places that an answer can cite, each written as the destination of a Markdown link. `name` is
 * the document's path relative to the job's folder, or its absolute path when it lies elsewhere.
 */

function pageTarget(name: string, pageIndex: number): string {
  return `${destinationOf(name)}#page=${pageIndex + 1}`;
}

export function blockTarget(name: string, pageIndex: number, blockId: string): string {
  return `${pageTarget(name, pageIndex)}&block=${blockId}`;
}

/** The lines of a text document count from 1, both ends included; such a document has one page. */
export function linesTarget(name: string, start: number, end: number): string {
  return `${pageTarget(name, 0)}&lines=${start}-${end}`;
}

/** What the model is told of a new document outside the job's folder. */
export function linkAdvice(name: string): string {
  if (!isAbsolute(name) || /\.html?$/i.test(name)) return "";
  const label = basename(name).replace(/[[\]]/g, "");
  return ` Link it in your answer, so that the person finds it at once: [${label}](${destinationOf(name)})`;
}

/** Characters that would end the link, change its meaning or be read as an escape. */
const UNSAFE = /[\s\p{C}%#&:()<>[\]"\\|`]/gu;

function destinationOf(name: string): string {
  return name.replace(UNSAFE, (character) =>
    Buffer.from(character).toString("hex").replace(/../g, "%$&").toUpperCase(),
  );
}

/** Extracts the document's name from a citation target. Any other text is returned unchanged. */
export function documentOfTarget(target: string): string {
  try {
    if (isAbsolute(target)) return decodeURIComponent(target.replace(/#page=.*/s, ""));
    if (isWorkspaceCitationHref(target)) return parseWorkspaceCitation(target).document.documentId;
    return parseDocumentLink(target)[0]?.document.documentId ?? target;
  } catch {
    return target;
  }
}

/** The shortest prefixes, of at least 8 digits, that are unique among a document's block ids. */
export function shortIds(ids: readonly string[]): string[] {
  const starts = new Map<string, number>();
  for (const id of ids) starts.set(id.slice(0, 8), (starts.get(id.slice(0, 8)) ?? 0) + 1);
  return ids.map((id) => (starts.get(id.slice(0, 8)) === 1 ? id.slice(0, 8) : id));
}
