/*
 * Checks which openings of a text count as clause numbers, how they are split into a path and a
 * form, and which number may follow another.
 */
import { expect, test } from "vitest";
import { comesNext, numberOf, typedNumberIn } from "./typed-numbers.ts";

// A null path means that the opening belongs to a sentence, and then form and isSure aren't
// compared. Leading zeros go, so "01.02.0020" has the path 1, 2, 20.
test.each<[text: string, path: string | null, form?: string, isSure?: boolean]>([
  ["4.2(a) The rent", "4 2 a", "1.1(a)", true],
  ["(aa) rent", "aa", "(a)", true],
  ["IV. Rent", "IV", "A.", true],
  ["§ 4 Miete", "4", "§ 1", true],
  ["Article 3 – Durée", "3", "article 1", true],
  ["Section 2.01 Price", "2 1", "section 1.1", true],
  ["Cláusula 3ª.- Objeto", "3", "cláusula 1.", true],
  ["{#Article III –} Term", "III", "article A", true],
  ["1.Scope", "1", "1.", true],
  ["01.02.0020 Walls", "1 2 20", "1.1.1", true],
  ["12 High Street", "12", "1", false],
  ["2(a) is void.", "2 a", "1(a)", false],
  ["3 months pass.", null],
  ["6. Mai 2026", null],
  ["(a) and (b) apply.", null],
  ["Article II applies as well.", null],
  ["A tenant", null],
  ["Add a door", null],
  ["Grade A timber is planed.", null],
  ["Mr. Smith", null],
])("the number of %j", (text, path, form, isSure) => {
  const number = typedNumberIn(text);
  expect(number?.path.join(" ") ?? null).toBe(path);
  if (path) expect(number).toMatchObject({ form, isSure });
});

// Letters count in two systems, and a step in either is enough: "i" is 9 and 1, so both "j" (10)
// and "ii" (2) follow. After "z" (26) comes "aa" (27).
test.each([
  ["(i)", "(ii)", "(j)"],
  ["2", "2A", "3"],
  ["2A", "3"],
  ["(z)", "(aa)"],
  ["3.9", "3.10"],
])("after %s come %s", (above, ...nexts) => {
  for (const next of nexts) expect(comesNext(numberOf(next).path, numberOf(above).path)).toBe(true);
  // A number never follows itself, as equal paths have no depth at which they differ.
  expect(comesNext(numberOf(above).path, numberOf(above).path)).toBe(false);
});
