import { expect, test } from "vitest";
import { takenBack } from "./take-back.ts";

test.each([
  ["nobody else", "one", "one two", "one two", "one"],
  ["a word in another place", "a b c d", "a b c x d", "A b c x d", "A b c d"],
  ["a word right before it", "one two", "one my two", "one their my two", "one their two"],
  ["a word right after it", "one two", "one my two", "one my their two", "one their two"],
  ["a like sentence before it", "One.", "One. By me.", "One. By us. By me.", "One. By us."],
  ["a like sentence after it", "One.", "One. By me.", "One. By me. By us.", "One. By us."],
  ["the word itself", "one two", "one my two", "one their two", "one their two"],
  ["a line below", "one", "one\n- my", "one\n- my\n- their", "one\n- their"],
  ["a line above", "one", "one\n- my", "one\n- their\n- my", "one\n- their"],
  [
    "most of a line",
    "- One",
    "- One\n- Call the locksmith",
    "- One\n- B: call painter",
    "- One\n- B: call painter",
  ],
  ["words in an opened line", "one\ntwo", "one\n\ntwo", "one\ntheir\ntwo", "one\ntheir\ntwo"],
  ["words in an opened item", "one", "one\n- ", "one\n- their", "one\n- their"],
  [
    "one of several lines",
    "one\ntwo",
    "one\nmy 1\nmy 2\nmy 3\ntwo",
    "one\nmy 1\ntheir 2\nmy 3\ntwo",
    "one\ntheir\ntwo",
  ],
  ["a word of an item", "one", "one\n- my new item", "one\n- my their item", "one\n- their"],
  ["the word beside a deleted one", "one my two", "one two", "1 two", "1 my two"],
  ["a deleted place", "one my two", "one two", "one their two", "one my their two"],
  [
    "an emptied line",
    "one\n\nmy\n\ntwo",
    "one\n\n\n\ntwo",
    "one\n\ntheir\n\ntwo",
    "one\n\nmy\ntheir\n\ntwo",
  ],
  ["beside a split line", "one two", "one\ntwo", "one\n2", "one\n2"],
  ["far from a split line", "a b c d e", "a b\nc d e", "a b\nc d E", "a b c d E"],
  ["words without gaps", "今日は雨です", "今日は大雨です", "明日は大雨です", "明日は雨です"],
  ["a word that is back already", "one my two", "one two", "one my two 3", "one my two 3"],
  [
    "words that are back with more",
    "1 my own 2",
    "1 2",
    "1 their my very own 2",
    "1 their my very own 2",
  ],
  [
    "an item that is back already",
    "- 1\n- my\n- 3",
    "- 1\n- 3",
    "- 1\n- my\n- 4",
    "- 1\n- my\n- 4",
  ],
  [
    "a rewritten sentence with a common word",
    "pay rent",
    "pay the rent",
    "never forget the payment",
    "never forget the payment",
  ],
])("a change is taken back though others have changed %s", (_, before, after, now, result) => {
  expect(takenBack(before, after, now)).toBe(result);
});
