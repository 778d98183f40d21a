/*
 * Pins down how passages are ranked for questions in many scripts and for figures written in many
 * styles. Each table row pairs a query with the position of the passage it should reach, so new
 * sample passages belong at the end of their array.
 */
import { expect, test } from "vitest";
import { indexWords, searchPassages, wordsOf } from "./passage-search.ts";

const LEASE = [
  "The tenant shall pay the rent on the first day of each month.",
  "Either party may terminate this lease with ninety days' notice.",
  "The tenant keeps the premises in good repair and the tenant pays for the tenant's damage.",
  "Der Mieter trägt die Kosten der Kündigung.",
  "賃貸借契約の解除には書面による通知が必要です。",
  "家賃は月額85000円で、APIキーは別です。",
  "ผู้เช่าต้องชำระค่าเช่าทุกเดือน",
  "갑은 매월 첫째 날에 임대료를 받는다.",
  "Die Kündi\u00adgung bedarf der Schriftform.",
  "អ្នកជួលត្រូវបង់ថ្លៃឈ្នួលរៀងរាល់ខែ",
];
const NOTES = ["Ask about termination: how much notice?", "Buy milk."];

// 円 is found alone because indexWords also adds single Han and Hangul characters; the run 円で would
// otherwise give only that pair.
test.each([
  ["what is the notice for termination", [0, 1]],
  ["TERMINATED", [0, 1]],
  ["kundigung", [0, 3]],
  ["契約の解除", [0, 4]],
  ["円", [0, 5]],
  ["85000", [0, 5]],
  ["api", [0, 5]],
  ["キー", [0, 5]],
  ["ชำระ", [0, 6]],
  ["임대료", [0, 7]],
  ["갑", [0, 7]],
  ["Kündigung", [0, 8]],
  ["ថ្លៃឈ្នួល", [0, 9]],
  ["milk?", [1, 1]],
  ["when is rent due each month", [0, 0]],
])("%s", (query, [document, passage]) => {
  // Two places are allowed because passages can tie: "kundigung" and "Kündigung" become the same
  // word, which passages 3 and 8 both hold.
  const matches = searchPassages([LEASE, NOTES].map(indexWords), query);
  expect(matches.slice(0, 2)).toContainEqual(expect.objectContaining({ document, passage }));
});

test("passages without any word of the question are no matches", () => {
  expect(searchPassages([LEASE, NOTES].map(indexWords), "helicopter …")).toEqual([]);
  // With no indexes the average length would be 0/0, but no passage is there to use it.
  expect(searchPassages([], "rent")).toEqual([]);
});

const FIGURES = [
  "Rossi 1,663.40",
  "Keller 2.663,40",
  "Brandt 3 663,40",
  "Novak 663.40",
  "Paid on 12.03.2026",
  "Paid on 12.04.2025",
  "See 4.2.1 for the rest",
  "Call +49 30 123 456 78",
  "DE89 3704 0044 0532 0130 00",
  "Rent EUR 900¹ for 120 m²",
  "10⁶ units",
  "Chairs 3 120.50 361.50",
  "Staff 120 130 145",
];

// "663,40" also matches passage 2, where "3 663,40" is indexed whole and in parts; passage 3 wins
// by being shorter.
test.each([
  ["1663.40", 0],
  ["1 663,40", 0],
  ["2,663.40", 1],
  ["2'663.40", 1],
  ["3.663,40", 2],
  ["3\u202f663.40", 2],
  ["663,40", 3],
  ["12.03.2026", 4],
  ["12.03.", 4],
  ["4.2.1", 6],
  ["+49 30 12345678", 7],
  ["123 456 78", 7],
  ["DE89 3704 0044 0532 0130 00", 8],
  ["900", 9],
  ["120 m2", 9],
  ["10⁶", 10],
  ["120,50", 11],
  ["130", 12],
])("%j finds the figure that it means first", (query, passage) => {
  expect(searchPassages([indexWords(FIGURES)], query)[0]).toMatchObject({ passage });
});

test.each(["1,663.40", "1663.40", "9001", "106"])("%s isn't taken for another figure", (query) => {
  // Drops passage 0, the one holder of 1,663.40, so a match on 663.40 alone would show up here.
  const others = FIGURES.slice(1);
  expect(searchPassages([indexWords(others)], query)).toEqual([]);
});

test("a word that is split at a line's end is found", () => {
  // The rejoined word comes after all the parts, and digits such as "3- 5" aren't joined.
  expect(wordsOf("inter- national well-known 3- 5")).toEqual([
    ...["inter", "national", "well", "known", "3", "5", "international"],
  ]);
});
