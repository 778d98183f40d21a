/*
 * Checks how single revisions are gathered into the changes that a person sees. The helpers build
 * markup in which each revision has its own id, each row of the table below gives a body and the
 * groups expected from it, and the one test at the end reads the body as a document and compares
 * the groups as strings.
 */
import { expect, test } from "vitest";
import { readPackage } from "../../package/package.ts";
import {
  ann,
  attributed,
  deleted,
  docxOf,
  inserted,
  paragraph,
  run,
  table,
} from "../../testing/docx-fixture.ts";
import { changesOf } from "./changes.ts";

/**
 * Shared by the whole table of cases, so no two revisions made through `by` have the same id. The
 * minutes start again after 60, the ids don't.
 */
let id = 0;
/** The author of a change at a time of its own, as one who goes on typing makes it. */
const by = (author: string) => ({
  id: ++id,
  author,
  date: `2024-05-01T10:${String(id % 60).padStart(2, "0")}:00Z`,
});
/**
 * An empty element: inside `w:rPr` it marks the paragraph's end as changed, and given to `table`
 * under a row's index it marks that row.
 */
const mark = (name: "ins" | "del", author = "Ann") => `<w:${name} ${attributed(by(author))}/>`;
/**
 * The fixed date replaces the one from `by` while the id still advances, so the two sides of a
 * move agree in author and time but not in id.
 */
const movedBy = (side: "From" | "To", text = "") =>
  `<w:move${side} ${attributed({ ...by("Ann"), date: "2024-05-01T09:00:00Z" })}>${text}</w:move${side}>`;
/**
 * The text and the paragraph mark are separate revisions. The mark's extent reaches the start of
 * the next paragraph, which is why typed paragraphs in a row touch and become one change; without
 * it, insertions in neighbouring paragraphs stay apart.
 */
const typed = (text: string, author = "Ann") =>
  paragraph([inserted(text, by(author))], `<w:rPr>${mark("ins", author)}</w:rPr>`);

// Each case has a name, the blocks of the body and one string for each expected group. A comma
// parts the changes of a group, and a line break in a preview parts paragraphs. In a, b, c, d, the
// deletion "a" and insertion "b" form a replacement; "c" touches "b", but that group already has
// two changes, so "c" starts its own, and "d" has another author. The two places of a move stand
// where the first of them is, so "own", which lies between them, comes after the pair.
test.each([
  ["a clause of three paragraphs", [typed("a"), typed("b"), typed("c")], ["insertion a\nb\nc"]],
  [
    "a table with words, and the paragraph after it",
    [
      table([["1", "2"].map((each) => typed(each)), ["3", "4"].map((each) => typed(each))], {
        0: mark("ins"),
        1: mark("ins"),
      }),
      typed("after"),
    ],
    ["insertion 1\t2\n3\t4\nafter"],
  ],
  [
    "a table whose cells were filled in later",
    [
      table(
        [["Name"], ["Anna"], ["Ben"]].map((row) =>
          row.map((text) => paragraph([inserted(text, by("Ann"))])),
        ),
        { 0: mark("ins"), 1: mark("ins"), 2: mark("ins") },
      ),
    ],
    ["insertion Name\nAnna\nBen"],
  ],
  [
    "the empty run that some programs insert beside a comment",
    [paragraph(["Rent", inserted("<w:r><w:rPr/></w:r>", by("Ann")), inserted("!", by("Ben"))])],
    ["insertion !"],
  ],
  [
    "a word that was typed with a pause",
    [paragraph([inserted("Hel", by("Ann")), inserted("lo", by("Ann"))])],
    ["insertion Hello"],
  ],
  [
    "a figure that is corrected with Backspace, and one that is typed behind a deletion and before another",
    [
      paragraph(["1.", inserted("2", by("Ann")), deleted("1", by("Ann"))]),
      paragraph([
        deleted("a", by("Ann")),
        inserted("b", by("Ann")),
        deleted("c", by("Ann")),
        inserted("d", by("Bob")),
      ]),
    ],
    ["deletion 1, insertion 2", "deletion a, insertion b", "deletion c", "insertion d"],
  ],
  [
    "what another author typed between",
    [typed("a"), typed("b", "Bob"), typed("c")],
    ["insertion a", "insertion b", "insertion c"],
  ],
  [
    "insertions at both sides of a paragraph mark that was there",
    [paragraph(["x", inserted("a", by("Ann"))]), paragraph([inserted("b", by("Ann")), "y"])],
    ["insertion a", "insertion b"],
  ],
  [
    "paragraphs that others replace",
    [
      paragraph([deleted("old", by("Ann"))], `<w:rPr>${mark("del")}</w:rPr>`),
      paragraph([deleted("text", by("Ann"))], `<w:rPr>${mark("del")}</w:rPr>`),
      typed("new"),
      typed("words"),
    ],
    ["deletion old\ntext, insertion new\nwords"],
  ],
  [
    "a row that is removed from a list, and one that is added below it",
    [
      table(
        [
          [paragraph(["Anna"])],
          [paragraph([deleted("Hugo", by("Ann"))])],
          [paragraph([inserted("Chris", by("Ann"))])],
        ],
        { 1: mark("del"), 2: mark("ins") },
      ),
    ],
    ["deletion Hugo", "insertion Chris"],
  ],
  [
    "the last row of a list that is removed, and words that are typed in it and below the list",
    [
      table(
        [
          [paragraph(["Anna"])],
          [paragraph([deleted("Hugo", by("Ann")), inserted("a", by("Ann"))])],
        ],
        { 1: mark("del") },
      ),
      paragraph([inserted("b", by("Ann")), "total"]),
    ],
    ["deletion Hugoa", "insertion a", "insertion b"],
  ],
  [
    "a moved paragraph with a word that was typed in it, between an own paragraph and a word in its old place",
    [
      paragraph(
        [inserted("x", by("Ann")), movedBy("From", run("old"))],
        `<w:rPr>${movedBy("From")}</w:rPr>`,
      ),
      typed("own"),
      paragraph(
        [movedBy("To", run("o")), inserted("new", by("Ann")), movedBy("To", run("ld"))],
        `<w:rPr>${movedBy("To")}</w:rPr>`,
      ),
    ],
    ["insertion x", "deletion old, insertion onewld", "insertion own"],
  ],
  [
    "changes of formatting",
    [
      paragraph(
        ["a", "b"].map((text) =>
          run(text, `<w:rPrChange ${attributed(by("Ann"))}><w:rPr/></w:rPrChange>`),
        ),
      ),
    ],
    ["run-properties-change a", "run-properties-change b"],
  ],
])("%s", (_, body, expected) => {
  // The added paragraph ends every body with an insertion that must stay alone. Its "x" begins
  // three characters into the paragraph, while a change before it reaches no further than the
  // paragraph's start.
  const changes = changesOf(
    readPackage(docxOf([...body, paragraph(["end", inserted("x", ann(99))])])),
  );
  // `join()` puts a bare comma between changes, so the space is taken out of the expected strings.
  // `replace` changes only the first match, which is enough for groups of at most two.
  expect(
    changes.map((group) => group.map(({ type, preview }) => `${type} ${preview}`).join()),
  ).toEqual([...expected.map((each) => each.replace(", ", ",")), "insertion x"]);
});
