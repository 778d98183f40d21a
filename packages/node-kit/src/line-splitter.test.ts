/*
 * Feeds one line past the limit in pieces, then ends it, to check that the splitter recovers.
 */
import { expect, test } from "vitest";
import { LineSplitter } from "./line-splitter.ts";

test("a line without end is cut short, and the next one is whole again", () => {
  const splitter = new LineSplitter(5000);
  // The sixth piece makes 6000 units, over 5000: 1000 are kept, and the rest is dropped until the
  // line feed.
  for (let piece = 0; piece < 8; piece++) splitter.push(Buffer.from("x".repeat(1000)));
  expect(splitter.push(Buffer.from("x\nnext\nlast"))).toEqual(["x".repeat(1000), "next"]);
  expect(splitter.end()).toEqual(["last"]);
});
