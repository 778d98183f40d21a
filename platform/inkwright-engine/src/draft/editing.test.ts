/*
 * Tests edits made through a draft: text and formatting, whole blocks, table rows, styles, lists
 * and comment replies. Each test opens a small document from markup, changes it inside `edit`, and
 * compares the markup, the texts or the listed changes afterwards. An author passed to `edit`
 * turns the edits into tracked changes, while without one they apply directly. Positions are
 * offsets into a paragraph's plain text, in which deleted but still pending text counts too. Tests
 * that end with `decideAll` or `reopened` check what is left once changes are settled or the
 * document is read back.
 */
import { expect, test } from "vitest";
import {
  changesOf,
  decideAll,
  edit,
  markupOf,
  openFixture,
  paragraphAt,
  paragraphsIn,
  read,
  reopened,
  textsOf,
} from "../testing/documents.ts";
import {
  ann,
  comment,
  commented,
  deleted,
  field,
  formField,
  guided,
  inserted,
  listItem,
  NUMBERING,
  note,
  noteReference,
  paragraph,
  partsOf,
  run,
  table,
  textBox,
} from "../testing/docx-fixture.ts";
import type { Draft, TextView } from "./types.ts";

/**
 * `begin` is included and `end` is not, so `range(1, 3)` of "abcd" is "bc" and `range(1, 1)` is a
 * place to insert at.
 */
const range = (begin: number, end: number) => ({ begin, end });
/**
 * A control that both shows a prompt and takes its text from data. Editing it has to drop both
 * properties, or the typed text would still count as a prompt or be tied to the data.
 */
const BOUND = `<w:sdt><w:sdtPr><w:showingPlcHdr/><w:dataBinding w:xpath="/a"/></w:sdtPr><w:sdtContent>${run("Name")}</w:sdtContent></w:sdt>`;

/**
 * Each entry has a name, the paragraph's content, the author, the edit and the markup expected
 * within the paragraph. Ids show who owns what: one's own insertion keeps 5 when it grows or
 * shrinks, while a nested deletion or a split-off second half takes 6, the next free id. A field
 * is removed with its code only if the range covers its whole result: in "a12" that is 1 to 3. A
 * checkbox counts as one character. `\r\n` becomes a single break and `\0` is dropped. Asking for
 * an underline keeps an existing double one.
 */
const TEXT_EDITS: [string, string[], string | undefined, (view: TextView) => unknown, string][] = [
  [
    "a replacement across runs looks like its start",
    [run("ab", "<w:b/>"), "cd"],
    undefined,
    (view) => view.setText("X", range(1, 3)),
    "<r><rPr><b/></rPr><t>a</t></r><r><rPr><b/></rPr><t>X</t></r><r><t>d</t></r>",
  ],
  [
    "a tracked replacement",
    ["abc"],
    "Bob",
    (view) => view.setText("X", range(1, 2)),
    '<r><t>a</t></r><del id="2" author="Bob"><r><delText>b</delText></r></del><ins id="1" author="Bob"><r><t>X</t></r></ins><r><t>c</t></r>',
  ],
  [
    "typing extends one's own insertion",
    [inserted("a", ann(5))],
    "Ann",
    (view) => view.addInlineText("b"),
    '<ins id="5" author="Ann"><r><t>ab</t></r></ins>',
  ],
  [
    "deleting one's own insertion removes it",
    [inserted("ab", ann(5))],
    "Ann",
    (view) => view.setText("", range(0, 1)),
    '<ins id="5" author="Ann"><r><t>b</t></r></ins>',
  ],
  [
    "deleting another's insertion nests",
    [inserted("a", ann(5))],
    "Bob",
    (view) => view.setText(""),
    '<ins id="5" author="Ann"><del id="6" author="Bob"><r><delText>a</delText></r></del></ins>',
  ],
  [
    "a split insertion keeps its id on the first half",
    [inserted("ab", ann(5))],
    undefined,
    (view) => view.setText("X", range(1, 1)),
    '<ins id="5" author="Ann"><r><t>a</t></r></ins><r><t>X</t></r><ins id="6" author="Ann"><r><t>b</t></r></ins>',
  ],
  [
    "bookmarks outlive their text",
    ['<w:bookmarkStart w:id="1"/>', "a", '<w:bookmarkEnd w:id="1"/>'],
    undefined,
    (view) => view.setText(""),
    '<bookmarkStart id="1"/><bookmarkEnd id="1"/>',
  ],
  [
    "a whole field goes with its code",
    ["a", field("SAVEDATE", "12")],
    undefined,
    (view) => view.setText("", range(1, 3)),
    "<r><t>a</t></r>",
  ],
  [
    "a choice in a form goes with its field",
    ["a", formField("<w:checkBox/>"), "b"],
    undefined,
    (view) => view.setText("", range(1, 2)),
    "<r><t>a</t></r><r><t>b</t></r>",
  ],
  [
    "part of a field leaves its characters",
    [field("FORMTEXT", "12")],
    undefined,
    (view) => view.setText("", range(0, 1)),
    '<r><fldChar fldCharType="begin"/></r><r><instrText>FORMTEXT</instrText></r><r><fldChar fldCharType="separate"/></r><r><t>2</t></r><r><fldChar fldCharType="end"/></r>',
  ],
  [
    "a new word stays out of a link",
    [`<w:hyperlink>${run("a", '<w:rStyle w:val="L"/>')}</w:hyperlink>`],
    undefined,
    (view) => view.addInlineText(" b"),
    '<hyperlink><r><rPr><rStyle val="L"/></rPr><t>a</t></r></hyperlink><r><t> b</t></r>',
  ],
  [
    "an edited control is unbound",
    [BOUND],
    undefined,
    (view) => view.setText("Ada"),
    "<sdt><sdtPr/><sdtContent><r><t>Ada</t></r></sdtContent></sdt>",
  ],
  [
    "tabs, breaks and forbidden characters",
    [],
    undefined,
    (view) => view.setText("a\tb\r\n\0<"),
    "<r><t>a</t><tab/><t>b</t><br/><t>&lt;</t></r>",
  ],
  [
    "formatting is in schema order, and null removes",
    [run("a", '<w:i/><w:sz w:val="20"/>')],
    undefined,
    (view) => view.setFormatting({ underline: true, color: "#ff0000", italic: null }),
    '<r><rPr><color val="FF0000"/><sz val="20"/><u val="single"/></rPr><t>a</t></r>',
  ],
  [
    "tracked formatting records the old properties once",
    [run("a", "<w:i/>")],
    "Bob",
    (view) => [view.setFormatting({ strikeout: true }), view.setFormatting({ italic: null })],
    '<r><rPr><strike/><rPrChange id="1" author="Bob"><rPr><i/></rPr></rPrChange></rPr><t>a</t></r>',
  ],
  [
    "equal formatting is no change",
    [run("a", '<w:u w:val="double"/>')],
    "Bob",
    (view) => view.setFormatting({ underline: true, bold: null }),
    '<r><rPr><u val="double"/></rPr><t>a</t></r>',
  ],
];

test("what replaces the prompt of a content control around a paragraph doesn't look like one", async () => {
  // The style's id is in another language, so it can be recognised as the one for prompts only by
  // its name.
  const styles =
    '<w:style w:type="character" w:styleId="Platzhaltertext"><w:name w:val="Placeholder Text"/></w:style>';
  const prompt = paragraph(run("Click here.", '<w:rStyle w:val="Platzhaltertext"/><w:b/>'));
  const control = `<w:sdt><w:sdtPr><w:showingPlcHdr/></w:sdtPr><w:sdtContent>${prompt}</w:sdtContent></w:sdt>`;
  // Runs both directly and tracked, since the new run must lose the prompt's style but keep its
  // bold either way.
  for (const author of [undefined, "Ann"]) {
    const document = await openFixture(control, { styles });
    await edit(document, (draft) => draft.replaceText("Click here.", "Main Street 5"), author);
    // Looks for the new run only, because the tracked variant also keeps the old text as a
    // deletion.
    expect(await markupOf(document)).toContain("<r><rPr><b/></rPr><t>Main Street 5</t></r>");
  }
});

test.each(TEXT_EDITS)("%s", async (_, content, author, change, expected) => {
  const document = await openFixture(paragraph(content));
  // Edits may return a range, which `void` drops so that the callback returns nothing.
  await edit(document, (draft) => void change(paragraphAt(draft, 0).asTextView()), author);
  expect(await markupOf(document)).toBe(`<p>${expected}</p>`);
});

test("edits return the range of the new text, and refuse a range outside the text", async () => {
  const document = await openFixture(paragraph("one two"));
  await edit(
    document,
    (draft) => {
      const view = paragraphAt(draft, 0).asTextView();
      // The search finds "two" at 4 to 7. As Bob's deletion stays in the text, the new "2" follows
      // it at 7 to 8 instead of taking its place at 4.
      expect(view.setText("2", view.searchText(/(?<=^one )two/)!.range)).toEqual(range(7, 8));
      // This goes in front of everything, so its range starts at 0 and the offsets found above no
      // longer hold.
      expect(view.addInlineText("0 ", { placement: "before", range: range(0, 3) })).toEqual(
        range(0, 2),
      );
      // The text is "0 one two2" by now, ten characters long, so a range up to 99 is refused
      // rather than cut short.
      expect(() => view.setText("", range(3, 99))).toThrow("not within the paragraph");
      expect(() => view.setFormatting({ color: "red" })).toThrow('"#RRGGBB"');
    },
    "Bob",
  );
});

test("an edit changes a word with a phonetic guide only as a whole", async () => {
  const document = await openFixture(paragraph(guided("契約", "けいやく")));
  const before = await markupOf(document);
  // The guide belongs to both characters together, so replacing only the second is refused,
  // whether tracked or not.
  for (const author of ["Bob", undefined])
    await expect(edit(document, (draft) => draft.replaceText("約", "機"), author)).rejects.toThrow(
      "phonetic guide",
    );
  await edit(document, (draft) => draft.replaceText("契約", "合意"), "Bob");
  await decideAll(document, "reject");
  // Equal markup shows two things: rejecting restores the guide, and the failed edits left nothing
  // behind. A leftover of the untracked one would survive the rejection.
  expect(await markupOf(document)).toBe(before);
});

test("text is put beside a choice in a form, never into its field", async () => {
  const list = '<w:ddList><w:listEntry w:val="not yet"/></w:ddList>';
  const body = paragraph([formField(list), " or ", formField("<w:checkBox/>")]);
  const document = await openFixture(body);
  await edit(document, (draft) => {
    const view = paragraphAt(draft, 0).asTextView();
    // Measured before either insertion. The text "not yet or ☐" has 12 characters, so the checkbox
    // is at 11 to 12 and the list's choice at 0 to 7.
    const { length } = view.getPlainText();
    // The end comes first because "A" at the start would shift the checkbox by one and make this
    // range wrong.
    view.addInlineText("Z", { placement: "after", range: range(length - 1, length) });
    view.addInlineText("A", { placement: "before", range: range(0, 7) });
    // After "A" the choice is at 1 to 8, so 2 to 4 lies within it. Setting text there throws,
    // while `replaceText` below just passes over the match and counts nothing.
    expect(() => view.setText("x", range(2, 4))).toThrow("A choice in a form");
    expect(draft.replaceText("not", "but")).toEqual({ count: 0 });
  });
  expect(await textsOf(document)).toEqual(["Anot yet or ☐Z"]);
  // "A" has to come before the first field character and "Z" after the last one, though "Z" may
  // share the run of that last character.
  expect(await markupOf(document)).toMatch(
    /^<p><r><t>A<\/t><\/r><r><fldChar .*fldCharType="end"\/><t>Z<\/t><\/r><\/p>$/,
  );
});

test.each([undefined, "Bob"])(
  "replaceText fills in a template's prompt (author: %s)",
  async (author) => {
    // The prompt is part of the field's code and the field has no result, so the text to replace
    // is found in the instruction itself.
    const prompt = field(" MACROBUTTON NoMacro [Type your name] ", []);
    const document = await openFixture(paragraph(["Dear ", prompt, "!"]));
    const fillIn = (draft: Draft) => draft.replaceText("[Type your name]", "[Type a name]");
    expect(await edit(document, fillIn, author)).toEqual({ count: 1 });
    // Brings both variants to the same text. Without an author there is nothing left to accept.
    await decideAll(document, "accept");
    expect(await textsOf(document)).toEqual(["Dear [Type a name]!"]);
  },
);

test("replaceText leaves the words, looks and boxes that stay between those that change", async () => {
  const box = formField("<w:checkBox/>");
  const price = run("£5", "<w:b/>");
  const document = await openFixture(
    paragraph(["Ann pays ", price, " in May or ", box, " never."]),
  );
  // The match runs across the bold price and the checkbox, which are the same in both texts. Only
  // "Ann", "May" and "never" differ, so only these may be touched, and together they still count
  // as one replacement.
  const replace = (draft: Draft) =>
    draft.replaceText("Ann pays £5 in May or ☐ never", "Bob pays £5 in June or ☐ later");
  expect(await edit(document, replace, "Ada")).toEqual({ count: 1 });
  await decideAll(document, "accept");
  const expected = await openFixture(
    paragraph(["Bob pays ", price, " in June or ", box, " later."]),
  );
  const [markup, wanted] = await Promise.all([document, expected].map((each) => markupOf(each)));
  // Replacing piece by piece may split plain text into more runs than the fixture has. Joining
  // neighbouring plain runs on both sides evens that out. A run with formatting stays apart, so a
  // lost bold would still be noticed.
  expect(markup!.replaceAll("</t></r><r><t>", "")).toBe(wanted!.replaceAll("</t></r><r><t>", ""));
});

test("replaceText skips deleted text, reaches every story and counts real changes", async () => {
  // "c" and "at" form a match across the deleted "cat", which stays where it is. "Cat" doesn't
  // match, because case counts.
  const body = [
    paragraph(["c", deleted("cat", ann(1)), "at Cat", textBox("cat"), noteReference(2)]),
    paragraph("dog"),
  ];
  const document = await openFixture(body, { header: paragraph("cat"), footnotes: note(2, "cat") });
  // The four are the body, the text box, the header and the footnote. "dog" matches too, but
  // becoming "dog" again is no change.
  expect(await edit(document, (draft) => draft.replaceText(/cat|dog/g, () => "dog"))).toEqual({
    count: 4,
  });
  expect(await textsOf(document)).toEqual(["dogcat Cat\ufffc\ufffc", "dog"]);
  // The box's text stands twice in the markup. Both copies must change, though they add only one
  // to the count.
  expect((await markupOf(document)).match(/<txbxContent><p><r><t>dog/g)).toHaveLength(2);
  expect(await markupOf(document, "header")).toContain("dog");
  expect(await markupOf(document, "footnotes")).toContain("dog");
});

// Each case gives the body, the index to remove and what is left. Index 1 in the case with the
// control shows that a paragraph inside a control is counted like one directly in the body. Where
// a paragraph can't go, because it ends a section or is the body's last, only its text does.
test.each([
  [
    "keeps the section that a paragraph ends",
    [paragraph("a", "<w:sectPr/>"), paragraph("b")],
    0,
    "<p><pPr><sectPr/></pPr></p><p><r><t>b</t></r></p>",
  ],
  [
    "moves bookmarks to the next paragraph",
    [paragraph(['<w:bookmarkStart w:id="1"/>', "a"]), paragraph("b")],
    0,
    '<p><bookmarkStart id="1"/><r><t>b</t></r></p>',
  ],
  ["leaves the body its last paragraph", [paragraph("a")], 0, "<p/>"],
  [
    "drops a control that is left empty",
    [paragraph(), `<w:sdt><w:sdtContent>${paragraph("a")}</w:sdtContent></w:sdt>`],
    1,
    "<p/>",
  ],
  ["removes a table", [table([["a"]]), paragraph()], 0, "<p/>"],
])("removing a block %s", async (_, body, index, expected) => {
  const document = await openFixture(body);
  await edit(document, (draft) => draft.body().content().removeElement(index));
  expect(await markupOf(document)).toBe(expected);
});

test("a paragraph between two tables is only emptied, and a note goes with its reference", async () => {
  const document = await openFixture(
    [table([["a"]]), paragraph(["b", noteReference(2)]), table([["c"]])],
    { footnotes: note(2, "x") + note(3, "y") },
  );
  // With the paragraph gone the two tables would touch, and Word shows adjoining tables as one, so
  // an empty paragraph stays between them.
  await edit(document, (draft) => draft.body().content().removeElement(1));
  expect(await textsOf(document)).toEqual(["a", "", "c"]);
  // Note 3 has no reference in the body either, but it wasn't part of the removed text and so is
  // kept.
  expect((await markupOf(document, "footnotes")).match(/id="\d"/g)).toEqual(['id="3"']);
});

// The first column is merged over both rows and the new row goes between them. Its first cell
// therefore continues the merge and can't have text of its own. An empty text for it may be given
// or left out, but "a2" is refused.
test.each([
  [
    ["", "b2"],
    ["a", "b", "", "b2", "", "c", "d"],
  ],
  [["b2"], ["a", "b", "", "b2", "", "c", "d"]],
  [["a2", "b2"], "Cell 1 of that row is merged with the one above"],
])("a new row with the texts %j beside a merged cell", async (texts, outcome) => {
  const merged = (state: string, text: string) =>
    `<w:tc><w:tcPr><w:vMerge w:val="${state}"/></w:tcPr>${paragraph(text)}</w:tc>`;
  const cell = (text: string) => `<w:tc>${paragraph(text)}</w:tc>`;
  const rows = [merged("restart", "a") + cell("b"), merged("continue", "") + cell("c")];
  const markup = `<w:tbl>${rows.map((row) => `<w:tr>${row}</w:tr>`).join("")}</w:tbl>`;
  await expectRowAdded(markup, texts, outcome);
});

// The first two columns are merged over two rows that end where the new row begins. If the texts
// for both are empty the merges grow by a row. The text "0.2" in one of them keeps both from
// growing.
test.each([
  [["", "", "tiles"], "restart continue continue"],
  [["0.2", "", "tiles"], "restart continue"],
])("a row with the texts %j below a merge that ends there", async (texts, merges) => {
  const cell = (text: string, state?: string) =>
    `${state ? `<w:tcPr><w:vMerge w:val="${state}"/></w:tcPr>` : "<w:tcPr/>"}${paragraph(text)}`;
  const rows = ["restart", "continue"].map((state) => [cell("", state), cell("", state), "paint"]);
  const document = await openFixture(table(rows));
  await edit(document, (draft) => {
    const [block] = draft.body().content().blocklevels();
    const written = texts.map((text) => [{ text, bold: false, italic: false }]);
    if (block?.type === "table") block.addRow(2, written);
  });
  const markup = await markupOf(document);
  // Every row of the merge yields two states, one for each column, so those at even places
  // describe the first column. If just the second column went on, its state would be at index 4
  // and show up as an extra "continue".
  const states = Array.from(markup.matchAll(/vMerge val="(\w+)"/g), ([, state]) => state);
  expect(states.filter((_, index) => index % 2 === 0).join(" ")).toBe(merges);
});

// The cell above spans two columns. The texts may follow the three columns, with an empty one for
// the covered column, or the two cells. Text for the covered column, such as "8", is refused.
test.each([
  [
    ["total", "", "9"],
    ["a", "b", "total", "9", "d"],
  ],
  [
    ["total", "9"],
    ["a", "b", "total", "9", "d"],
  ],
  [["total", "8", "9"], "Cell 2 of that row is merged with the one before it"],
])("a new row with the texts %j below a cell of two columns", async (texts, outcome) => {
  const wide = `<w:tcPr><w:gridSpan w:val="2"/></w:tcPr>${paragraph("a")}`;
  await expectRowAdded(table([[wide, "b"]]), texts, outcome);
});

/** Adds a row below the first one of a table that stands above "d". The outcome is all texts, or why it failed. */
async function expectRowAdded(
  markup: string,
  texts: readonly string[],
  outcome: string | readonly string[],
) {
  const document = await openFixture([markup, paragraph("d")]);
  const written = texts.map((text) => [{ text, bold: false, italic: false }]);
  // Not awaited yet, so that a failure can be checked as a rejection below.
  const added = edit(document, (draft) => {
    const [block] = draft.body().content().blocklevels();
    // The check narrows the type. If the first block were no table no row would be added, and the
    // expectations below would fail.
    if (block?.type === "table") block.addRow(1, written);
  });
  if (typeof outcome === "string") return expect(added).rejects.toThrow(outcome);
  await added;
  expect(await textsOf(document)).toEqual(outcome);
}

test("a row of a table is removed with its notes", async () => {
  const rows = [
    ["a", "b"],
    [paragraph(["c", noteReference(2)]), "d"],
    ["e", "f"],
  ];
  const document = await openFixture([table(rows), paragraph("g")], { footnotes: note(2, "x") });
  await edit(document, (draft) => {
    const [block] = draft.body().content().blocklevels();
    if (block?.type === "table") block.removeRow(1);
  });
  // The cells' texts come before "g" in reading order, so a wrong row or a lost paragraph would
  // show here.
  expect(await textsOf(document)).toEqual(["a", "b", "e", "f", "g"]);
  expect(await markupOf(document, "footnotes")).not.toContain('id="2"');
});

test("a style is found by id, then by name, or else defined", async () => {
  const styles =
    '<w:style w:type="paragraph" w:styleId="Overskrift1"><w:name w:val="heading 1"/></w:style>';
  const document = await openFixture([paragraph("a"), paragraph("b")], { styles });
  await edit(document, (draft) => {
    // "Heading 1" is no id in this document but matches the name "heading 1" regardless of case,
    // which leads to `Overskrift1`. Nothing matches "Heading 2", so that style is defined, with
    // the id `Heading2`.
    for (const index of [0, 1])
      paragraphAt(draft, index).setParagraphProperties({ styleId: `Heading ${index + 1}` });
  });
  expect((await markupOf(document)).match(/(?<=pStyle val=")\w+/g)).toEqual([
    "Overskrift1",
    "Heading2",
  ]);
  expect(await markupOf(document, "styles")).toContain(
    'styleId="Heading2"><name val="heading 2"/>',
  );
});

test("new paragraphs start and join lists, each as one tracked insertion", async () => {
  const document = await openFixture([listItem("a"), paragraph("z")], { numbering: NUMBERING });
  await edit(
    document,
    (draft) => {
      const body = draft.body().content();
      // The texts go in at 1 and 2, which pushes "z" to 3. The list calls below rely on these
      // places.
      for (const [index, text] of ["b", "c"].entries())
        body
          .addParagraph(index + 1)
          .asTextView()
          .setText(text);
      // "b" joins the list of the paragraph at 0, one level deeper, while the next call starts a
      // bullet list for "c".
      body.applyParagraphListFrom(0, { index: 1, count: 1 }, { level: 1 });
      body.setParagraphList({ index: 2, count: 1 }, { kind: "bullet", level: 0 });
    },
    "Bob",
  );
  // The lists are read after reopening, so the numbering has to have been written to the document
  // and not just kept in the draft.
  const again = await reopened(document);
  expect(
    await read(again, (draft) => paragraphsIn(draft.body().content()).map((each) => each.list())),
  ).toEqual([
    { kind: "numbered", level: 0 },
    { kind: "numbered", level: 1 },
    { kind: "bullet", level: 0 },
    null,
  ]);
  // Putting a paragraph into a list is a change of its properties, but in Bob's own new paragraphs
  // it belongs to the insertion and isn't listed separately.
  expect(await changesOf(again)).toEqual(["insertion Bob: b", "insertion Bob: c"]);
});

test("a reply gets its markers, its link to the parent and the part for that", async () => {
  const document = await openFixture(paragraph([commented("a", 1)]), {
    comments: comment("Why?", ann(1)),
  });
  // A reply takes its author from the document's participant, so that is set here instead of
  // passing a name to `edit`.
  document.setParticipant({ author: "Bob" });
  expect(
    await edit(document, (draft) => draft.commentThreads().all()[0]!.reply("Because")),
  ).toMatchObject({ author: "Bob" });
  const threads = await read(await reopened(document), (draft) => draft.commentThreads().all());
  expect(threads).toMatchObject([
    { comment: { text: "Why?" }, replies: [{ author: "Bob", text: "Because" }] },
  ]);
  // The three are the start and the end of the commented range and the reference, which the reply
  // needs just as its parent does.
  expect((await markupOf(document)).match(/comment\w+ id="2"/g)).toHaveLength(3);
  // The link to the parent is kept in a part that the fixture didn't supply, so the package has to
  // declare that part's type as well.
  expect(partsOf(await document.export({ format: "docx" }))["[Content_Types].xml"]).toContain(
    "commentsExtended+xml",
  );
});
