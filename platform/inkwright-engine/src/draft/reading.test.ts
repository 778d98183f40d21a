/*
 * Checks what a draft reads out of Word markup: plain text, inlines, lists and clause numbers,
 * tracked changes, comments and fields. A test builds a body from small fragments, opens it as a
 * document, and compares plain values with what the draft's views and handles give. Styles,
 * numbering, notes, comments and headers go in beside the body, because the body refers to them by
 * id or they are stories of their own. Most tests only read. Two also insert text, to see which
 * time is written and what handles obtained earlier show afterwards.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import {
  changesOf,
  edit,
  openFixture,
  paragraphAt,
  paragraphsIn,
  read,
  textsOf,
} from "../testing/documents.ts";
import {
  ann,
  attributed,
  comment,
  commented,
  deleted,
  field,
  formField,
  inserted,
  listItem,
  NUMBERING,
  note,
  noteReference,
  paragraph,
  partsOf,
  picture,
  run,
  table,
  textBox,
} from "../testing/docx-fixture.ts";

/**
 * Wraps markup in a content control. The cases below nest it around runs, tables, rows and cells,
 * where a reader that looks only at direct children would lose the text inside.
 */
const sdt = (content: string) => `<w:sdt><w:sdtPr/><w:sdtContent>${content}</w:sdtContent></w:sdt>`;

// A row holds a name, the body and the text expected of its paragraphs. The field case closes the
// open instruction and its run, puts a whole field there and opens both again, so "hidden" lies in
// the outer field's code and only "shown" is text. In the old form, a box's own state wins over
// its default: default 1 alone gives ☒, but with checked 0 it gives ☐. A list's result counts from
// zero, so 1 picks "no", and without a result the first entry stands. The text input adds nothing,
// which leaves two spaces before the last box.
test.each([
  [
    "wrappers",
    paragraph([
      `<w:hyperlink>${sdt(run("a"))}</w:hyperlink><w:smartTag><w:dir>${run("b")}</w:dir></w:smartTag>`,
    ]),
    ["ab"],
  ],
  [
    "a run of several things",
    paragraph(['<w:r><w:t>a</w:t><w:tab/><w:br w:type="page"/><w:noBreakHyphen/></w:r>']),
    ["a\t\n\u2011"],
  ],
  ["deleted text", paragraph(["a", deleted("b", ann(1))]), ["ab"]],
  [
    "a field inside a field's code",
    paragraph([field(`IF </w:instrText></w:r>${field("X", "hidden")}<w:r><w:instrText>`, "shown")]),
    ["shown"],
  ],
  [
    "objects",
    paragraph([picture(), textBox("x"), "<m:oMath><m:r><m:t>x</m:t></m:r></m:oMath>"]),
    ["\ufffc\ufffc\ufffc"],
  ],
  [
    "controls around blocks, rows and cells",
    `<w:bookmarkStart w:id="1"/>${sdt(`<w:tbl>${sdt(`<w:tr>${sdt(`<w:tc>${paragraph("a")}</w:tc>`)}</w:tr>`)}</w:tbl>`)}`,
    ["a"],
  ],
  [
    "check boxes and lists of an old form",
    paragraph([
      ...[
        "<w:checkBox/>",
        '<w:checkBox><w:default w:val="1"/></w:checkBox>',
        '<w:checkBox><w:default w:val="1"/><w:checked w:val="0"/></w:checkBox>',
        '<w:ddList><w:result w:val="1"/><w:listEntry w:val="yes"/><w:listEntry w:val="no"/></w:ddList>',
        '<w:ddList><w:listEntry w:val="first"/></w:ddList>',
        "<w:textInput/>",
      ].flatMap((data) => [formField(data), " "]),
      deleted(formField("<w:checkBox/>"), ann(1)),
    ]),
    ["☐ ☒ ☐ no first  ☐"],
  ],
  [
    "a template's prompt",
    paragraph(["Dear ", field(" MACROBUTTON NoMacro [Type a name] ", []), "!"]),
    ["Dear [Type a name]!"],
  ],
  ["line and paragraph separators", paragraph("a\u2028b\u0085"), ["a\u2028b\u0085"]],
])("plain text of %s", async (_, body, texts) => {
  // Text marked as deleted still counts here, so "a" and a deleted "b" read as "ab". A picture, a
  // text box and a formula take one placeholder character each, whatever they contain.
  expect(await textsOf(await openFixture(body))).toEqual(texts);
});

test("inlines give formatting, extents, text boxes, formulas and notes", async () => {
  // The size is in half-points, so 21 is expected as 10.5. Bold is switched off explicitly, which
  // must come out as false.
  const body = paragraph([
    run("a", '<w:b w:val="0"/><w:i/><w:sz w:val="21"/><w:color w:val="auto"/>'),
    picture(72, 36),
    textBox("boxed"),
    "<m:oMath><m:f><m:num><m:r><m:t>a</m:t></m:r></m:num><m:den><m:r><m:t>2</m:t></m:r></m:den></m:f></m:oMath>",
    noteReference(2),
  ]);
  const document = await openFixture(body, { footnotes: note(2, "noted") });
  const seen = await read(document, (draft) =>
    paragraphAt(draft, 0)
      .asTextView()
      .inlines()
      .map(({ inline }) => {
        if (inline.type === "image") return inline.extent();
        // The formula takes the shape branch too: its text view wraps the linear form in a made-up
        // text box, so the fraction a over 2 reads as a paragraph "a/2".
        const inner =
          inline.type === "shape"
            ? inline.text()
            : inline.type === "footnote"
              ? inline.content()
              : null;
        return inner
          ? paragraphsIn(inner).map((each) => each.asTextView().getPlainText())
          : inline.formatting();
      }),
  );
  // Matching is partial, so the run's formatting may hold more properties than the five named. Its
  // font is null because the run sets none itself, and this formatting comes from the run's direct
  // properties alone.
  expect(seen).toMatchObject([
    { bold: false, italic: true, fontSize: 10.5, color: "none", font: null },
    { width: 72, height: 36 },
    ["boxed"],
    ["a/2"],
    ["noted"],
  ]);
});

test("lists come directly and through styles, and list 0 is none", async () => {
  // Style B has no numbering of its own and must get list 2 from A, on which it is based.
  const styles =
    '<w:style w:styleId="A"><w:pPr><w:numPr><w:numId w:val="2"/></w:numPr></w:pPr></w:style><w:style w:styleId="B"><w:basedOn w:val="A"/></w:style>';
  const styled = '<w:pStyle w:val="B"/>';
  // The third paragraph has the same style as the second, but its direct list 0 overrides the
  // style's list 2, so it is in no list at all.
  const body = [
    listItem("a", 1, 2),
    paragraph("b", styled),
    paragraph("c", `${styled}<w:numPr><w:numId w:val="0"/></w:numPr>`),
  ];
  const document = await openFixture(body, { styles, numbering: NUMBERING });
  expect(
    await read(document, (draft) =>
      paragraphsIn(draft.body().content()).map((each) => each.list()),
    ),
  ).toEqual([{ level: 2, kind: "numbered" }, { level: 0, kind: "bullet" }, null]);
});

test("a list that only links to a numbering style has that style's levels", async () => {
  const styles =
    '<w:style w:type="numbering" w:styleId="L"><w:pPr><w:numPr><w:numId w:val="2"/></w:numPr></w:pPr></w:style>';
  // The path has several steps: instance 3 uses definition 5, which has no levels and names style
  // L, whose numbering is instance 2, a bullet list. The shared numbering has to be there as well,
  // or instance 2 would lead nowhere.
  const linked =
    '<w:abstractNum w:abstractNumId="5"><w:numStyleLink w:val="L"/></w:abstractNum><w:num w:numId="3"><w:abstractNumId w:val="5"/></w:num>';
  const document = await openFixture(listItem("a", 3), { styles, numbering: NUMBERING + linked });
  expect(await read(document, (draft) => paragraphAt(draft, 0).list())).toEqual({
    level: 0,
    kind: "bullet",
  });
});

test("clauses are called by their numbers as they are written, and sub-items by those above", async () => {
  const custom = '<w:numFmt w:val="custom" w:format="001, 002, ..."/>';
  // Each entry gives the format and text of the outer level, then those of the inner one. The
  // inner texts mention only %2, so whatever stands before it in an expected number was taken from
  // the item above.
  const lists = [
    ['<w:numFmt w:val="cardinalText"/>', "Article %1", '<w:numFmt w:val="lowerLetter"/>', "%2)"],
    [
      '<w:numFmt w:val="chineseCounting"/>',
      "第%1条",
      '<w:numFmt w:val="chineseCounting"/>',
      "(%2)",
    ],
    ['<w:numFmt w:val="decimal"/>', "%1)", '<w:numFmt w:val="lowerLetter"/>', "%2)"],
    [
      `<mc:AlternateContent><mc:Choice Requires="w14">${custom}</mc:Choice><mc:Fallback><w:numFmt w:val="decimal"/></mc:Fallback></mc:AlternateContent>`,
      "%1",
      '<w:numFmt w:val="ordinalText"/>',
      "%2",
    ],
  ].map(([outer, outerText, inner, innerText], index) => {
    const level = (at: number, format = "", text = "") =>
      `<w:lvl w:ilvl="${at}"><w:start w:val="1"/>${format}<w:lvlText w:val="${text}"/></w:lvl>`;
    return `<w:abstractNum w:abstractNumId="${index}">${level(0, outer, outerText)}${level(1, inner, innerText)}</w:abstractNum>`;
  });
  // Instances count from 1 although definitions count from 0, since an instance id of 0 means no
  // list.
  const instances = lists.map(
    (_, index) => `<w:num w:numId="${index + 1}"><w:abstractNumId w:val="${index}"/></w:num>`,
  );
  // Each list gives an outer item followed by an inner one, so the expected numbers come in pairs.
  const body = lists.flatMap((_, index) => [0, 1].map((level) => listItem("a", index + 1, level)));
  const document = await openFixture(body, { numbering: [...lists, ...instances].join("") });
  // "1)" keeps its bracket when it stands alone but drops it in front of a sub-item, and "a)" gets
  // a full pair there, which gives "1(a)". The last list must use the custom format of the choice,
  // hence "001" and not the fallback's "1". Its ordinal "First" stands without the number above
  // it.
  expect(
    await read(document, (draft) =>
      paragraphsIn(draft.body().content()).map((each) => each.listNumber()),
    ),
  ).toEqual([
    "Article One",
    "Article One(a)",
    "第一条",
    "第一条(一)",
    "1)",
    "1(a)",
    "001",
    "First",
  ]);
});

test("numbers run on below a new article where the list says so", async () => {
  const level = (at: number, restart: string) =>
    `<w:lvl w:ilvl="${at}"><w:start w:val="1"/>${restart}<w:lvlText w:val="%${at + 1}."/></w:lvl>`;
  // Restart 0 lets the second level count on through new articles. Restart 1 resets the third
  // level after a first-level item, but not after a second-level one. The first and fourth levels
  // state nothing, and the fourth therefore starts again after any higher level.
  const numbering = `<w:abstractNum w:abstractNumId="0">${level(0, "")}${level(1, '<w:lvlRestart w:val="0"/>')}${level(2, '<w:lvlRestart w:val="1"/>')}${level(3, "")}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>`;
  const levels = [0, 1, 2, 3, 1, 2, 3, 0, 1, 2, 3];
  const document = await openFixture(
    levels.map((each) => listItem("a", 1, each)),
    { numbering },
  );
  const numbers = await read(document, (draft) =>
    paragraphsIn(draft.body().content()).map((each) => each.listNumber()),
  );
  // The second level reads 1, 2, 3 across both articles. The third reads 1, 2 and, after the
  // second article, 1 again. The fourth is 1 each time. The full stop in the level's text is not
  // part of the number.
  expect(numbers.join(" ")).toBe("1 1 1 1 2 2 1 2 3 1 1");
});

test("times are the local time of the author, who may be far from Greenwich", async () => {
  vi.stubEnv("TZ", "Asia/Shanghai");
  // At this moment it is already 02:13 on the next day in Shanghai, eight hours ahead, so a mix-up
  // of the two times shows in the date as well. Only Date is faked; real timers keep running for
  // whatever awaits them.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date("2026-12-27T18:13:00Z") });
  // Runs when the test fails too, so neither the clock nor the time zone leaks into other tests.
  onTestFinished(() => {
    vi.useRealTimers();
    vi.unstubAllEnvs();
  });
  // The second comment's date closes its own attribute and opens another with the UTC time, which
  // the fixture's closing quote then completes. The first has only the usual date, which is local
  // time in spite of its Z.
  const document = await openFixture(paragraph([commented("a", 1)]), {
    comments:
      comment("c", { ...ann(1), date: "2024-05-01T10:57:00Z" }) +
      comment("d", {
        ...ann(2),
        date: '2024-05-01T10:57:00Z" w16du:dateUtc="2024-05-01T08:57:00Z',
      }),
  });
  const written = await edit(
    document,
    (draft) => {
      // Made under an author's name, this insertion is tracked, and it is the one revision that
      // the list below ends with.
      paragraphAt(draft, 0).asTextView().addInlineText("b");
      const [local, universal] = draft.commentThreads().all();
      return [
        universal!.comment,
        local!.comment,
        local!.reply("e")!,
        ...draft.revisions().all(),
      ].map((each) => new Date(("date" in each ? each.date : each.createdAt)!).toISOString());
    },
    "Pat",
  );
  const now = "2026-12-27T18:13:00.000Z";
  // 10:57 taken as Shanghai time is 02:57 UTC. Where a UTC time is given, 08:57 is used as it
  // stands. The reply and the insertion both carry the faked present.
  expect(written).toEqual(["2024-05-01T08:57:00.000Z", "2024-05-01T02:57:00.000Z", now, now]);
  const { "word/document.xml": markup } = partsOf(await document.export({ format: "docx" }));
  // In the markup the present is again local time with a Z: 18:13 on the 27th becomes 02:13 on the
  // 28th.
  expect(markup).toContain('w:date="2026-12-28T02:13:00Z"');
});

// Expected strings give the kind, the author and the text. Marks with different ids are one change
// if they are alike and nothing but a proofing mark lies between them, and an inserted paragraph
// mark joins them. Plain text or a paragraph boundary parts them. The origin of a move counts as a
// deletion. A deleted row absorbs the deletions in its cells, whose texts are joined by a tab. A
// change of paragraph properties has no text of its own.
test.each([
  [
    "like marks and the paragraph mark are one",
    paragraph(
      [inserted("a", ann(1)), "<w:proofErr/>", inserted("b", ann(2))],
      `<w:rPr><w:ins ${attributed(ann(3))}/></w:rPr>`,
    ),
    ["insertion Ann: ab"],
  ],
  [
    "plain text parts them",
    paragraph([inserted("a", ann(1)), "-", inserted("b", ann(2))]),
    ["insertion Ann: a", "insertion Ann: b"],
  ],
  [
    "paragraphs part them",
    paragraph([inserted("a", ann(1))]) + paragraph([inserted("b", ann(2))]),
    ["insertion Ann: a", "insertion Ann: b"],
  ],
  [
    "a deletion inside an insertion",
    paragraph([inserted(["a", deleted("b", { id: 2, author: "Bob" })], ann(1))]),
    ["insertion Ann: a", "deletion Bob: b"],
  ],
  [
    "a move",
    paragraph([`<w:moveFrom ${attributed(ann(1))}>${run("a")}</w:moveFrom>`]),
    ["deletion Ann: a"],
  ],
  [
    "a row takes in its like marks",
    table([[paragraph([deleted("a", ann(2))]), paragraph([deleted("b", ann(3))])]], {
      0: `<w:del ${attributed(ann(1))}/>`,
    }),
    ["deletion Ann: a\tb"],
  ],
  [
    "changes of properties",
    paragraph(
      [run("a", `<w:b/><w:rPrChange ${attributed(ann(1))}><w:rPr/></w:rPrChange>`)],
      `<w:pPrChange ${attributed(ann(2))}><w:pPr/></w:pPrChange>`,
    ),
    ["run-properties-change Ann: a", "paragraph-properties-change Ann: "],
  ],
])("revisions: %s", async (_, body, changes) => {
  expect(await changesOf(await openFixture(body))).toEqual(changes);
});

test("revisions name their story, and their ranges stay live", async () => {
  const document = await openFixture(paragraph(["a", inserted("b", ann(1))]), {
    header: paragraph([deleted("h", ann(2))]),
  });
  const seen = await read(document, (draft) => {
    // The list is taken before the text changes, so what follows reads from handles that are older
    // than the edit.
    const all = draft.revisions().all();
    paragraphAt(draft, 0)
      .asTextView()
      .addInlineText(">", { placement: "before", range: { begin: 0, end: 0 } });
    // The paragraph handle reads the current text, so the body's entry shows ">ab". The header's
    // paragraph is untouched by the edit.
    return all.map(({ id, story, anchors: [anchor] }) => [
      id,
      story.kind,
      anchor!.range,
      anchor!.paragraph.asTextView().getPlainText(),
    ]);
  });
  expect(seen).toEqual([
    ["1", "body", { begin: 1, end: 2 }, ">ab"],
    ["2", "header", { begin: 0, end: 1 }, "h"],
  ]);
});

test("comments and fields are anchored, also across paragraphs", async () => {
  // Comment 2 starts in one paragraph and ends in the next. Comment 3 has a reference mark but no
  // range. The field's result is split into two runs with different formatting.
  const body = [
    paragraph(["hello ", commented("world", 1), field(" PAGE ", [run("1"), run("2", "<w:b/>")])]),
    paragraph(["a", '<w:commentRangeStart w:id="2"/>', "b"]),
    paragraph(["c", '<w:commentRangeEnd w:id="2"/>', '<w:r><w:commentReference w:id="3"/></w:r>']),
  ];
  const document = await openFixture(body, {
    comments: [1, 2, 3].map((id) => comment(`c${id}`, ann(id))).join(""),
  });
  const seen = await read(document, (draft) => [
    ...draft
      .commentThreads()
      .all()
      .map(({ comment, anchor }) => [comment.text, ...anchor.ranges.map(({ text }) => text)]),
    ...draft
      .fields()
      .all()
      .map(({ definition, anchor }) => [definition.type, ...anchor.ranges.map(({ text }) => text)]),
  ]);
  // An anchor has one range per paragraph it touches, hence "b" and "c" apart. Without a range of
  // its own, a comment is anchored to an empty one. Two runs in the same paragraph still make one
  // range, "12".
  expect(seen).toEqual([
    ["c1", "world"],
    ["c2", "b", "c"],
    ["c3", ""],
    ["pageNumber", "12"],
  ]);
});
