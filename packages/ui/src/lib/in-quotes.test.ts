/*
 * Checks which quotation marks are added to a text that may already hold some.
 */
import { expect, test } from "vitest";
import { inQuotes } from "./in-quotes.ts";

// "is the (“deposit" has one opening mark and no closing one, so only the end gets a mark.
test.each([
  ["the deposit", "“the deposit”"],
  ["“the deposit”", "“the deposit”"],
  ["the “deposit” is", "“the “deposit” is”"],
  ["deposit” is due", "“deposit” is due"],
  ["is the (“deposit", "is the (“deposit”"],
  ["deposit” and “rent", "“deposit” and “rent”"],
  ["die „Kaution“ ist", "“die „Kaution“ ist”"],
])("%s", (text, quoted) => {
  expect(inQuotes(text)).toBe(quoted);
});
