import {
  type CitationLinkTarget,
  isWorkspaceCitationHref,
  parseDocumentLink,
  parseWorkspaceCitation,
} from "@kyr/agent-protocol/citation-link.ts";

/** A root, of either kind of system, or a URL scheme; a drive letter looks like one. */
const ABSOLUTE = /^(?:[/\\]|[A-Za-z][A-Za-z0-9+.-]*:)/;

/** The place that a link in a canvas page names. Throws unless its decoded path is relative. */
export function resolveCanvasOpenDocument(href: string): CitationLinkTarget {
  const item = isWorkspaceCitationHref(href)
    ? parseWorkspaceCitation(href)
    : parseDocumentLink(href)[0];
  if (!item) throw new Error(`Canvas link carried no document (${href}).`);
  const { documentId } = item.document;
  if (documentId === "") throw new Error(`Canvas link names an empty document path (${href}).`);
  if (ABSOLUTE.test(documentId)) {
    throw new Error(`Cannot open "${documentId}": canvas links must be workspace-relative paths.`);
  }
  return item;
}
