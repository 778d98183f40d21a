/*
 * Checks how segments are rendered in the plain, shown and Markdown styles, from hand-built
 * segments and two comment threads. The first test runs a table of cases through plain and
 * Markdown, covering emphasis, tracked changes, comments and placeholders. The second renders one
 * list of segments in all three styles, to show what each keeps or joins.
 */
import { expect, test } from "vitest";
import { PLAIN, renderSegments, SHOWN, threadsById } from "./inline.ts";
import type { CommentThread, Emphasis, InlineSegment, Tracking } from "./model.ts";

/**
 * `at` can be 0 throughout because rendering goes by the order of the segments, not by their
 * offsets.
 */
const untracked = { changes: [], commentIds: [], at: 0 };
const insertion = { kind: "insertion", id: "1" } as const;
/**
 * Both members are needed: joining segments compares the ids in `changes`, while the markup is
 * taken from `change`.
 */
const inserted = { changes: [insertion], change: insertion };

function text(value: string, flags: Partial<Emphasis> = {}, tracking: Partial<Tracking> = {}) {
  const emphasis = { bold: false, italic: false, underline: false, strikeout: false, ...flags };
  return { ...untracked, ...tracking, kind: "text", text: value, emphasis } as InlineSegment;
}

const reply = { id: "8", author: "Editor", text: "Done", resolved: false, replies: [] };
const threads: CommentThread[] = [
  { id: "7", author: "Reviewer", text: "See", resolved: false, replies: [reply] },
  { id: "9", text: "one  \n  two", resolved: true, replies: [] },
];

// Each row holds the segments, their plain text and their Markdown. In the insertion row, comment
// "8" is a reply, so it leads to thread "7", whose marker ends the group after "abc"; "def" then
// opens a second insertion, though plain text keeps both in one. An unknown comment id adds
// nothing, and a width of 10.04 becomes 10.0 while the whole number 5 stays 5.
test.each<[InlineSegment[], string, string]>([
  [[text(" bold ", { bold: true })], " bold ", " **bold** "],
  [[text("  ", { bold: true })], "  ", "  "],
  [[text("a", { bold: true }), text("b", { bold: true })], "ab", "**ab**"],
  [
    [text("w", { bold: true, italic: true, underline: true, strikeout: true })],
    "w",
    "<u>~~***w***~~</u>",
  ],
  [
    [text("abc", {}, { ...inserted, commentIds: ["8"] }), text("def", {}, inserted)],
    "{++abcdef++}",
    "{++abc++}{>>Reviewer: See | Reply Editor: Done<<}{++def++}",
  ],
  [[text("a", {}, { commentIds: ["9", "unknown"] })], "a", "a{>>Resolved: one two<<}"],
  [[{ ...untracked, kind: "page-break" }], "\n", "\n\n---\n\n"],
  [
    [
      { ...untracked, kind: "image", index: 2, width: 10.04, height: 5 },
      { ...untracked, kind: "drawing", index: 1, text: "" },
      { ...untracked, kind: "note-ref", note: "endnote", index: 3 },
      { ...untracked, kind: "field", field: "page-count" },
      { ...untracked, kind: "line-break" },
    ],
    "[Image 2: 10.0×5 pt][Drawing 1][^en3][page count]\n",
    "[Image 2: 10.0×5 pt][Drawing 1][^en3][page count]  \n",
  ],
])("renders case %# as plain text and as Markdown", (segments, plain, markdown) => {
  expect(renderSegments(segments, PLAIN)).toBe(plain);
  expect(renderSegments(segments, { style: "markdown", comments: threadsById(threads) })).toBe(
    markdown,
  );
});

test("raised and lowered figures and what is struck out are shown, but not in the plain text", () => {
  const at = (height: "superscript" | "subscript", value: string, flags?: Partial<Emphasis>) =>
    ({ ...text(value, flags), height }) as InlineSegment;
  const bold = { bold: true };
  const segments = [
    ...[text("10", bold), at("superscript", "−", bold), at("superscript", "3", bold)],
    ...[text(" of H"), at("subscript", "2"), text("O ☒ the 1"), at("superscript", "st")],
    ...[text(" "), text("old ", { strikeout: true }), text("one", { strikeout: true, ...bold })],
  ];
  const markdown = { style: "markdown", comments: new Map() } as const;
  expect(renderSegments(segments, PLAIN)).toBe("10−3 of H2O ☒ the 1st old one");
  // This style drops bold, so the two struck-out pieces look alike and are joined before they are
  // marked.
  expect(renderSegments(segments, SHOWN)).toBe("10⁻³ of H₂O [x] the 1st ~~old one~~");
  // Here bold keeps "old " and "one" apart, and the space stays outside the marks. The raised
  // figures join "10" because their height is dropped once the characters are converted.
  expect(renderSegments(segments, markdown)).toBe(
    "**10⁻³** of H₂O [x] the 1st ~~old~~ ~~**one**~~",
  );
});
