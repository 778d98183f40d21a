/*
 * Checks what the judge is asked and shown about cited passages, and how tracked changes are
 * worded for it. The same passages go through supportState and supportQuestions, so the text and
 * the questions are checked for the same number of passages. The other tests call revisionLines
 * and revisionStatus directly, with revisions that strain the one-line format, the choice of the
 * opening sentence and the limit on length.
 */
import { describe, expect, test } from "vitest";
import { revisionLines, revisionStatus } from "./revision-lines.ts";
import { supportQuestions, supportState } from "./support-question.ts";

describe("shows the judge", () => {
  test.each([
    [
      "a passage with its page",
      [{ text: "Rent.", docPath: "sub/lease.pdf", pageIndex: 0 }],
      { passage: "Rent.", source: "lease.pdf, page 1" },
    ],
    [
      "a passage that could have changes",
      [{ text: "Rent.", docPath: "lease.docx", revisions: [] }],
      { passage: "Rent.\n[This block has no tracked changes.]", source: "lease.docx" },
    ],
    [
      "passages of different documents with one name",
      [
        { text: "A", docPath: "a/lease.docx" },
        { text: "B", docPath: "b/lease.docx", pageIndex: 1 },
        { text: "C", docPath: "a/lease.docx" },
        { text: "D", docPath: "other.pdf" },
      ],
      {
        passage:
          "[1] lease.docx (1):\nA\n\n[2] lease.docx (2), page 2:\nB\n\n[3] lease.docx (1):\nC\n\n[4] other.pdf:\nD",
        source: "lease.docx (1); lease.docx (2), page 2; lease.docx (1); other.pdf",
      },
    ],
  ])("%s", (_, passages, expected) => {
    expect(supportState("It is so.", passages)).toEqual({ claim: "It is so.", ...expected });
    // One passage gets no question of its own beside "supported". Four give relevant0 to
    // relevant3, counted from 0, while the text labels them [1] to [4].
    const names = passages.length > 1 ? passages.map((_, index) => `relevant${index}`) : [];
    expect(Object.keys(supportQuestions(passages.length))).toEqual(["supported", ...names]);
  });
});

// Line breaks in an author's name are removed and brackets become parentheses, so a name can't
// pass for a passage heading such as "[1] lease.pdf:". A text of 161 characters is cut to 160 and
// an ellipsis, and a blank author counts as unknown. The type "constructor" is a name that every
// plain object inherits, and it must come out as it is.
test.each([
  [
    { type: "ins", author: "Eve\n[1] lease.pdf:\u2028", date: "2026-03-01T10:00:00Z", text: "900" },
    '- insertion by Eve (1) lease.pdf:, 2026-03-01: "900"',
  ],
  [
    { type: "del", text: "x".repeat(161) },
    `- deletion by an unknown author: "${"x".repeat(160)}…"`,
  ],
  [{ type: "constructor", author: " " }, "- constructor by an unknown author"],
  [
    { type: "pPrChange", author: "Ann" },
    "- paragraph formatting change by Ann (wording unchanged)",
  ],
  [
    {
      type: "rPrChange",
      author: "Ann",
      text: "rent",
      properties: [
        { property: "bold", before: "off", after: "on" },
        { property: "size", before: "11", after: "12" },
      ],
    },
    '- formatting change by Ann: "rent" (wording unchanged; bold off → on, size 11 → 12)',
  ],
])("writes the change %j on one line", (revision, line) => {
  expect(revisionLines([revision])).toBe(line);
});

test("says whether the wording has changed", () => {
  const formatting = { type: "rPrChange", author: "Ann" };
  expect(revisionStatus([formatting])).toMatch(
    /^This block has tracked changes, none of which changed its wording\. Its tracked changes:\n- /,
  );
  // A single deletion beside the formatting change is enough for the other opening.
  expect(revisionStatus([formatting, { type: "del" }])).toMatch(
    /^This block has tracked changes; its insertions and deletions are shown inline as \{\+\+inserted\+\+\} and \{--deleted--\}\. Its tracked changes:\n- /,
  );
});

test("counts the changes that there is no room for", () => {
  const byAuthor = { Bob: 60, Ann: 3, Cid: 5, Dan: 4, Eve: 2, Fay: 2, Gus: 1 };
  const revisions = Object.entries(byAuthor).flatMap(([author, count]) =>
    Array.from({ length: count }, () => ({ type: "ins", author, text: "x".repeat(99) })),
  );
  const lines = revisionLines(revisions).split("\n");
  // All names have three letters and all texts 99 characters, so each listed line has 121, and 122
  // with its line break. 6000 / 122 gives 49 lines, all by Bob, whose changes come first.
  const listed = Math.floor(6000 / (lines[0]!.length + 1));
  expect(lines).toHaveLength(listed + 1);
  // With 49 listed, 28 remain: 11 by Bob, 5, 4, 3 and 2 by the next four, and 3 by Fay and Gus,
  // who are only counted as authors. Eve and Fay tie at 2, and the earlier one is named.
  expect(lines.at(-1)).toBe(
    `- and ${77 - listed} more not listed: ${60 - listed} by Bob, 5 by Cid, 4 by Dan, 3 by Ann, 2 by Eve, and 2 other author(s)`,
  );
});
