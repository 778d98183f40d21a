/*
 * Checks that a corrected text in markup counts as sent when the payload has its words, as plain
 * text or as markup, but not when words are missing.
 */
import { expect, test } from "vitest";
import { sentFields } from "./page-fields.ts";

const LETTER = '["","letter","html"] 0';
const message = { type: "canvas:submit", pageId: "a", mode: "run", trigger: "send" } as const;

test.each([
  [{ letter: 'Dear "Anna",\n\nthanks' }, true],
  [{ letter: '<p>Dear "Anna",</p><p>thanks</p>' }, true],
  [{ letter: 'Dear "Anna"' }, false],
])("a corrected text counts as sent once its words are: %j", (payload, isSent) => {
  // `<br>` leaves no words to look for, so it matches no payload.
  const fields = {
    [LETTER]: '<p>Dear "Anna",</p><p>thanks</p>',
    '["","cleared","html"] 0': "<br>",
  };
  expect(LETTER in sentFields(fields, { ...message, payload })).toBe(isSent);
  expect(Object.keys(sentFields(fields, { ...message, payload }))).toHaveLength(isSent ? 1 : 0);
});
