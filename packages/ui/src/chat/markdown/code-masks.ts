import { maskFences } from "@kyr/node-kit/markdown-fences.ts";

/*
 * Masking replaces code by spaces, so that a search for Markdown syntax skips it. A masked copy has
 * the length and the offsets of the original.
 */

/** The indentation and backticks of a line that opens or closes a fenced block. */
export const FENCE_MARKER = /^ {0,3}`{3,}/gm;

/** The backticks at either end of a code span. */
export const CODE_SPAN_MARKER = /`+/g;

/** Masks from each odd match of a global pattern through the next one, or to the end of the text. */
export function maskDelimitedRuns(text: string, pattern: RegExp): string {
  const runs = [...text.matchAll(pattern)];
  let masked = "";
  for (let index = 0; index < runs.length; index += 2) {
    const start = runs[index]!.index;
    const closing = runs[index + 1];
    const end = closing ? closing.index + closing[0].length : text.length;
    masked += text.slice(masked.length, start) + " ".repeat(end - start);
  }
  return masked + text.slice(masked.length);
}

/** Masks fenced blocks and code spans. */
export function maskCode(text: string): string {
  return maskDelimitedRuns(maskFences(text), CODE_SPAN_MARKER);
}
