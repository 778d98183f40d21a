import { stat } from "node:fs/promises";
import { resolve } from "node:path";
import {
  isWorkspaceCitationHref,
  parseDocumentLink,
  parseWorkspaceCitation,
  workspaceCitationPage,
} from "@kyr/agent-protocol/citation-link.ts";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { isInside } from "@kyr/node-kit/files.ts";
import { folderState } from "@kyr/node-kit/folder-state.ts";

/** A text of the agent in which every link to a document can be followed. */
export interface ValidatedText {
  /** The text that was given, when nothing had to be changed. */
  text: string;
  /** Links to documents that can't be found. Their labels stay as plain text. */
  stripped: { label: string; href: string; reason: string }[];
  /** Citations that name no place on their page, and the links to the page that they became. */
  degraded: { label: string; href: string; to: string }[];
}

/** A part of a text, from the first character to the one after the last. */
export interface TextRange {
  start: number;
  end: number;
}

/** A Markdown link as it stands in a text. */
export interface LinkSpan extends TextRange {
  label: string;
  href: string;
}

/** The documents that the `document://` links of a text lead to, by their absolute paths. */
export function linkedDocuments(text: string, workspaceRoot: string): Set<string> {
  const documents = new Set<string>();
  if (!text.includes("document://")) return documents;
  for (const { href: destination } of linksOutsideCode(text)) {
    const href = bareHref(destination);
    if (!href.startsWith("document://")) continue;
    const target = documentTarget(href, workspaceRoot);
    if ("path" in target) documents.add(target.path);
  }
  return documents;
}

/** Those of the documents that aren't there. One on a drive that doesn't answer may well be. */
export async function missingDocuments(documents: Iterable<string>): Promise<Set<string>> {
  const missing = new Set<string>();
  // One after the other, because a misbehaving model can name thousands.
  for (const path of documents) {
    if ((await folderState(path)) === "silent") break;
    const found = await stat(path).catch(() => undefined);
    if (!found?.isFile()) missing.add(path);
  }
  return missing;
}

/**
 * Mends the links in a Markdown text of the agent, which stand outside code. `missing` are those of its
 * linked documents that aren't there.
 */
export function validateDocumentLinks(
  text: string,
  workspaceRoot: string,
  missing: ReadonlySet<string>,
): ValidatedText {
  const result: ValidatedText = { text, stripped: [], degraded: [] };
  if (!text.includes("](")) return result;
  let mended = "";
  let copied = 0;
  for (const { label, href: destination, start, end } of linksOutsideCode(text)) {
    const href = bareHref(destination);
    let replacement: string;
    if (href.startsWith("document://")) {
      const reason = unresolvableReason(href, workspaceRoot, missing);
      if (reason === undefined) continue;
      console.warn(
        `[citation-link-validator] stripped unresolvable document link (${reason}): ${href}`,
      );
      result.stripped.push({ label, href, reason });
      replacement = label;
    } else {
      const to = degradedHref(href);
      if (to === undefined) continue;
      console.warn(`[citation-link-validator] degraded incomplete citation: ${href} -> ${to}`);
      result.degraded.push({ label, href, to });
      replacement = `[${label}](${destination.replace(href, () => to)})`;
    }
    mended += text.slice(copied, start) + replacement;
    copied = end;
  }
  return { ...result, text: copied === 0 ? text : mended + text.slice(copied) };
}

/** Yields the links of a text, skipping those that start inside code or inside another link. */
function* linksOutsideCode(text: string): Generator<LinkSpan> {
  const code = findCodeRanges(text);
  const closings = closingParentheses(text);
  let nextCode = 0;
  let labelEnd = -1;
  let start = text.indexOf("[");
  while (start >= 0) {
    if (labelEnd < start) labelEnd = text.indexOf("]", start);
    if (labelEnd < 0) return;
    while (nextCode < code.length && code[nextCode]!.end <= start) nextCode++;
    const isInCode = nextCode < code.length && code[nextCode]!.start <= start;
    const link = isInCode ? undefined : linkBetween(text, start, labelEnd, closings);
    if (link) yield link;
    start = text.indexOf("[", link?.end ?? start + 1);
  }
}

const CLOSING_FENCE = /^([ \t]*(?:`{3,}|~{3,}))[ \t]*$/gm;
const OPENING_FENCE = /^([ \t]*)(`{3,}|~{3,}).*$/gm;

/** The code blocks and pieces of inline code of a Markdown text, in order. */
export function findCodeRanges(text: string): TextRange[] {
  const blocks = fencedBlocks(text);
  let rest = "";
  for (const { start, end } of blocks) {
    rest += text.slice(rest.length, start) + " ".repeat(end - start);
  }
  rest += text.slice(rest.length);
  return [...blocks, ...inlineCode(rest)].sort((a, b) => a.start - b.start);
}

/**
 * Finds inline code: the text between two runs of backticks, with as many of them on either side as
 * the shorter run has. Each run is visited once, because a misbehaving model can write a hundred
 * thousand backticks.
 */
function inlineCode(text: string): TextRange[] {
  const pieces: TextRange[] = [];
  let opening: TextRange = { start: 0, end: 0 };
  for (const { index, 0: run } of text.matchAll(/`+/g)) {
    const length = Math.min(opening.end - opening.start, run.length);
    if (length > 0) pieces.push({ start: opening.end - length, end: index + length });
    opening = { start: index + length, end: index + run.length };
  }
  return pieces;
}

function fencedBlocks(text: string): TextRange[] {
  const blocks: TextRange[] = [];
  /** Where each fence closes, by its indentation and marks; the first comes last. */
  const closings = new Map<string, number[]>();
  for (const { index, 0: line, 1: fence } of [...text.matchAll(CLOSING_FENCE)].reverse()) {
    const ends = closings.get(fence!);
    if (ends) ends.push(index + line.length);
    else closings.set(fence!, [index + line.length]);
  }
  let searchedTo = 0;
  for (const { index: start, 0: line, 1: indent, 2: fence } of text.matchAll(OPENING_FENCE)) {
    if (start < searchedTo) continue;
    const ends = closings.get(`${indent}${fence}`) ?? [];
    while (ends.length > 0 && ends.at(-1)! <= start + line.length) ends.pop();
    const end = ends.pop();
    if (end === undefined) continue;
    searchedTo = end;
    blocks.push({ start, end });
  }
  return blocks;
}

/** The link that opens at a "[" and whose label ends at the next "]", if there is one. */
function linkBetween(
  text: string,
  start: number,
  labelEnd: number,
  closings: ReadonlyMap<number, number>,
): LinkSpan | undefined {
  const hrefEnd = closings.get(labelEnd + 1);
  if (hrefEnd === undefined) return undefined;
  const label = text.slice(start + 1, labelEnd);
  return { label, href: text.slice(labelEnd + 2, hrefEnd), start, end: hrefEnd + 1 };
}

/** Maps the offset of each opening parenthesis to that of its closing one, if it has one. */
function closingParentheses(text: string): Map<number, number> {
  const closings = new Map<number, number>();
  const open: number[] = [];
  for (const { index, 0: sign } of text.matchAll(/[()]/g)) {
    if (sign === "(") {
      open.push(index);
      continue;
    }
    const opening = open.pop();
    if (opening !== undefined) closings.set(opening, index);
  }
  return closings;
}

/** Angle brackets let a destination contain spaces, and are not part of it. */
function bareHref(destination: string): string {
  return /^<(.*)>$/.exec(destination)?.[1] ?? destination;
}

/** Why a `document://` link leads to no document of the workspace; undefined when it does. */
function unresolvableReason(
  href: string,
  workspaceRoot: string,
  missing: ReadonlySet<string>,
): string | undefined {
  const target = documentTarget(href, workspaceRoot);
  if ("reason" in target) return target.reason;
  return missing.has(target.path) ? `no document at ${target.path}` : undefined;
}

/** Where in the workspace a `document://` link leads, or why it leads nowhere. */
function documentTarget(
  href: string,
  workspaceRoot: string,
): { path: string } | { reason: string } {
  let documentId: string | undefined;
  try {
    documentId = parseDocumentLink(href)[0]?.document.documentId;
  } catch (error) {
    return { reason: `failed to parse: ${describeError(error)}` };
  }
  if (documentId === undefined) return { reason: "link payload named no document" };
  const root = resolve(workspaceRoot);
  const path = resolve(root, documentId);
  if (isInside(path, root)) return { path };
  return { reason: `resolved path escapes workspace root: ${documentId}` };
}

/** The fallback link for an incomplete citation: to its page, or to the document. */
function degradedHref(href: string): string | undefined {
  const hash = href.indexOf("#");
  if (!isWorkspaceCitationHref(href) || hash < 0 || isCompleteCitation(href)) return undefined;
  const path = href.slice(0, hash);
  const page = workspaceCitationPage(href);
  const target = page === undefined ? path : `${path}#page=${page}`;
  return target === href ? undefined : target;
}

/**
 * Whether a citation names its exact place. A link that can't be parsed also counts, so that it is
 * left unchanged.
 */
function isCompleteCitation(href: string): boolean {
  try {
    const { block, lines } = parseWorkspaceCitation(href);
    return block !== undefined || lines !== undefined;
  } catch {
    return true;
  }
}
