/*
 * Checks that an edit is reduced to the words that differ, and that what is written takes over the
 * characters of the old text. `wordHunks` compares two whole texts, while `replacementsIn` looks
 * for a phrase and maps each spelling found to its new one. The last test applies the hunks to the
 * old text, so it checks their positions as well as their content.
 */
import { expect, test } from "vitest";
import { parseInline } from "./edit-lines.ts";
import { replacementsIn, wordHunks } from "./word-hunks.ts";

const plain = (text: string) => [{ text, bold: false, italic: false }];

// Each hunk names just the fields that its case is about. A tab between two changed words splits
// them into two hunks. Emphasis alone gives none, because only the text is compared.
test.each([
  ["the cat sat", "the dog sat", [{ prefix: "the ", old: "cat", segments: plain("dog") }]],
  ["a b c", "a x y c", [{ old: "b", segments: plain("x y"), anchor: null }]],
  ["a b\tc d", "a x\ty d", [{ old: "b" }, { prefix: "a b\t", old: "c" }]],
  ["la fore\u0302t verte", "la forêt bleue", [{ prefix: "la fore\u0302t ", old: "verte" }]],
  ["one two three", "one three", [{ prefix: "one ", old: "two ", segments: [] }]],
  [
    "the cat",
    "the big cat",
    [{ segments: plain("big "), anchor: { placement: "before", head: "the ", word: "cat" } }],
  ],
  [
    "the cat",
    "the cat sat",
    [{ segments: plain(" sat"), anchor: { placement: "after", head: "the ", word: "cat" } }],
  ],
  ["a cat", "a **bob**cat", [{ segments: [{ text: "bob", bold: true }, { text: "cat" }] }]],
  ["the cat", "the **cat**", []],
])("from %j to %j", (before, after, hunks) => {
  expect(wordHunks(before, parseInline(after))).toMatchObject(hunks);
});

test.each([
  ["am „3. April“", '"3. April"', '"4. April"', "„4. April“"],
  ["„a“ und „3. April”", '"3. April"', '"4. April"', "„4. April”"],
  ['„3. April“ (6")', '"3.', '"4.', "„4."],
  ["the “Big Dog”", '"Big Dog"', '"Cat" and "Big Dog"', "“Cat” and “Big Dog”"],
  ['6", “Big Dog”', '"Big Dog"', '"Cat" and "Big Dog"', '"Cat" and "Big Dog"'],
  ["« Big Dog »", "Big", '"Bad" Big', "« Bad » Big"],
  ["«\u00a0Big Dog\u00a0»", '" Big Dog "', '" Bad Dog "', "«\u00a0Bad Dog\u00a0»"],
  ["a ‘new car’", "'new car'", "'old car'", "‘old car’"],
])("in %j, both quotation marks of a pair are of one kind: %j to %j", (text, find, by, written) => {
  // Comparing the whole list of values also requires that the phrase was found in exactly one
  // spelling.
  expect([...replacementsIn(text, find, by).values()]).toEqual([written]);
});

test("a rewritten word keeps the quotation mark that was beside it", () => {
  // Words are split at gaps only, so the mark belongs to `„3.` and is replaced along with it. It
  // gets a segment of its own because just `4.` is bold.
  const hunks = wordHunks("am „3. April“, 5 Zoll", parseInline('am "**4.** April", 5 Zoll'));
  expect(hunks).toMatchObject([
    { old: "„3.", segments: [{ text: "„" }, { text: "4.", bold: true }] },
  ]);
  expect(wordHunks("„a“", plain('5" 6"'))).toMatchObject([{ segments: plain('5" 6"') }]);
});

test("a raised figure is told from one on the line, unless it stands behind a letter", () => {
  const [before, raised] = ["H2O: 106 or 5", "H₂O: 10⁶ or 5"];
  expect(wordHunks(before, plain("H2O: 10⁶ or 5"), raised)).toEqual([]);
  // The comparison runs against `raised`, so the same digits on the line count as a change.
  expect(wordHunks(before, plain("H2O: 106 or 5"), raised)).toMatchObject([{ old: "106" }]);
  expect(replacementsIn(before, "10⁶ or", "10⁶ and", raised)).toEqual(
    new Map([["106 or", "106 and"]]),
  );
  // The plain `106` stands there twice but the raised one once, so the match would be ambiguous.
  expect(() => replacementsIn("106 or 106", "10⁶", "5", "10⁶ or 106")).toThrow("stands there too");
});

test.each([
  ["a word", (word: string, at: number) => (at === 5000 ? "new" : word)],
  ["every fiftieth word", (word: string, at: number) => (at % 50 ? word : "new")],
  ["the order of its words", (_: string, at: number) => `w${(at * 7) % 3000}`],
])("a paragraph of 10,000 words that changes %s is rebuilt from its changes", (_, change) => {
  const words = Array.from({ length: 10_000 }, (_, at) => (at % 3 ? "the" : `w${at}`));
  const [before, after] = [words.join(" "), words.map(change).join(" ")];
  let [rebuilt, end] = ["", 0];
  for (const { prefix, old, segments } of wordHunks(before, plain(after))) {
    // The prefix length is the hunk's offset in the old text, and `end` is where the previous hunk
    // stopped. From "the cat sat" to "the dog sat" this adds "the " and "dog" and moves `end` to
    // 7, leaving " sat" for the last line.
    rebuilt += before.slice(end, prefix.length) + segments.map(({ text }) => text).join("");
    end = prefix.length + old.length;
  }
  expect(rebuilt + before.slice(end)).toBe(after);
});
