import { z } from "zod";
import { classifyDocument, resolveViewerKind } from "./documents.ts";
import { type LinkRect, LinkRectSchema } from "./domain.ts";

/**
 * The two forms of link by which an agent cites a place in a document: a path relative to the job's
 * folder (`report.pdf#page=3&block=9f3a`), and `document://` with a shorthand or a list of places
 * in JSON.
 */

/** The place that a citation link names. */
export interface CitationLinkTarget {
  /** The document's path relative to the job's folder. */
  document: { documentId: string };
  /** Counted from 1. */
  page: number;
  /** Counted from 0. */
  pageIndex: number;
  rects: LinkRect[];
  /** The id, or the beginning of the id, of a block. */
  block?: string;
  /** The lines of a text document, counted from 1, the last one included. */
  lines?: LineRange;
}

export interface LineRange {
  start: number;
  end: number;
}

const URL_SCHEME_PATTERN = /^[A-Za-z][A-Za-z0-9+.-]*:/;

/** Whether a link is a path relative to the job's folder. */
export function isWorkspaceCitationHref(href: string): boolean {
  return href !== "" && !URL_SCHEME_PATTERN.test(href) && !/^[/#]/.test(href);
}

/** The page (from 1) that a workspace link names, if it names one. */
export function workspaceCitationPage(href: string): number | undefined {
  const page = placeOf(href)?.get("page") ?? "";
  return /^0*[1-9]\d{0,5}$/.test(page) ? Number(page) : undefined;
}

function placeOf(href: string): URLSearchParams | undefined {
  const hash = href.indexOf("#");
  return hash < 0 ? undefined : new URLSearchParams(href.slice(hash + 1));
}

/** The place that a workspace link names; throws for any other link. */
export function parseWorkspaceCitation(href: string): CitationLinkTarget {
  if (!isWorkspaceCitationHref(href)) {
    throw new Error(`parseWorkspaceCitation: not a workspace-relative link: ${href}`);
  }
  const documentId = percentDecoded(beforeHash(href));
  if (documentId === "") {
    throw new Error(`parseWorkspaceCitation: link names no document: ${href}`);
  }
  const page = workspaceCitationPage(href);
  if (page === undefined) return targetAt(documentId, 1);
  const place = placeOf(href);
  const block = place?.get("block") || undefined;
  const lines = parseLineRange(place?.get("lines"));
  const target = targetAt(documentId, page);
  // `block` addresses a DOCX and `lines` a text file, so a link that has both is ambiguous.
  if (block !== undefined && lines === undefined) return { ...target, block };
  if (lines !== undefined && block === undefined) return { ...target, lines };
  return target;
}

function targetAt(documentId: string, page: number): CitationLinkTarget {
  return { document: { documentId }, page, pageIndex: page - 1, rects: [] };
}

function beforeHash(text: string): string {
  const hash = text.indexOf("#");
  return hash < 0 ? text : text.slice(0, hash);
}

/** Decodes percent escapes. Returns the text unchanged when one is malformed. */
function percentDecoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** Reads "5-9". */
export function parseLineRange(raw: string | null | undefined): LineRange | undefined {
  const dash = raw?.indexOf("-") ?? -1;
  if (!raw || dash < 0) return undefined;
  const start = decimal(raw.slice(0, dash));
  const end = decimal(raw.slice(dash + 1));
  const isRange = Number.isInteger(start) && Number.isInteger(end) && start >= 1 && start <= end;
  return isRange ? { start, end } : undefined;
}

function decimal(text: string): number {
  return /^[\d.]*$/.test(text) ? Number(text) : Number.NaN;
}

const DOCUMENT_SCHEME = "document://";

/** The places that a `document://` link names; throws, saying why, when it can't be read. */
export function parseDocumentLink(href: string): CitationLinkTarget[] {
  if (!href.startsWith(DOCUMENT_SCHEME)) {
    throw new Error(`parseDocumentLink: not a document:// link: ${href}`);
  }
  const rest = href.slice(DOCUMENT_SCHEME.length);
  const payload = [percentDecoded(rest), rest].find((text) => /^[[{]/.test(text));
  return payload === undefined ? [shorthandTarget(rest, href)] : listedTargets(payload, href);
}

function shorthandTarget(shorthand: string, href: string): CitationLinkTarget {
  const text = percentDecoded(shorthand);
  const documentId = beforeHash(text);
  if (documentId === "") throw new Error(`parseDocumentLink: link names no document: ${href}`);
  const page = /[#&]page=(\d+)/.exec(text.slice(documentId.length))?.[1] ?? "1";
  return targetAt(documentId, checkedPage(Number(page), href));
}

function checkedPage(page: number, href: string): number {
  if (Number.isInteger(page) && page >= 1) return page;
  throw new Error(`parseDocumentLink: page must be a positive 1-based integer in ${href}`);
}

function listedTargets(payload: string, href: string): CitationLinkTarget[] {
  const items = parsedJson(payload, href);
  if (!Array.isArray(items)) {
    throw new Error(`parseDocumentLink: payload is not a JSON array in ${href}`);
  }
  return items.map((item) => listedTarget(item, href));
}

function parsedJson(payload: string, href: string): unknown {
  try {
    return JSON.parse(payload);
  } catch (cause) {
    throw new Error(`parseDocumentLink: malformed JSON payload in ${href}`, { cause });
  }
}

/** One entry of a list of places. Malformed areas and line ranges are dropped. */
const listedPlaceSchema = z.object({
  document: z.looseObject({ documentId: z.string() }),
  page: z.unknown().optional(),
  pageIndex: z.unknown().optional(),
  rects: z.array(LinkRectSchema).catch([]),
  lines: z.object({ start: z.int(), end: z.int() }).optional().catch(undefined),
});

function listedTarget(item: unknown, href: string): CitationLinkTarget {
  const parsed = listedPlaceSchema.safeParse(item);
  if (!parsed.success) {
    throw new Error(`parseDocumentLink: item missing document.documentId in ${href}`);
  }
  const { document, rects, lines } = parsed.data;
  const page = checkedPage(listedPage(parsed.data, href), href);
  return { document, page, pageIndex: page - 1, rects, ...(lines && { lines }) };
}

function listedPage(place: { page?: unknown; pageIndex?: unknown }, href: string): number {
  if (place.page !== undefined && place.page !== null) return Number(place.page);
  if (place.pageIndex !== undefined) return Number(place.pageIndex) + 1;
  throw new Error(`parseDocumentLink: item has neither "page" nor "pageIndex" in ${href}`);
}

/** Whether a workspace link turns to a page: it names one, and the document has pages. */
export function pageLinkTurnsToPage(href: string): boolean {
  if (workspaceCitationPage(href) === undefined) return false;
  const documentId = percentDecoded(beforeHash(href));
  return resolveViewerKind(documentId, classifyDocument(documentId)) === "pdf";
}
