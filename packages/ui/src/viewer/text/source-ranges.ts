import type { LineRange } from "@kyr/agent-protocol/citation-link.ts";
import type { CitationTarget } from "@kyr/desktop-protocol/records.ts";

/** One span of a text and what takes its place, in UTF-16 code units. */
export interface TextReplacement {
  readonly from: number;
  readonly to: number;
  readonly insert: string;
}

/** Whether the code unit is the first half of a surrogate pair. */
function isHighSurrogate(code: number): boolean {
  return code >= 0xd800 && code <= 0xdbff;
}

/** Whether the code unit is the second half of a surrogate pair. */
function isLowSurrogate(code: number): boolean {
  return code >= 0xdc00 && code <= 0xdfff;
}

/** The smallest change from one text to another that splits no surrogate pair; null when equal. */
export function computeReplacement(current: string, next: string): TextReplacement | null {
  if (current === next) return null;
  const shorter = Math.min(current.length, next.length);

  let prefix = 0;
  while (prefix < shorter && current.charCodeAt(prefix) === next.charCodeAt(prefix)) prefix++;
  if (prefix > 0 && isHighSurrogate(current.charCodeAt(prefix - 1))) prefix--;

  let suffix = 0;
  const fromEnd = (text: string) => text.charCodeAt(text.length - 1 - suffix);
  while (suffix < shorter - prefix && fromEnd(current) === fromEnd(next)) suffix++;
  if (suffix > 0 && isLowSurrogate(current.charCodeAt(current.length - suffix))) suffix--;

  return {
    from: prefix,
    to: current.length - suffix,
    insert: next.slice(prefix, next.length - suffix),
  };
}

/** A citation's lines, clamped to those that the text has. Throws when it names none. */
export function resolveCitationLines(
  lineCount: number,
  { lines }: Pick<CitationTarget, "lines">,
): LineRange {
  if (!lines) {
    throw new Error("citation has no line range — a text document can only be located by lines");
  }
  if (lineCount < 1)
    throw new Error(`cannot resolve a citation in a document of ${lineCount} lines`);
  if (lines.end < lines.start) {
    throw new Error(`citation line range is inverted: lines ${lines.start}–${lines.end}`);
  }
  const start = Math.min(Math.max(lines.start, 1), lineCount);
  return { start, end: Math.min(Math.max(lines.end, start), lineCount) };
}
