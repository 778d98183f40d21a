import {
  type CitationLinkTarget,
  isWorkspaceCitationHref,
  pageLinkTurnsToPage,
  parseDocumentLink,
  parseWorkspaceCitation,
} from "@kyr/agent-protocol/citation-link.ts";

/** What a citation link points at. */
export interface CitedPlace {
  readonly item: CitationLinkTarget;
  /** The link names a place in the document, not just the document. */
  readonly namesALocation: boolean;
}

/** Whether a link has one of the two forms of a citation. It may still fail to parse. */
export function isCitationHref(href: string): boolean {
  return href.startsWith("document://") || isWorkspaceCitationHref(href);
}

/** Reads a link as a citation; nothing for any other link, and for one that is malformed. */
export function citedPlaceOf(href: string): CitedPlace | undefined {
  if (!isCitationHref(href)) return undefined;
  try {
    if (isWorkspaceCitationHref(href)) {
      const item = parseWorkspaceCitation(href);
      return {
        item,
        namesALocation: Boolean(item.block || item.lines) || pageLinkTurnsToPage(href),
      };
    }
    const [item] = parseDocumentLink(href);
    return item && { item, namesALocation: true };
  } catch {
    return undefined;
  }
}
