/*
 * Checks what accepting and rejecting tracked changes does to a document, from a single mark to
 * moves whose halves lie in different parts. Markup strings are opened as documents, decided
 * through `decideAll` or a draft's `revisions()`, and then compared as markup, texts or listed
 * changes. Expected markup is written without the `w:` prefixes of the input. Deciding alters the
 * document, so loops that try several outcomes open a new one each time. Ids are set by hand and
 * some helpers take more than one, so the numbers within a case have to be spaced to suit.
 */
import { expect, test } from "vitest";
import {
  changesOf,
  decideAll,
  edit,
  markupOf,
  openFixture,
  read,
  reopened,
  textsOf,
} from "../testing/documents.ts";
import {
  ann,
  attributed,
  deleted,
  inserted,
  paragraph,
  run,
  table,
} from "../testing/docx-fixture.ts";

const mark = (name: string, id: number) => `<w:${name} ${attributed(ann(id))}/>`;
/**
 * The old properties sit in a nested element of the same name: `change("pPr", "<w:bidi/>")` gives
 * a `pPrChange` around a `pPr` with `bidi`, which is what a rejection brings back.
 */
const change = (name: string, old: string) =>
  `<w:${name}Change ${attributed(ann(1))}><w:${name}>${old}</w:${name}></w:${name}Change>`;

const control = (content: string, properties = "") =>
  `<w:sdt><w:sdtPr>${properties}</w:sdtPr><w:sdtContent>${content}</w:sdtContent></w:sdt>`;
/** A content control that was inserted ("Ins") or deleted ("Del") by itself. */
const trackedControl = (kind: string, content: string, by = ann(1)) => {
  // Only the start names the author; the end is tied to it by the id alone.
  const range = (id: number, inner: string) =>
    `<w:customXml${kind}RangeStart ${attributed({ ...by, id })}/>${inner}<w:customXml${kind}RangeEnd w:id="${id}"/>`;
  // The `|` stands for the content, so splitting there separates each range's start from its end.
  // The first range then encloses just the control's opening tags and the second just its closing
  // ones. With id 1 the ranges are 1 and 2 and the content lies in neither, so the control is the
  // change and its text is not. The id after `by.id` must therefore be free.
  const [start, end] = [range(by.id, "|"), range(by.id + 1, "|")].map((each) => each.split("|"));
  return `${start![0]}${control(`${start![1]}${content}${end![0]}`)}${end![1]}`;
};

// Each case gives the body, the markup once accepted and the markup once rejected. Properties that
// a change doesn't record survive a rejection: `sectPr` and `headerReference` stay while
// `keepNext` or `bidi` gives way to the old value. Rejecting the only row takes the whole table
// with it.
test.each([
  [
    "an inserted content control",
    paragraph([trackedControl("Ins", run("a"))]),
    "<p><sdt><sdtPr/><sdtContent><r><t>a</t></r></sdtContent></sdt></p>",
    "<p><r><t>a</t></r></p>",
  ],
  [
    "a deleted content control around blocks",
    trackedControl("Del", paragraph("a")),
    "<p><r><t>a</t></r></p>",
    "<sdt><sdtPr/><sdtContent><p><r><t>a</t></r></p></sdtContent></sdt>",
  ],
  [
    "a paragraph mark",
    paragraph("a", `<w:jc w:val="center"/><w:rPr>${mark("del", 1)}</w:rPr>`) + paragraph("b"),
    "<p><r><t>a</t></r><r><t>b</t></r></p>",
    '<p><pPr><jc val="center"/></pPr><r><t>a</t></r></p><p><r><t>b</t></r></p>',
  ],
  [
    "paragraph properties",
    paragraph([], `<w:keepNext/><w:sectPr/>${change("pPr", "<w:bidi/>")}`),
    "<p><pPr><keepNext/><sectPr/></pPr></p>",
    "<p><pPr><bidi/><sectPr/></pPr></p>",
  ],
  [
    "a section",
    `<w:p/><w:sectPr><w:headerReference/><w:bidi/>${change("sectPr", "<w:titlePg/>")}</w:sectPr>`,
    "<p/><sectPr><headerReference/><bidi/></sectPr>",
    "<p/><sectPr><headerReference/><titlePg/></sectPr>",
  ],
  [
    "the only row",
    `<w:tbl><w:tr><w:trPr>${mark("ins", 1)}</w:trPr><w:tc><w:p/></w:tc></w:tr></w:tbl><w:p/>`,
    "<tbl><tr><tc><p/></tc></tr></tbl><p/>",
    "<p/>",
  ],
  [
    "a cell",
    `<w:tbl><w:tr><w:tc><w:p/></w:tc><w:tc><w:tcPr>${mark("cellDel", 1)}</w:tcPr><w:p/></w:tc></w:tr></w:tbl>`,
    "<tbl><tr><tc><p/></tc></tr></tbl>",
    "<tbl><tr><tc><p/></tc><tc><tcPr/><p/></tc></tr></tbl>",
  ],
  [
    "a move with its frame",
    paragraph([
      `<w:moveToRangeStart w:id="7"/><w:moveTo ${attributed(ann(1))}>${run("a")}</w:moveTo><w:moveToRangeEnd w:id="7"/>`,
    ]),
    "<p><r><t>a</t></r></p>",
    "<p/>",
  ],
])("accepting and rejecting %s", async (_, body, accepted, rejected) => {
  for (const [decision, expected] of [
    ["accept", accepted],
    ["reject", rejected],
  ] as const) {
    const document = await openFixture(body);
    // Just one id may be reported. The second range of a control (id 2) and the frame of a move
    // (id 7) belong to change 1 and must not show up as changes of their own.
    expect(await decideAll(document, decision)).toEqual({ decided: ["1"], refused: [] });
    expect(await markupOf(document)).toBe(expected);
  }
});

test("what can't be decided is refused with a reason", async () => {
  const document = await openFixture(
    paragraph("a", `<w:numPr>${mark("numberingChange", 1)}</w:numPr>`),
  );
  // Id 1 exists but is of a kind that can't be undone, and id 9 doesn't exist. Both come back as
  // refusals with their own reason, and neither makes the call throw.
  const { decided, refused } = await edit(document, (draft) =>
    draft.revisions().reject({ ids: ["1", "9"] }),
  );
  expect(decided).toEqual([]);
  expect(refused).toEqual([
    { id: "1", reason: expect.stringContaining("which list") },
    { id: "9", reason: "no pending change has this id" },
  ]);
});

test("deciding one's own changes leaves another author's content controls as proposals", async () => {
  // Cy's control takes ids 7 and 8, Ann's takes 3 and 4, and her insertion takes 1, so no two
  // changes here share an id.
  const cy = { id: 7, author: "Cy" };
  const document = await openFixture([
    paragraph([trackedControl("Ins", run("a"), cy), inserted("b", ann(1))]),
    trackedControl("Ins", paragraph("c"), ann(3)),
  ]);
  await decideAll(document, "reject", "Ann");
  // The preview is empty because the inserted thing is the control itself, not the text "a" within
  // it.
  expect(await changesOf(await reopened(document))).toEqual(["insertion Cy: "]);
  // Two ranges with a start and an end each make four markers, all of them Cy's. Fewer would mean
  // that the control had lost part of its proposal, more that Ann's was still there.
  expect((await markupOf(document)).match(/customXml\w+/g)).toHaveLength(4);
});

test("what was changed in a style at once is one change, which can be decided", async () => {
  // The element holds the current properties first and the change with the former ones last.
  const changed = (name: string, now: string, before: string) =>
    `<w:${name}>${now}<w:${name}Change ${attributed(ann(0))}><w:${name}>${before}</w:${name}></w:${name}Change></w:${name}>`;
  const styles = `<w:style w:styleId="A"><w:name w:val="Body"/>${changed("pPr", "<w:keepNext/>", "<w:keepLines/>")}${changed("rPr", "<w:b/>", "<w:i/>")}</w:style>`;
  for (const [decision, expected] of [
    ["accept", "<pPr><keepNext/></pPr><rPr><b/></rPr>"],
    ["reject", "<pPr><keepLines/></pPr><rPr><i/></rPr>"],
  ] as const) {
    const document = await openFixture(paragraph("a"), { styles });
    // The markup has two change elements, one for the paragraph and one for the text, but they are
    // listed once, under the paragraph's type and with the style's name as preview. Deciding that
    // one entry has to settle both.
    expect(await changesOf(document)).toEqual(["paragraph-properties-change Ann: Body"]);
    await decideAll(document, decision);
    expect(await markupOf(document, "styles")).toContain(expected);
  }
});

test("a prompt counts as one again once all that was proposed in its place is rejected", async () => {
  const prompt = control(run("Name"), "<w:showingPlcHdr/>");
  const shown = "<sdtPr><showingPlcHdr/></sdtPr>";
  // The first decision is for the insertion of "Ada", the second for the deletion of "Name". Only
  // when both are rejected is the control a prompt again. Without either text it disappears, which
  // leaves `<p/>`.
  for (const [decisions, expected] of [
    [["reject", "reject"], `<p><sdt>${shown}<sdtContent><r><t>Name</t></r></sdtContent></sdt></p>`],
    [
      ["accept", "reject"],
      "<p><sdt><sdtPr/><sdtContent><r><t>NameAda</t></r></sdtContent></sdt></p>",
    ],
    [["reject", "accept"], "<p/>"],
    [["accept", "accept"], "<p><sdt><sdtPr/><sdtContent><r><t>Ada</t></r></sdtContent></sdt></p>"],
  ] as const) {
    const document = await openFixture(paragraph([prompt]));
    await edit(document, (draft) => draft.replaceText("Name", "Ada"), "Bob");
    // While the proposals are pending the flag is switched off rather than removed, so there is
    // still something to restore it from.
    expect(await markupOf(document)).toContain('<showingPlcHdr val="0"/>');
    // Keying by type works because the replacement yields exactly one insertion and one deletion.
    const ids = await read(document, (draft) =>
      Object.fromEntries(
        draft
          .revisions()
          .all()
          .map(({ type, id }) => [type, id]),
      ),
    );
    // The two are decided in separate edits, so the second starts from a document in which the
    // first is already settled.
    for (const [index, type] of ["insertion", "deletion"].entries())
      await edit(document, (draft) => draft.revisions()[decisions[index]!]({ ids: [ids[type]!] }));
    // If both texts stay they are in two runs. Joining them here lets the expected markup show one
    // run, "NameAda"; the other outcomes pass through unchanged.
    expect((await markupOf(document)).replace("<t>Name</t></r><r><t>Ada", "<t>NameAda")).toBe(
      expected,
    );
  }
});

// All four changes have id 0 in the markup, so the listed ids have to be made distinct, and must
// then keep their meaning while the document changes around them.
test("changes that share an id are distinguished, also after one of them is decided", async () => {
  const [cy, dan] = [
    { id: 0, author: "Cy" },
    { id: 0, author: "Dan" },
  ];
  const document = await openFixture([
    paragraph(["rent ", deleted("1000", cy), inserted("2000", cy)]),
    paragraph([deleted("ninety", dan), inserted("thirty", dan), " days"]),
  ]);
  const listed = () =>
    read(document, (draft) =>
      draft
        .revisions()
        .all()
        .map(({ id, preview }) => [preview, id]),
    );
  const before = await listed();
  // Looks in the first listing on purpose: the ids used below were handed out before Bob's edit
  // and before the other decision.
  const idOf = (text: string) => before.find(([preview]) => preview === text)![1]!;
  expect(new Set(before.map(([, id]) => id)).size).toBe(4);
  // A new first paragraph shifts every change and adds one more, which would upset ids that were
  // counted by position.
  await edit(
    document,
    (draft) => draft.body().content().addParagraph(0).asTextView().setText("x"),
    "Bob",
  );
  expect(await listed()).toEqual(expect.arrayContaining(before));
  for (const text of ["1000", "ninety"])
    await edit(document, (draft) => draft.revisions().accept({ ids: [idOf(text)] }));
  // The list follows the document, so "x" comes first. Its id isn't known beforehand, but "2000"
  // and "thirty" must have the ids they started with.
  expect(await listed()).toEqual([
    ["x", expect.anything()],
    ...before.filter(([preview]) => preview === "2000" || preview === "thirty"),
  ]);
  expect(await changesOf(await reopened(document))).toEqual([
    "insertion Bob: x",
    "insertion Cy: 2000",
    "insertion Dan: thirty",
  ]);
});

test("a rejected paragraph leaves a bookmark between two others where it was", async () => {
  const bookmark = (edge: string) => `<w:bookmark${edge} w:id="1"/>`;
  // The bookmark's end stands between the two paragraphs, so a paragraph added at index 1 may land
  // on either side of it. Rejecting must give back exactly the old order.
  const body = [bookmark("Start"), paragraph("a"), bookmark("End"), paragraph("b")];
  const document = await openFixture(body);
  const before = await markupOf(document);
  await edit(
    document,
    (draft) => void draft.body().content().addParagraph(1).asTextView().setText("new"),
    "Bob",
  );
  await decideAll(document, "reject");
  expect(await markupOf(document)).toBe(before);
});

/**
 * A moved paragraph needs two ids, `by.id` for its text and the next one for its mark, so cases
 * count in steps of two. With a name it also gets a range: `ann(1)` named "m1" uses 1, 2 and 1001.
 */
const moved = (
  side: "From" | "To",
  text: string,
  by: ReturnType<typeof ann> & { name?: string },
) => {
  const marked = paragraph(
    [`<w:move${side} ${attributed(by)}>${run(text)}</w:move${side}>`],
    `<w:rPr><w:move${side} ${attributed({ ...by, id: by.id + 1 })}/></w:rPr>`,
  );
  if (!by.name) return marked;
  const range = `w:id="${by.id + 1000}"`;
  return `<w:move${side}RangeStart ${range} w:name="${by.name}"/>${marked}<w:move${side}RangeEnd ${range}/>`;
};
const later = "2024-05-02T10:00:00Z";

// `parts` lists the ids that must be decided together. Equal names join halves even if their dates
// differ, while without names the later "c" stays out. In the third case the range with id 9
// covers "a" and "b" but ends before "c", which gives 1, 3 and 7. In the last case both moves end
// in the row inserted as 5, so the row ties them together: naming 1 also decides 3.
test.each([
  [
    "named by its ranges",
    [
      moved("From", "a", { ...ann(1), name: "m1" }),
      paragraph("-"),
      moved("To", "a", { ...ann(3), name: "m1", date: later }),
      moved("From", "b", { ...ann(5), name: "m2" }),
    ],
    ["1", "3"],
  ],
  [
    "of several paragraphs, without names",
    [
      moved("From", "a", ann(1)),
      moved("From", "b", ann(3)),
      paragraph("-"),
      moved("To", "a", ann(5)),
      moved("To", "b", ann(7)),
      moved("To", "c", { ...ann(9), date: later }),
    ],
    ["1", "3", "5", "7"],
  ],
  [
    "of several paragraphs, in a range that begins within the first",
    [
      moved("From", "a", ann(1)).replace(
        "</w:pPr>",
        '$&<w:moveFromRangeStart w:id="9" w:name="m1"/>',
      ),
      moved("From", "b", ann(3)),
      '<w:moveFromRangeEnd w:id="9"/>',
      moved("From", "c", ann(5)),
      moved("To", "a", { ...ann(7), name: "m1", date: later }),
      moved("To", "c", { ...ann(10), name: "m2" }),
    ],
    ["1", "3", "7"],
  ],
  [
    "whose other half is by someone else",
    [
      moved("From", "a", { ...ann(1), name: "m1" }),
      moved("To", "a", { ...ann(3), author: "Bob", name: "m1" }),
    ],
    ["1"],
  ],
  [
    "into the cells of a new row",
    [
      moved("From", "a", { ...ann(1), name: "m1" }),
      moved("From", "b", { ...ann(3), name: "m2" }),
      table(
        [
          [
            moved("To", "a", { ...ann(6), name: "m1" }),
            moved("To", "b", { ...ann(8), name: "m2" }),
          ],
        ],
        { 0: `<w:ins ${attributed(ann(5))}/>` },
      ),
    ],
    ["1", "3", "5"],
  ],
])("a move %s is decided as one, whichever part is named", async (_, body, parts) => {
  for (const decision of ["accept", "reject"] as const) {
    for (const id of parts) {
      const document = await openFixture([...body, paragraph("end")]);
      const { decided } = await edit(document, (draft) =>
        draft.revisions()[decision]({ ids: [id] }),
      );
      // The order of the decided ids doesn't matter here. Sorting them as strings fits `parts`
      // because its ids all have one digit.
      expect(decided.toSorted()).toEqual(parts);
    }
  }
});

test("a move out of the body into a note is decided in both", async () => {
  const document = await openFixture([moved("From", "a", ann(1)), paragraph("end")], {
    footnotes: `<w:footnote w:id="5">${moved("To", "a", ann(3))}<w:p/></w:footnote>`,
  });
  // Only the half in the note is named. The body gets "a" back as plain content and the note keeps
  // just its own empty paragraph.
  await edit(document, (draft) => draft.revisions().reject({ ids: ["3"] }));
  expect(await textsOf(document)).toEqual(["a", "end"]);
  expect(await markupOf(document, "footnotes")).toBe('<footnote id="5"><p/></footnote>');
});
