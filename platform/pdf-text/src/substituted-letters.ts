import type { DrawnText } from "./drawn-text.ts";
import { NARROWEST_SPACE, WIDE_GAP } from "./pieces.ts";
import { isRightToLeft } from "./reading-order.ts";
import { alongText, cutAt, edgesOf } from "./text-places.ts";

/** A text on its line, which runs from `left` to `right`, and its place in the drawing order. */
interface Placed {
  text: DrawnText;
  order: number;
  left: number;
  right: number;
}

/** A word, which begins with this letter of its text. */
interface Word extends Placed {
  start: number;
}

/** In letter sizes: how far letters may reach into each other. */
const OVERLAP = 0.1;

/**
 * Puts letters that their font lacks, such as "⁴" or "ễ", between those around them. Some programs draw these in
 * another font after the rest of the line.
 */
export function withSubstitutesInPlace(texts: readonly DrawnText[]): DrawnText[] {
  const replaced = new Map<DrawnText, DrawnText[]>();
  for (const stretch of linesOf(texts).flatMap(stretchesOf)) {
    if (!stretch.some(isSubstitute)) continue;
    const words = stretch.flatMap(wordsOf).sort((a, b) => a.left - b.left);
    if (!areApart(words) || stretch.some(({ text }) => isRightToLeft(text))) continue;
    for (const { text } of stretch) replaced.set(text, []);
    replaced.set(stretch.reduce((a, b) => (b.order < a.order ? b : a)).text, partsOf(words));
  }
  return replaced.size > 0 ? texts.flatMap((text) => replaced.get(text) ?? text) : [...texts];
}

/** Whether a text was drawn into a gap of another one, or later than the two around it, and in another font. */
function isSubstitute({ text, order, right }: Placed, at: number, stretch: readonly Placed[]) {
  const [before, after] = [stretch[at - 1], stretch[at + 1]];
  if (!before || before.order > order || before.text.font === text.font) return false;
  if (right < before.right) return true;
  return after?.order === before.order + 1 && after.text.font === before.text.font;
}

function areApart(placed: readonly Placed[]): boolean {
  return placed.every(
    ({ text, left }, at) => at === 0 || left - placed[at - 1]!.right > -OVERLAP * text.size,
  );
}

/** The texts that share a baseline, from the left. */
function linesOf(texts: readonly DrawnText[]): Placed[][] {
  const placed = texts.map((text, order) => {
    const [left, baseline] = alongText(...text.origin, text.angle);
    const line = `${text.angle.toFixed(2)} ${baseline.toFixed(1)}`;
    return { line, text, order, left, right: left + text.length };
  });
  const lines = [...Map.groupBy(placed, ({ line }) => line).values()];
  return lines.map((line) => line.sort((a, b) => a.left - b.left));
}

/** Cuts a line at gaps that no space fills. */
function stretchesOf(line: readonly Placed[]): Placed[][] {
  const stretches: Placed[][] = [];
  let edge = -Infinity;
  for (const placed of line) {
    if (placed.left - edge < WIDE_GAP * placed.text.size) stretches.at(-1)!.push(placed);
    else stretches.push([placed]);
    edge = Math.max(edge, placed.right);
  }
  return stretches;
}

function wordsOf(placed: Placed): Word[] {
  const edges = edgesOf(placed.text);
  return Array.from(placed.text.text.matchAll(/\S+/g), ({ 0: word, index: start }) => {
    const [left, right] = [edges[start]!, edges[start + word.length]!];
    return { ...placed, start, left: placed.left + left, right: placed.left + right };
  });
}

/** The words in their order, with those in one part that follow each other in one text. */
function partsOf(words: readonly Word[]): DrawnText[] {
  const firsts = words.flatMap(({ text }, at) => (text === words[at - 1]?.text ? [] : at));
  const parts = new Map<number, DrawnText>();
  for (const [text, own] of Map.groupBy(firsts, (at) => words[at]!.text)) {
    const startOf = (at: number) => words[at]!.start;
    const [first, ...others] = own.sort((a, b) => startOf(a) - startOf(b));
    const cut = cutAt(text, others.map(startOf));
    for (const [index, at] of [first!, ...others].entries()) parts.set(at, cut[index]!);
  }
  return firsts.map((at, index) => {
    const next = firsts[index + 1];
    if (next === undefined) return parts.get(at)!;
    const gap = words[next]!.left - words[next - 1]!.right;
    return withSpace(parts.get(at)!, gap > NARROWEST_SPACE * words[at]!.text.size);
  });
}

/** A text with a space behind it, or without one. */
function withSpace(drawn: DrawnText, hasSpace: boolean): DrawnText {
  const letters = drawn.text.trimEnd();
  const letterEnds = drawn.letterEnds?.slice(0, letters.length);
  return { ...drawn, text: hasSpace ? `${letters} ` : letters, letterEnds };
}
