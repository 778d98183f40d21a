/*
 * Checks what decisionsOf keeps of long conversations, with a rule buried amid filler words, where
 * cutting out the middle of a message would lose it.
 */
import { expect, test } from "vitest";
import type { Entry } from "../session/saved-session.ts";
import { decisionsOf } from "./decisions.ts";

const ROOM = 20_000;
const RULE = "Never touch annex B.";

const said = (...texts: string[]) =>
  texts.map(
    (content, index): Entry => ({
      ...{ id: index + 1, kind: "pi.user", message: { role: "user", content, timestamp: 1 } },
    }),
  );
const around = (words: number) => `${"before ".repeat(words)}${RULE}${" after".repeat(words)}`;

test.each([
  ["a long first message", [around(400), "Go on."]],
  ["a message that takes most of the room", ["Hi", around(1200), "Go on."]],
  ["a rule beside a document that was pasted", [around(400), "word ".repeat(50_000)]],
])("the middle of %s is kept where there is room", (_, texts) => {
  const kept = decisionsOf(said(...texts), ROOM);
  expect(kept).toContain(RULE);
  // The room counts the texts alone; dashes and line breaks come on top.
  expect(kept.length).toBeLessThan(ROOM + 100);
});

test("of very many messages, the first and the latest are kept", () => {
  const texts = Array.from({ length: 500 }, (_, index) => `Message ${index}. ${around(100)}`);
  // Texts of about 1,330 characters would have to shrink to 37 each, below the minimum of 2000. So
  // seven from either end fill half the room each, and 486 are left out.
  const kept = decisionsOf(said(...texts), ROOM);
  for (const text of ["Message 0.", "Message 499."]) expect(kept).toContain(text);
  expect(kept).toMatch(/\[\d+ more\]/);
  expect(kept.length).toBeLessThan(ROOM + 100);
});
