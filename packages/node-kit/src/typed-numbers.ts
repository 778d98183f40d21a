import { opensWithFigure } from "./prose.ts";

/** A typed number, in three parts: what stands before its last figure or letter, that, and the gap after it. */
const TYPED =
  /^\s*((?:(?![IVXL]+\.)\p{L}{2,}\.?\s|§+\s?|\p{Lu}{1,6}[.-](?=\d))?\(?(?:[IVXL]{1,6}\.(?=\d))?(?:\d{1,3}\.)*)(\d{1,3}|[ivxl]{1,6}|[IVXL]{1,6}|\p{L})([.):]*(?:\s+(?=\S)|$)|(?<=\d)[.)](?=\p{L}))/u;

/** The parts of a number that is typed, as `TYPED` has them. */
export interface TypedNumber {
  head: string;
  last: string;
  gap: string;
}

/** The number that a text opens with, unless it is a word, or a figure as in "3 months" and "3. Mai 2026". */
export function typedNumberIn(text: string): TypedNumber | null {
  const [, head = "", last = "", gap = ""] = TYPED.exec(text) ?? [];
  // "3.0" is the third section.
  const [section, figure] = last === "0" ? (/(\d+)\.$/.exec(head) ?? []) : [];
  if (section) return { head: head.slice(0, -section.length), last: figure!, gap: `.0${gap}` };
  const isWord = /^\p{L}/u.test(last) && gap.trim() === "" && !(head && /^[IVXL]+$/.test(last));
  const isFigure = (gap.trim() === "" || /\s\d{4}\s*$/.test(text)) && opensWithFigure(text);
  return last === "" || isWord || isFigure ? null : { head, last, gap };
}
