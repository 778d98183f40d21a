/*
 * Checks when a word broken at a line end loses its hyphen, keeps it, or is left alone.
 */
import { expect, test } from "vitest";
import { brokenWordJoiner } from "./broken-words.ts";

test.each([
  ["a pro- ductive year", "", "a productive year"],
  ["the well- known firm", "It is known, as well.", "the well-known firm"],
  ["a co- operation", "Their cooperation and one operation of the co", "a cooperation"],
  ["a co- operation", "Their co-operation ended.", "a co-operation"],
  ["short- and long-term", "", "short- and long-term"],
  ["mit 7 Ja- gegen 2 Nein-Stimmen", "", "mit 7 Ja- gegen 2 Nein-Stimmen"],
  ["in- en verkoop van 3 à 4 stuks", "", "in- en verkoop van 3 à 4 stuks"],
  ["ind- og udbetaling af 900 kr.", "", "ind- og udbetaling af 900 kr."],
  ["Baden- Baden", "", "Baden- Baden"],
])("%s, beside %j, is written as %s", (text, context, expected) => {
  // The context has to contain the text too, since a joiner made from a context without broken
  // words changes nothing.
  expect(brokenWordJoiner(`${text}\n${context}`)(text)).toBe(expected);
});

test("a word of a million letters is read at once", () => {
  const text = `a pro- ductive ${"gattaca".repeat(150_000)}`;
  // Just the hyphen and the space go. Trying the pattern at each letter of the long word would
  // take quadratic time.
  expect(brokenWordJoiner(text)(text)).toHaveLength(text.length - 2);
});
