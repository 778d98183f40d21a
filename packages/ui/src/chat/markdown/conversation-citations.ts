import type { CitationLinkTarget } from "@kyr/agent-protocol/citation-link.ts";
import type { ChatMessage, ChatPart, CitationPassage } from "@kyr/desktop-protocol/records.ts";
import { isIntricateMarkdown } from "@kyr/node-kit/intricate-markdown.ts";
import { LINEAR_MARKDOWN } from "@kyr/node-kit/linear-markdown.ts";
import type { Nodes } from "mdast";
import { fromMarkdown } from "mdast-util-from-markdown";
import { gfmFromMarkdown } from "mdast-util-gfm";
import { gfm } from "micromark-extension-gfm";
import { definesLink, descendants } from "../../lib/written-figures.ts";
import { claimAt } from "./citation-claims.ts";
import { citationIdOf } from "./citation-id.ts";
import { citedPlaceOf } from "./cited-place.ts";
import { markdownSections } from "./markdown-sections.ts";
import { sourceOf } from "./streaming-markdown.ts";

/** One citation link of a transcript. */
export interface ConversationCitation {
  /** The same id as that of the link's mark in the chat. */
  id: string;
  messageId: string;
  partIndex: number;
  /** Where the link starts in the part's repaired source. */
  offset: number;
  /** The answer's ordinal, from 1, among the assistant's messages that have text. */
  replyNumber: number;
  /** The document as the link names it. */
  path: string;
  href: string;
  /** The claim that the citation supports, or else the link's label. */
  quote: string;
  /** The place in words, such as "page 3, clause 5"; empty when the link names none. */
  location: string;
  target: Pick<CitationPassage, "pageIndex" | "rects" | "block" | "lines">;
}

export type TextPart = Extract<ChatPart, { kind: "text" }>;
type CitationLink = Omit<ConversationCitation, "id" | "messageId" | "partIndex" | "replyNumber">;

const DOCUMENT_SCHEME = "document://";
const CLAUSE_LABEL = /^(clause|section)[-: ]+(\d+(?:\.\d+)*(?:[a-z]|\([a-z\d]+\))?)$/i;
const MARKDOWN_OPTIONS = {
  extensions: [gfm(), LINEAR_MARKDOWN],
  mdastExtensions: [gfmFromMarkdown()],
};

/** Parts are never changed in place, so a streamed word costs the parsing of its own message only. */
const linksByPart = new WeakMap<TextPart, CitationLink[]>();

/** The links of each section of the last text that was parsed, which may be one that still grows. */
let linksBySection = new Map<string, CitationLink[]>();

/** Every citation of the assistant's messages, in the order of the transcript. */
export function conversationCitations(messages: readonly ChatMessage[]): ConversationCitation[] {
  return messages.filter(isReply).flatMap(({ id: messageId, parts }, replyIndex) =>
    parts.flatMap((part, partIndex) => {
      if (part.kind !== "text") return [];
      return citationLinks(part).map((link) => ({
        ...link,
        id: citationIdOf(messageId, partIndex, link.offset),
        messageId,
        partIndex,
        replyNumber: replyIndex + 1,
      }));
    }),
  );
}

/** A page that is never idle, or hidden, still reads for this long at least this often. */
const BUSY_SLICE_MS = 10;
const LONGEST_WAIT_MS = 100;

/** Reads the citations of a long text while the page is idle, so that they are at hand afterwards. */
export async function readCitationsWhenIdle(part: TextPart): Promise<void> {
  if (linksByPart.has(part)) return;
  const reading = readLinks(part);
  for (let isRead = false; !isRead; ) {
    const pause = await idle();
    const end = performance.now() + Math.max(pause.timeRemaining(), BUSY_SLICE_MS);
    while (!isRead && performance.now() < end) isRead = reading.next().done === true;
  }
}

function idle(): Promise<IdleDeadline> {
  return new Promise((resolve) => requestIdleCallback(resolve, { timeout: LONGEST_WAIT_MS }));
}

/** Whether a citation names a passage rather than only a page or a document. */
export function isLocated({ target }: ConversationCitation): boolean {
  return target.rects.length > 0 || target.block !== undefined || target.lines !== undefined;
}

function isReply({ role, parts }: ChatMessage): boolean {
  return role === "assistant" && parts.some((part) => part.kind === "text" && /\S/.test(part.text));
}

function citationLinks(part: TextPart): CitationLink[] {
  const known = linksByPart.get(part);
  if (known) return known;
  const reading = readLinks(part);
  let step = reading.next();
  while (!step.done) step = reading.next();
  return step.value;
}

/** Stops before each section that has to be parsed. */
function* readLinks(part: TextPart): Generator<undefined, CitationLink[]> {
  const known = linksBySection;
  const read = new Map<string, CitationLink[]>();
  const links: CitationLink[] = [];
  for (const { text, offset } of markdownSections(sourceOf(part))) {
    if (!text.includes("[") || isIntricateMarkdown(text)) continue;
    let found = known.get(text) ?? read.get(text);
    if (!found) {
      yield;
      found = linksInSection(text);
    }
    read.set(text, found);
    for (const link of found) links.push({ ...link, offset: offset + link.offset });
  }
  linksBySection = read;
  linksByPart.set(part, links);
  return links;
}

function linksInSection(source: string): CitationLink[] {
  const nodes = nodesOf(source);
  const definitions = new Map(
    nodes.flatMap((node) =>
      node.type === "definition" && definesLink(node) ? [[node.identifier, node.url]] : [],
    ),
  );
  return nodes.flatMap((node) => {
    if (node.type !== "link" && node.type !== "linkReference") return [];
    const offset = node.position?.start.offset;
    // An autolink is a link node too, but has no bracket.
    if (offset === undefined || source[offset] !== "[") return [];
    const href = node.type === "link" ? node.url : (definitions.get(node.identifier) ?? "");
    const cited = citedPlace(href);
    if (!cited) return [];
    const label = source.slice(offset + 1, source.indexOf("]", offset));
    // Claims can only be found for inline links.
    const claimSource =
      node.type === "link"
        ? source
        : `${source.slice(0, offset)}[${label}](<${href}>)${source.slice(node.position?.end.offset)}`;
    return { ...cited, offset, href, quote: claimAt(claimSource, offset) ?? label };
  });
}

/** None when the text is too intricate, because the chat then shows its source. */
function nodesOf(source: string): Nodes[] {
  try {
    return [...descendants(fromMarkdown(source, MARKDOWN_OPTIONS))];
  } catch {
    return [];
  }
}

/** What a link cites; undefined for any other link and for one that can't be read. */
function citedPlace(href: string) {
  const place = citedPlaceOf(href);
  if (!place) return undefined;
  try {
    const decoded = decodeURIComponent(href);
    const namesPage = href.startsWith(DOCUMENT_SCHEME)
      ? /^\[|[#&]page=\d+(?:&|$)/.test(decoded.slice(DOCUMENT_SCHEME.length))
      : place.namesALocation;
    return describePlace(place.item, namesPage);
  } catch {
    return undefined;
  }
}

function describePlace(item: CitationLinkTarget, namesPage: boolean) {
  const { pageIndex, rects, block, lines } = item;
  const [, word, number] = CLAUSE_LABEL.exec(block ?? "") ?? [];
  const location = [
    namesPage && `page ${pageIndex + 1}`,
    lines && `lines ${lines.start}–${lines.end}`,
    word && `${word.toLowerCase()} ${number}`,
  ];
  return {
    path: item.document.documentId,
    location: location.filter(Boolean).join(", "),
    target: { pageIndex, rects, ...(block !== undefined && { block }), ...(lines && { lines }) },
  };
}
