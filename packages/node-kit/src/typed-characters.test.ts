/*
 * Checks that words typed on a keyboard are found in typeset text, and that new text takes on the
 * marks of the document around it. Tables pair inputs with exact results, and a last test runs the
 * same functions on about a million characters.
 */
import { expect, test } from "vitest";
import { asTyped, placesOf, typesetLike } from "./typed-characters.ts";

// Places don't overlap, as the search goes on behind each hit: "aa" stands twice in "aaaaa".
// Accents are composed before the search, so "cafe" doesn't match the start of a decomposed
// "café".
test.each([
  ['"Client" pays 4 %', "The “Client” pays 4\u00a0%.", ["“Client” pays 4\u00a0%"]],
  ["Client's", "Client's and Client’s", ["Client's", "Client’s"]],
  ["5-7", "5–7 or 5\u20117", ["5–7", "5\u20117"]],
  ["4.1 Law", "4.1\tLaw", ["4.1\tLaw"]],
  ["Kündigung", "Kün\u00addi\u00adgung, \u00adKündigung", ["Kün\u00addi\u00adgung", "Kündigung"]],
  ["la forêt", "A\u0300 la fore\u0302t, la forêt", ["la fore\u0302t", "la forêt"]],
  ["fore\u0302t d", "la forêt d’E\u0301vian", ["forêt d"]],
  ["cafe", "cafe\u0301 et cafe", ["cafe"]],
  ["aa", "aaaaa", ["aa", "aa"]],
  ["", "a", []],
  ["b", "a", []],
])("%j stands in %j", (words, text, found) => {
  // Cutting from the original text proves that offsets are mapped back. The second "Kündigung" is
  // at 11 in the searched text, and three soft hyphens before it make that 14.
  expect(Array.from(placesOf(words, text), ({ start, end }) => text.slice(start, end))).toEqual(
    found,
  );
});

test("typing plain characters keeps offsets, and long dashes if asked to", () => {
  const text = "„a“ – ‘b’\u202f%\tc\n";
  expect(asTyped(text)).toBe("\"a\" - 'b' %\tc\n");
  expect(asTyped(text, { keepsLongDashes: true })).toBe("\"a\" – 'b' %\tc\n");
});

// A plain mark in the document wins: "a – b - c" has both dashes, so "a - b" stays. Dashes between
// figures are learned apart from those between words, so "5 - 3" stays beside "Anna’s – netto".
test.each([
  ["The “Client” is Bob’s.", `The "Agent" isn't "5" tall.`, "The “Agent” isn’t “5” tall."],
  ["Der „Mieter“ zahlt.", 'Der "Vermieter", die "Wohnung".', "Der „Vermieter“, die „Wohnung“."],
  ["Le «\u00a0Client\u00a0».", 'Le "Prix".', "Le «\u00a0Prix\u00a0»."],
  ["It’s ‘new’.", "It's 'old', and the clients' too.", "It’s ‘old’, and the clients’ too."],
  ["„Miete“, Anna’s – netto", "Die 'Miete' - 5 - 3", "Die ‚Miete‘ – 5 - 3"],
  ["The “Client” pays.", "The client's firm", "The client’s firm"],
  ["10 – 12 Uhr", "9 - 11 Uhr - netto\n- bar", "9 – 11 Uhr - netto\n- bar"],
  ["a – b - c", "a - b", "a - b"],
  ['Both “kinds” and "these".', 'A "word".', 'A "word".'],
  ["The “Client”.", 'A 5" pipe', 'A 5" pipe'],
])("beside %j, %j is written %j", (document, text, written) => {
  expect(typesetLike(document, text)).toBe(written);
});

test("a million characters are searched and typeset at once", () => {
  const text = `${"“a\u00ad’s” ".repeat(150_000)}“b”`;
  // The only match comes last, behind 150,000 soft hyphens, so its offset is right only if every
  // one of them was counted.
  expect([...placesOf('"b"', text)]).toEqual([{ start: text.length - 3, end: text.length }]);
  expect(typesetLike(text, '"'.repeat(1_000_000))).toHaveLength(1_000_000);
  expect(typesetLike(text, "'a ".repeat(300_000))).toHaveLength(900_000);
  expect(typesetLike("a – ".repeat(250_000), "- ".repeat(500_000))).toHaveLength(1_000_000);
});
