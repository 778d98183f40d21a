import {
  isWorkspaceCitationHref,
  type LineRange,
  parseWorkspaceCitation,
} from "./citation-link.ts";

/** A piece of a text file as it was when the agent was shown it. */
export interface ShownLines {
  /** The number of its first line, counted from 1. */
  first: number;
  text: string;
}

/**
 * Finds the lines of a text file in what a tool has shown the agent. A search shows each passage behind its
 * link target and a tab, with its lines joined. Reading shows each line behind its number and a tab, below a
 * heading that ends in the target of them all.
 */
export function findShownLines(
  result: string,
  documentId: string,
  wanted: LineRange,
): ShownLines | undefined {
  const covers = (target: string) => {
    const lines = linesOf(target, documentId);
    return lines && lines.start <= wanted.start && lines.end >= wanted.end ? lines : undefined;
  };
  const [heading = "", ...shown] = result.split("\n");
  const read = covers(heading.slice(heading.lastIndexOf(" ") + 1));
  if (read) return { first: read.start, text: shown.map(textBehindTab).join("\n") };
  for (const line of shown) {
    const found = covers(line.slice(0, line.indexOf("\t")));
    if (found) return { first: found.start, text: textBehindTab(line) };
  }
  return undefined;
}

function linesOf(target: string, documentId: string): LineRange | undefined {
  if (!target.includes("&lines=") || !isWorkspaceCitationHref(target)) return undefined;
  const { document, lines } = parseWorkspaceCitation(target);
  return document.documentId === documentId ? lines : undefined;
}

function textBehindTab(line: string): string {
  return line.slice(line.indexOf("\t") + 1);
}
