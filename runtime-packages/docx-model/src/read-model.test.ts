/*
 * Builds documents from fixture markup, reads them through the engine and compares the read model
 * with what the markup holds. Most tests go through `modelOf`. Those that need revisions reported
 * in another way call `readModel` themselves and put a changed copy of the draft between `read`
 * and the callback, with only `revisions()` replaced, so the rest of the read still meets the real
 * engine.
 */
import { openFixture, read } from "@kyr/inkwright-engine/testing/documents.ts";
import {
  ann,
  attributed,
  comment,
  commented,
  deleted,
  field,
  inserted,
  listItem,
  NUMBERING,
  note,
  noteReference,
  paragraph,
  picture,
  run,
  table,
  textBox,
} from "@kyr/inkwright-engine/testing/docx-fixture.ts";
import { describe, expect, test } from "vitest";
import type { Draft } from "./draft.ts";
import type { Block, DocxReadModel, ParagraphBlock } from "./model.ts";
import { BODY_ELEMENTS } from "./pointers.ts";
import { readModel } from "./read-model.ts";
import { modelOf } from "./testing/model-of.ts";

const DATE = "2024-05-01T10:00:00";
const first = (model: DocxReadModel) => model.body[0] as ParagraphBlock;
/**
 * A run that has the formatting `now`, with a tracked change that holds the former formatting
 * `before`. An empty `before` means that nothing was set.
 */
const restyled = (text: string, now: string, before: string, id: number) =>
  run(text, `${now}<w:rPrChange ${attributed(ann(id))}><w:rPr>${before}</w:rPr></w:rPrChange>`);

test("cuts a paragraph at its changes and comments, and shows a deleted insertion as deleted", async () => {
  // `replace` changes only the first "Ann", which is the author of the outer insertion. The nested
  // deletion stays Bob's, so the two changes on "old " can be told apart.
  const model = await modelOf(
    paragraph([
      "hello ",
      inserted("new ", ann(1)),
      inserted(deleted("old ", { id: 3, author: "Bob" }), ann(2)).replace("Ann", "Cy"),
      commented("world", 7),
      commented([], 8),
    ]),
    { comments: comment("Which?", ann(7)) + comment("Here", ann(8)) },
  );
  const { segments, commentIds, length } = first(model);
  // Offsets add up the text lengths: 6 for "hello ", then 4, 4 and 5, which ends at 19. "old " has
  // both changes, and the deletion is the one given as `change`.
  expect(segments).toMatchObject([
    { at: 0, text: "hello ", changes: [], commentIds: [] },
    { at: 6, text: "new ", change: { kind: "insertion", id: "1", author: "Ann", date: DATE } },
    { at: 10, text: "old ", changes: { length: 2 }, change: { kind: "deletion", author: "Bob" } },
    { at: 14, text: "world", changes: [], commentIds: ["7"] },
  ]);
  // `toMatchObject` ignores additional properties, so the absence of `change` needs its own check.
  expect(segments[0]).not.toHaveProperty("change");
  // Comment 8 spans no text, so no segment can carry it and the paragraph itself does.
  expect({ commentIds, length }).toEqual({ commentIds: ["8"], length: 19 });
  expect(model.comments[0]).toEqual({
    id: "7",
    author: "Ann",
    date: DATE,
    text: "Which?",
    resolved: false,
    replies: [],
  });
});

test("reads fields, breaks, lists, images, drawings and notes in reading order", async () => {
  // The field's result is split over two runs but must give one segment. The column break has no
  // kind of its own and reads as a line break.
  const model = await modelOf(
    [
      listItem([field("PAGE", ["1", run("2", "<w:b/>")]), '<w:r><w:br w:type="column"/></w:r>']),
      listItem([noteReference(2), noteReference(3), noteReference(2, "endnote")], 2, 1),
      table([[paragraph([picture(10, 20), textBox("Draft", "two")]), "b"], ["c"]]),
    ],
    {
      numbering: NUMBERING,
      footnotes: note(2, "One") + note(3, picture()),
      endnotes: note(2, "Last", "endnote"),
    },
  );
  const cell = `${BODY_ELEMENTS}/2/rows/0/cells/0`;
  // Notes are numbered by kind in the order of their references, not by the ids in the markup:
  // footnotes 2 and 3 become 1 and 2, and the endnote starts again at 1.
  expect(model.body).toMatchObject([
    {
      role: "ListItem",
      list: { level: 0, ordered: true },
      segments: [{ kind: "field", field: "page-number" }, { kind: "line-break" }],
    },
    { list: { level: 1, ordered: false }, segments: [{ index: 1 }, { index: 2 }, { index: 1 }] },
    { kind: "table", rowCount: 2, columnCount: 2 },
  ]);
  // With a value given, `toHaveProperty` compares the whole block, not a part of it. The image has
  // index 2 because the picture in the second footnote is walked first, when its reference is
  // reached in the list item before the table.
  expect(model.body[2]).toHaveProperty("rows.0.cells.0.blocks.0", {
    kind: "paragraph",
    pointer: `${cell}/elements/0`,
    story: "body",
    role: "Text",
    segments: [
      { changes: [], commentIds: [], at: 0, kind: "image", index: 2, width: 10, height: 20 },
      { changes: [], commentIds: [], at: 1, kind: "drawing", index: 1, text: "Draft\ntwo" },
    ],
    length: 2,
    changes: [],
    commentIds: [],
    revisions: [],
  });
  // All three notes are anchored in the second list item, hence `/1`. The number after `#footnote`
  // is the note's index, so the note with id 3 is `#footnote2`.
  expect(model.notes.map(({ blocks }) => [blocks[0]!.pointer, blocks[0]!.story])).toEqual([
    [`${BODY_ELEMENTS}/1#footnote1/elements/0`, "footnote"],
    [`${BODY_ELEMENTS}/1#footnote2/elements/0`, "footnote"],
    [`${BODY_ELEMENTS}/1#endnote1/elements/0`, "endnote"],
  ]);
  expect(model).toMatchObject({ imageCount: 2, drawingCount: 1 });
});

test("a note that references itself is read once", async () => {
  // The reference inside the note has to be dropped. If it were followed, the walk would never
  // end.
  const model = await modelOf(paragraph(noteReference(2)), {
    footnotes: note(2, noteReference(2)),
  });
  expect(model.notes).toHaveLength(1);
});

test("says what a tracked change of formatting changed", async () => {
  // The first run gains bold. The second gains a face and a size and loses italic, so a property
  // that exists only in the old formatting has to show up too. `w:sz` counts half points, so 24
  // becomes 12.
  const model = await modelOf(
    paragraph([
      restyled("bold", "<w:b/>", "", 1),
      " and ",
      restyled("other", '<w:rFonts w:ascii="Arial"/><w:sz w:val="24"/>', "<w:i/>", 2),
    ]),
  );
  expect(first(model).revisions).toMatchObject([
    {
      type: "rPrChange",
      text: "bold",
      properties: [{ property: "bold", before: "false", after: "true" }],
    },
    {
      text: "other",
      properties: [
        { property: "face", before: "none", after: '"Arial"' },
        { property: "italic", before: "true", after: "false" },
        { property: "pointSize", before: "none", after: "12" },
      ],
    },
  ]);
  // Emphasis shows the formatting as it is now, not as it was before the change.
  expect(first(model).segments[0]).toMatchObject({ emphasis: { bold: true } });
});

describe("a revision without ranges lands on what it removes", () => {
  const mark = (kind: string, id: number) => `<w:${kind} ${attributed(ann(id))}/>`;
  // `replace` with a string stops at the first match, so only the first cell is marked.
  const cellMarked = (markup: string) =>
    markup.replace("<w:tc>", `<w:tc><w:tcPr>${mark("cellDel", 1)}</w:tcPr>`);
  // Lists each block, row and cell that carries a change, as its kind and the pointer after the
  // body's prefix. Blocks inside cells are not searched, so a change that landed there would be
  // missing from the result.
  const carriers = (blocks: Block[]): string[] =>
    blocks
      .flatMap((block) => [
        block,
        ...(block.kind === "table" ? block.rows.flatMap((row) => [row, ...row.cells]) : []),
      ])
      .filter(({ change }) => change)
      .map(({ pointer, change }) => `${change!.kind} ${pointer.slice(BODY_ELEMENTS.length)}`);

  /** As an engine would give it that does not name the holders of revisions. */
  const withoutHolders = (draft: Draft): Draft => ({
    ...draft,
    // The other methods stay those of the real revisions; only the list loses its `holder`.
    revisions: () => ({
      ...draft.revisions(),
      all: () =>
        draft
          .revisions()
          .all()
          .map(({ holder: _, ...revision }) => revision),
    }),
  });

  // The block under test is always the second of three, so its pointer is `/1`. A change to a
  // table's only row must still land on the row and not on the table.
  test.each([
    ["an empty paragraph", paragraph([], `<w:rPr>${mark("ins", 1)}</w:rPr>`), "insertion /1"],
    ["a paragraph mark", paragraph("b", `<w:rPr>${mark("del", 1)}</w:rPr>`), "deletion /1"],
    ["a row", table([["a"], ["b"]], { 1: mark("del", 1) }), "deletion /1/rows/1"],
    ["the only row", table([["a", "b"]], { 0: mark("ins", 1) }), "insertion /1/rows/0"],
    ["a cell", cellMarked(table([["a", "b"]])), "deletion /1/rows/0/cells/0"],
    [
      "a row that starts with a table",
      table([[table([["a"]]) + paragraph(), "b"], ["c"]], { 0: mark("del", 1) }),
      "deletion /1/rows/0",
    ],
  ])("%s", async (_, block, place) => {
    const document = await openFixture([paragraph("Before"), block, paragraph("After")]);
    const model = await readModel((callback) => read(document, callback));
    expect(carriers(model.body)).toEqual([place]);
    expect(model.unplaced).toEqual([]);
    // Without holders the place has to be found in another way, and the result must be the same.
    // The document can be read twice because a read is not committed.
    expect(
      await readModel((callback) => read(document, (draft) => callback(withoutHolders(draft)))),
    ).toEqual(model);
  });

  /** As an engine would give it that takes all changes for one. */
  const withOneId = (draft: Draft): Draft => {
    // The real ids are fetched again at each call, so accepting or rejecting the single id "1"
    // decides whatever revisions the draft still has.
    const all = () => draft.revisions().all();
    const ids = () => all().map(({ id }) => id);
    const decided = { decided: ["1"], refused: [] };
    return {
      ...draft,
      revisions: () => ({
        all: () => all().map((revision) => ({ ...revision, id: "1" })),
        accept: () => draft.revisions().accept({ ids: ids() }) && decided,
        reject: () => draft.revisions().reject({ ids: ids() }) && decided,
      }),
    };
  };

  test("rows that share an id", async () => {
    const rows = table([["a"], ["b"]], { 0: mark("del", 1), 1: mark("del", 1) });
    const document = await openFixture([paragraph("Before"), rows, paragraph("After")]);
    const placesFor = async (view: (draft: Draft) => Draft) =>
      carriers(
        (await readModel((callback) => read(document, (draft) => callback(view(draft))))).body,
      );
    // Read as it is, each row carries its own deletion. Taken for one change, the two deletions
    // cover the whole table, so the table carries it.
    expect(await placesFor((draft) => draft)).toEqual(["deletion /1/rows/0", "deletion /1/rows/1"]);
    expect(await placesFor(withOneId)).toEqual(["deletion /1"]);
  });
});

test("lists what it can't place: an id with two types, and attributes without a range", async () => {
  const document = await openFixture([
    paragraph([inserted("a", ann(1)), " ", restyled("b", "<w:b/>", "", 2)]),
    `<w:sectPr><w:sectPrChange ${attributed(ann(3))}><w:sectPr/></w:sectPrChange></w:sectPr>`,
  ]);
  const model = await readModel((callback) =>
    read(document, (draft) => {
      const revisions = draft.revisions();
      // The insertion and the formatting change now share the id "1", which leaves open which of
      // them a decision on "1" would mean. The section change keeps its id but loses its ranges.
      const clashing = revisions
        .all()
        .map((each) => (each.id === "3" ? { ...each, anchors: [] } : { ...each, id: "1" }));
      return callback({ ...draft, revisions: () => ({ ...revisions, all: () => clashing }) });
    }),
  );
  expect(model.unplaced.map(({ type, id }) => `${type} ${id}`)).toEqual([
    "ins 1",
    "rPrChange 1",
    "sectPrChange 3",
  ]);
  // A change that is listed as unplaced must not be attached to the paragraph as well.
  expect(first(model).revisions).toEqual([]);
  expect(first(model).segments.flatMap(({ changes }) => changes)).toEqual([]);
});
