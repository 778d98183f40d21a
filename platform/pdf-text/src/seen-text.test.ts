import { expect, test } from "vitest";
import { blocksOf } from "./blocks.ts";

/** A run of text, its letter size, and how far it stands above the line. */
type Run = [text: string, size?: number, rise?: number];

/** Draws runs one after the other; each letter is half as wide as it is large. */
function lineOf(runs: readonly Run[]) {
  let x = 0;
  return runs.map(([text, size = 10, rise = 0]) => {
    const length = text.length * (size / 2);
    const origin: [number, number] = [x, rise];
    x += length;
    return {
      ...{ text, origin, angle: 0, length, size },
      bounds: { x, y: 0, width: length, height: size },
    };
  });
}

test.each<[string, ...Run[]]>([
  ["EUR 900¹ in 2026", ["EUR 900"], ["1 ", 7, 4], ["in 2026"]],
  ["2¹⁵ bytes in 10⁻³ s", ["2"], ["15 ", 8, 4], ["bytes in 10"], ["-3 ", 8, 4], ["s"]],
  ["¹ Before tax.", ["1 ", 6, 3], ["Before tax.", 8]],
  ["H₂O", ["H"], ["2", 8, -1], ["O"]],
  ["2–900 fish", ["2\x15900 \x1csh"]],
  ["On the 1st day", ["On the 1"], ["st ", 7, 4], ["day"]],
])("a person sees %s", (seen, ...runs) => {
  const text = runs.map(([text]) => text).join("");
  const [block] = blocksOf(lineOf(runs));
  expect(block!.text).toBe(text);
  expect(block!.shown ?? text).toBe(seen);
});

test.each<[string, ...Run[]]>([
  ["small figures on the line", ["Total: "], ["900", 7]],
  [
    "an amount in a smaller cell, level with the middle of the label",
    ["Rent", 14],
    ["  ", 14],
    ["900", 8, 2],
  ],
  ["a large first letter", ["I", 30, -12], ["n 2026 the rent was 900."]],
])("%s stay as they are", (_, ...runs) => {
  for (const { shown } of blocksOf(lineOf(runs))) expect(shown).toBeUndefined();
});
