import { expect, test } from "vitest";
import {
  changesOf,
  decideAll,
  edit,
  markupOf,
  openFixture,
  read,
  reopened,
} from "../testing/documents.ts";
import { ann, attributed, deleted, inserted, paragraph, run } from "../testing/docx-fixture.ts";

const mark = (name: string, id: number) => `<w:${name} ${attributed(ann(id))}/>`;
const change = (name: string, old: string) =>
  `<w:${name}Change ${attributed(ann(1))}><w:${name}>${old}</w:${name}></w:${name}Change>`;

test.each([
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
    expect(await decideAll(document, decision)).toEqual({ decided: ["1"], refused: [] });
    expect(await markupOf(document)).toBe(expected);
  }
});

test("what can't be decided is refused with a reason", async () => {
  const document = await openFixture(
    paragraph("a", `<w:numPr>${mark("numberingChange", 1)}</w:numPr>`),
  );
  const { decided, refused } = await edit(document, (draft) =>
    draft.revisions().reject({ ids: ["1", "9"] }),
  );
  expect(decided).toEqual([]);
  expect(refused).toEqual([
    { id: "1", reason: expect.stringContaining("which list") },
    { id: "9", reason: "no pending change has this id" },
  ]);
});

test("changes that share an id are told apart, also after one of them is decided", async () => {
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
  const idOf = (text: string) => before.find(([preview]) => preview === text)![1]!;
  expect(new Set(before.map(([, id]) => id)).size).toBe(4);
  await edit(
    document,
    (draft) => draft.body().content().addParagraph(0).asTextView().setText("x"),
    "Bob",
  );
  expect(await listed()).toEqual(expect.arrayContaining(before));
  for (const text of ["1000", "ninety"])
    await edit(document, (draft) => draft.revisions().accept({ ids: [idOf(text)] }));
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
