/*
 * Checks how an AuthoringDocument is edited block by block: rewording, emphasising, inserting,
 * removing and replacing text, applied at once or as tracked proposals. A test builds a small Word
 * body from fixture markup, opens it, finds a block's id by words in it, makes the edit and
 * compares what the document then reads. Deleted words show as {--…--} and added ones as {++…++};
 * where the look or the form fields matter, the exported XML is searched instead. The first group
 * runs once for each entry of ROUTES, the tests after it open their documents without naming a
 * route.
 */
import { inlineBlocks } from "@kyr/docx-model/inline.ts";
import { randomSource } from "@kyr/inkwright-engine/testing/documents.ts";
import {
  ann,
  deleted,
  field,
  inserted,
  listItem,
  NUMBERING,
  paragraph,
  partsOf,
  picture,
  run,
  table,
} from "@kyr/inkwright-engine/testing/docx-fixture.ts";
import { piecesByHeight } from "@kyr/node-kit/raised-figures.ts";
import { describe, expect, test } from "vitest";
import type { AuthoringDocument } from "./document.ts";
import { idOf, opened, ROUTES, textsOf } from "./testing/opened.ts";

/**
 * Makes an edit a tracked change. The name is given bare, and the revisions then carry the label
 * "AI - Ada".
 */
const PROPOSED = { propose: true, author: "Ada" };

/** Each block of the body in Markdown, after its list's kind and level. */
async function markdownOf(document: AuthoringDocument): Promise<string[]> {
  return (await document.readingModel()).body.map((block) => {
    // Falsy for a table as well as for a paragraph outside a list, and both then go out without a
    // marker.
    const list = block.kind === "paragraph" && block.list;
    const text = inlineBlocks([block], { style: "markdown", comments: new Map() }, "");
    // Levels count from 0, so a numbered item one level down reads "#1 Second" and a bullet at the
    // top level "-0 Dot".
    return list ? `${list.ordered ? "#" : "-"}${list.level} ${text}` : text;
  });
}

/** Each paragraph of the body after its automatic number. */
function numberedTextsOf(document: AuthoringDocument): Promise<string[]> {
  // An automatic number comes without its final point, so "2 Pets" has an automatic number and "2.
  // Pets" a typed one. The tests on numbering rely on that difference.
  return document.read((draft) => {
    const blocks = draft.body().content().blocklevels();
    // Tables are left out. Empty parts are dropped before the join, so a paragraph without a
    // number gets no space in front.
    return blocks
      .filter((block) => block.type === "paragraph")
      .map((block) => [block.listNumber(), block.asTextView().getPlainText()])
      .map((parts) => parts.filter(Boolean).join(" "));
  });
}

describe.each(ROUTES)("%s", (route) => {
  test("a proposal tracks only the changed words, in the look of their place", async () => {
    const body = paragraph(["Pay within ", run("thirty days", "<w:b/>"), " of the order."]);
    const document = await opened(body, {}, route);
    const id = await idOf(document, "Pay");
    const text = "Settle within sixty days of the *written* order.";
    const { count, blocks } = await document.editBlock(id, text, PROPOSED);
    // The new text has no bold marks, yet "sixty" comes out bold because it takes the place of a
    // bold word. "days" is the same in both texts and so isn't tracked at all.
    expect(await markdownOf(document)).toEqual([
      "{--Pay--}{++Settle++} within {--**thirty**--}{++**sixty**++} **days** of the {++*written* ++}order.",
    ]);
    // A deletion and the insertion that replaces it count as one change: Pay to Settle, thirty to
    // sixty, and the added "written" make 3. The id handed back is the one under which the block
    // is found after the edit.
    expect({ count, blocks }).toMatchObject({
      count: 3,
      blocks: [{ id: await idOf(document, "Pay") }],
    });
    expect(new Set((await document.revisions()).map(({ author }) => author))).toEqual(
      new Set(["AI - Ada"]),
    );
  });

  // If the new text marks bold itself, its unmarked words are meant to be plain, like "The" in the
  // third row. If it marks none, a new word takes the look of its neighbour, so "The" in the last
  // row turns bold.
  test.each([
    ["**Duration:** Three years.", "{--**Term:** Two--}{++**Duration:** Three++} years."],
    ["**Term:** Up to two years.", "**Term:** {--Two--}{++Up to two++} years."],
    ["The **Term:** Two years.", "{++The ++}**Term:** Two years."],
    ["**Term** or **Time:** Two years.", "{--**Term:**--}{++**Term** or **Time:**++} Two years."],
    ["The Term: Two years.", "{++**The** ++}**Term:** Two years."],
  ])("plain words that are written beside bold ones stay plain: %s", async (text, proposed) => {
    const body = paragraph([run("Term:", "<w:b/>"), " Two years."]);
    const document = await opened(body, {}, route);
    await document.editBlock(await idOf(document, "Term"), text, PROPOSED);
    expect(await markdownOf(document)).toEqual([proposed]);
  });

  test("words are emphasised as in a text that reads the same, and lose no emphasis", async () => {
    const body = paragraph([
      "Pay “",
      run("thirty days", "<w:b/>"),
      "” after",
      deleted(" the", ann(1)),
      " it.",
    ]);
    const document = await opened(body, {}, route);
    // The block is addressed by its place in the body, with row and cell null outside a table. The
    // call resolves to the number of changes it made.
    const emphasise = async (text: string) =>
      document.emphasise({ index: 0, row: null, cell: null }, text, PROPOSED);
    // Straight quotes match the curly ones of the document, and the words are bold already, so
    // there is nothing to change.
    expect(await emphasise('Pay "**thirty days**" after it.')).toBe(0);
    // "weeks" isn't what the paragraph says, so the texts don't match and even "Pay" stays as it
    // was.
    expect(await emphasise("**Pay** “thirty weeks” after it.")).toBe(0);
    // Three words gain a look: Pay, after and it. "thirty days" comes without marks here but keeps
    // its bold, and the word "the" that is already struck out is no part of the text that is
    // compared.
    expect(await emphasise('**Pay** "thirty days" *after* <u>it</u>.')).toBe(3);
    expect(await markdownOf(document)).toEqual([
      "**Pay** “**thirty days**” *after*{-- the--} <u>it</u>.",
    ]);
    // The filter leaves out the deletion that was in the paragraph from the start.
    expect((await document.revisions()).filter(({ author }) => author === "AI - Ada")).toHaveLength(
      3,
    );
  });

  test("plain words that are written beside underlined ones stay plain", async () => {
    const body = paragraph([run("Term:", '<w:u w:val="single"/>'), " Two years."]);
    const document = await opened(body, {}, route);
    const id = await idOf(document, "Term");
    await document.editBlock(id, "<u>Duration:</u> Three years.", PROPOSED);
    // The label and the word after it are replaced in one stretch, within which only "Duration:"
    // is underlined.
    expect(await markdownOf(document)).toEqual([
      "{--<u>Term:</u> Two--}{++<u>Duration:</u> Three++} years.",
    ]);
  });

  test("words below a line break at the start are emphasised whole", async () => {
    const document = await opened(paragraph(["<w:r><w:br/></w:r>", "Dear Ann"]), {}, route);
    await document.emphasise({ index: 0, row: null, cell: null }, "<br>Dear **Ann**", PROPOSED);
    // Only the end is compared, which leaves open how the line break in front is written.
    expect(await markdownOf(document)).toEqual([expect.stringMatching(/Dear \*\*Ann\*\*$/)]);
  });

  // The columns are the old text, the new one, the proposal, and the plain text once it is
  // accepted. The last tells formatted figures from typed ones: H₂O reads "H2O" because its 2 is
  // an ordinary digit set low, while the added m² keeps the raised character itself.
  test.each([
    ["10⁶ units¹", "10⁶ pieces¹", "10⁶ {--units¹--}{++pieces¹++}", "106 pieces1"],
    ["10⁶ units", "10⁷ units", "{--10⁶--}{++10⁷++} units", "107 units"],
    ["10⁶ units", "106 units", "{--10⁶--}{++106++} units", "106 units"],
    ["EUR 900¹", "EUR 900¹ due", "EUR 900¹{++ due++}", "EUR 9001 due"],
    ["H₂O", "H₂O for 5 m²", "H₂O{++ for 5 m²++}", "H2O for 5 m²"],
  ])("%j becomes %j, and figures that are formatted as raised stay so", async (...texts) => {
    const [old, text, proposed, plain] = texts;
    // Cuts the old text where the height changes, so that "10⁶" becomes a plain "10" and a run
    // with a "6" that vertAlign raises.
    const runs = piecesByHeight(old).map(({ text, height }) =>
      height ? run(text, `<w:vertAlign w:val="${height}"/>`) : text,
    );
    const document = await opened(paragraph(runs), {}, route);
    await document.editBlock((await document.elementsNow())[0]!.id, text, PROPOSED);
    expect(await markdownOf(document)).toEqual([proposed]);
    await document.acceptRevisions({ author: "Ada" });
    expect(await markdownOf(document)).toEqual([text]);
    expect(await textsOf(document)).toEqual([plain]);
  });

  test("figures that are raised by their size and position are kept as well", async () => {
    // Both values are in half-points: the digit stands 4 points higher at a size of 9.5, with no
    // vertAlign to tell that it is raised.
    const raised = run("1", '<w:position w:val="8"/><w:sz w:val="19"/>');
    const document = await opened(paragraph(["EUR 900", raised]), {}, route);
    await document.editBlock((await document.elementsNow())[0]!.id, "EUR 900¹ due", PROPOSED);
    expect(await markdownOf(document)).toEqual(["EUR 900¹{++ due++}"]);
    const looks = await document.read((draft) => {
      const [block] = draft.body().content().blocklevels();
      const inlines = block?.type === "paragraph" ? block.asTextView().inlines() : [];
      return inlines.map(({ inline }) => inline.type === "text" && inline.formatting().fontSize);
    });
    // Only the raised digit has a size of its own. The added " due" comes right after it and must
    // not take over the 9.5.
    expect(looks).toEqual([null, 9.5, null]);
  });

  test("rows of a Markdown table beside a cell are new rows that look like the others", async () => {
    const RIGHT = '<w:jc w:val="right"/>';
    // The title row is bold, while the rows below it have a list item and a right-aligned price in
    // italics. A new row that copied the wrong neighbour would therefore show it.
    const rows = [
      [run("Item", "<w:b/>"), run("Price", "<w:b/>")].map((title) => paragraph([title])),
      [listItem("Rent"), paragraph([run("900", "<w:i/>")], RIGHT)],
      [listItem("Water"), paragraph([run("30", "<w:i/>")], RIGHT)],
    ];
    const body = [table(rows), paragraph("End")];
    const document = await opened(body, { numbering: NUMBERING }, route);
    const whole = (await document.elementsNow())[0]!.id;
    // Placed after the whole table, the row becomes its last one. Its "3." is dropped, since the
    // cells of that column are list items.
    await document.insertBlocks("| 3. Gas | 40 |", { after: whole }, PROPOSED);
    // Placed after a cell, rows go below that cell's row. The dashed line and the {#2} mark leave
    // no text behind, and the escaped bar becomes part of the cell's words.
    await document.insertBlocks("|Keys|10|\n|---|---|\n| {#2} Lift | a \\| b |", {
      after: await idOf(document, "Price"),
    });
    const { count, blocks } = await document.insertBlocks("| Mr. Light | 20 |", {
      before: await idOf(document, "Water"),
    });
    // The count is of cells, not rows. "Mr." isn't taken for a list number, though it ends in a
    // point too.
    expect([count, blocks.map(({ markdown }) => markdown)]).toEqual([2, ["Mr. Light", "20"]]);
    const after = await idOf(document, "Water");
    await expect(document.insertBlocks("| Dogs |", { after })).rejects.toThrow(
      "A row has 2 cells at that place, and not 1, so nothing was changed.",
    );
    const texts = [
      "Item",
      "Price",
      "Keys",
      "10",
      "Lift",
      "a | b",
      "Rent",
      "900",
      "Mr. Light",
      "20",
    ];
    expect(await textsOf(document)).toEqual([...texts, "Water", "30", "Gas", "40", "End"]);
    // The first insertion was a proposal, so it is accepted before the markup of its row can equal
    // that of the others.
    await document.acceptRevisions({ author: "Ada" });
    const markup = partsOf(await document.export("docx"))["word/document.xml"]!;
    // Takes the words and the empty cell properties out of each row, so that what is left to
    // compare is the look.
    const looks = Array.from(markup.matchAll(/<w:tr>.*?<\/w:tr>/gs), ([row]) =>
      row.replace(/<w:t[ >].*?<\/w:t>|<w:tcPr\/>/gs, ""),
    );
    expect(looks).toHaveLength(7);
    // The six rows below the title have to be identical, among them Keys and Lift, which stand
    // right below the bold titles but must not copy them.
    expect([...new Set(looks.slice(1))]).toEqual([looks[1]]);
  });

  test("a new row's cell keeps its words where the others are numbered (a), (b)", async () => {
    // Turns the second level of the fixture's numbering into (a), (b). The "(c)" before Bo then
    // counts as a number and is dropped, while "Mr." stays with its name.
    const numbering = NUMBERING.replace(
      '"decimal"/><w:lvlText w:val="%1.%2."/>',
      '"lowerLetter"/><w:lvlText w:val="(%2)"/>',
    );
    const body = [listItem("Staff"), table([[listItem("Ann", 1, 1), paragraph("900")]])];
    const document = await opened(body, { numbering }, route);
    await document.insertBlocks("| Mr. Smith | 800 |\n| (c) Bo | 700 |", {
      after: await idOf(document, "Ann"),
    });
    expect(await textsOf(document)).toEqual([
      "Staff",
      "Ann",
      "900",
      "Mr. Smith",
      "800",
      "Bo",
      "700",
    ]);
  });

  test("inserted items join or start lists, and a lone number stays text", async () => {
    const document = await opened(
      [listItem("First"), paragraph("Last")],
      { numbering: NUMBERING },
      route,
    );
    // The indent puts Second one level below First, and the dash starts a list of bullets.
    await document.insertBlocks("  2. Second\n- Dot", { after: await idOf(document, "First") });
    await document.insertBlocks("1. One\n2. Two", { at: "end" });
    // A single numbered line with no list beside it keeps its "7." as typed words.
    const { blocks } = await document.insertBlocks("7. **Lone** one", { at: "start" }, PROPOSED);
    expect(await markdownOf(document)).toEqual([
      "{++7. **Lone** one++}",
      "#0 First",
      "#1 Second",
      "-0 Dot",
      "Last",
      "#0 One",
      "#0 Two",
    ]);
    // The Markdown in the result leaves the bold marks out, although the document itself has them.
    expect(blocks).toMatchObject([{ markdown: "{++7. Lone one++}" }]);
  });

  test("a number that would read differently as an automatic one stays text", async () => {
    const body = [
      listItem("First"),
      listItem("Second"),
      paragraph("Aside"),
      listItem("Detail", 1, 1),
      paragraph("End"),
    ];
    const document = await opened(body, { numbering: NUMBERING }, route);
    const after = await idOf(document, "Detail");
    // Third and Fourth go on from Second across the aside, so their automatic numbers are the 3
    // and 4 that were written. The next would be 5, so "9." has to stay text, and the "5." after
    // it stays text too.
    await document.insertBlocks("3. Third\n4. Fourth\n9. Mann sagt ab.\n5. Platz", { after });
    // An item at this place would be numbered 5, not 2.
    await document.insertBlocks("2. Impfung", { after: await idOf(document, "Fourth") });
    // With only plain text before them, lines that start from 7 or from 0 become no list, and
    // neither does the 1 that follows the 0.
    await document.insertBlocks("7. Seven\n8. Eight\n0. Zero\n1. One", { at: "end" });
    await document.insertBlocks("1. New\n2. Newer", { after: await idOf(document, "Second") });
    expect(await markdownOf(document)).toEqual([
      "#0 First",
      "#0 Second",
      "#0 New",
      "#0 Newer",
      "Aside",
      "#1 Detail",
      "#0 Third",
      "#0 Fourth",
      "2. Impfung",
      "9. Mann sagt ab.",
      "5. Platz",
      "End",
      "7. Seven",
      "8. Eight",
      "0. Zero",
      "1. One",
    ]);
  });

  test("new clauses count on from those around them, also across paragraphs of their own", async () => {
    const body = [paragraph("Lease"), listItem("Rent"), paragraph("900 euros"), listItem("Pets")];
    const document = await opened(body, { numbering: NUMBERING }, route);
    await document.insertBlocks("1. Parties\n2. Term", { before: await idOf(document, "Rent") });
    const after = await idOf(document, "900 euros");
    // Rent has become 3 by now, so 4 and 5 go on from it. The 1 before Roses can't follow 5 and
    // starts a list of its own, which Lawn continues across "Red". Pets still belongs to the first
    // list and moves on to 6.
    await document.insertBlocks("4. Keys\nTwo of them\n5. Garden\n1. Roses\nRed\n2. Lawn", {
      after,
    });
    expect(await numberedTextsOf(document)).toEqual([
      "Lease",
      "1 Parties",
      "2 Term",
      "3 Rent",
      "900 euros",
      "4 Keys",
      "Two of them",
      "5 Garden",
      "1 Roses",
      "Red",
      "2 Lawn",
      "6 Pets",
    ]);
  });

  test.each([1, 2, 3])("clause %i is replaced with its paragraphs", async (number) => {
    const body = ["Rent", "Pets", "Keys"].flatMap((name) => [
      listItem(name),
      paragraph(`On ${name}`),
    ]);
    const document = await opened(body, { numbering: NUMBERING }, route);
    // Each clause takes up two blocks, its item and the paragraph below, so clause 2 is the slice
    // from 2 to 4.
    const old = (await document.elementsNow())
      .slice(2 * number - 2, 2 * number)
      .map(({ id }) => id);
    // The new clause goes in first, because the old paragraph marks its place. It is written with
    // the number of the clause that still stands above it.
    await document.insertBlocks(
      `${number}. Animals\n  1. Cats\nNone`,
      { after: old[1]! },
      PROPOSED,
    );
    await document.removeBlocks(old, PROPOSED);
    await document.acceptRevisions({ author: "Ada" });
    const expected = ["1 Rent", "On Rent", "2 Pets", "On Pets", "3 Keys", "On Keys"];
    // For clause 2 the expected list reads 1 Rent, On Rent, 2 Animals, 2.1 Cats, None, 3 Keys, On
    // Keys: the new clause has taken over the number, and the later one keeps its own.
    expected.splice(2 * number - 2, 2, `${number} Animals`, `${number}.1 Cats`, "None");
    expect(await numberedTextsOf(document)).toEqual(expected);
  });

  test("new clauses of several levels count on across paragraphs and other lists", async () => {
    const body = [listItem("Rent"), paragraph("900 euros"), listItem("Pets")];
    const document = await opened(body, { numbering: NUMBERING }, route);
    const text =
      "2. Keys\nTwo\n  1. Loss\nIs told\n  2. Copies\n3. Garden\n- Roses\n  1. Red\n  2. White\n4. Roof";
    await document.insertBlocks(text, { after: await idOf(document, "900") });
    // Loss and Copies count as 2.1 and 2.2 although a paragraph parts them. Red and White stand
    // below a bullet, so they get letters instead of 3.1 and 3.2, and Roof goes on with 4 after
    // them.
    expect(await numberedTextsOf(document)).toEqual([
      "1 Rent",
      "900 euros",
      "2 Keys",
      "Two",
      "2.1 Loss",
      "Is told",
      "2.2 Copies",
      "3 Garden",
      "Roses",
      "a Red",
      "b White",
      "4 Roof",
      "5 Pets",
    ]);
    // Here the number of Rent is typed, so 2 and 3 are put in as typed text too. Only the indented
    // items get automatic numbers.
    const typed = await opened(paragraph("1. Rent"), {}, route);
    await typed.insertBlocks("2. Pets\n  1. Cats\n  2. Dogs\n3. Keys", { at: "end" });
    expect(await numberedTextsOf(typed)).toEqual([
      "1. Rent",
      "2. Pets",
      "a Cats",
      "b Dogs",
      "3. Keys",
    ]);
  });

  test("a heading's number is not written beside its automatic one", async () => {
    // The number comes from the style and not from the paragraph, with heading 1 on the list's
    // level 0 and heading 2 on level 1.
    const heading = (level: number) =>
      `<w:style w:type="paragraph" w:styleId="H${level}"><w:name w:val="heading ${level}"/><w:pPr><w:numPr><w:ilvl w:val="${level - 1}"/><w:numId w:val="1"/></w:numPr></w:pPr></w:style>`;
    const parts = { numbering: NUMBERING, styles: heading(1) + heading(2) };
    const document = await opened(paragraph("Rent", '<w:pStyle w:val="H1"/>'), parts, route);
    // "2." and "2.1" equal the automatic numbers and are dropped. "3. Quartal" keeps its 3, which
    // is part of the German for third quarter, and 2026 is no heading number. Heading 3 has no
    // numbered style here, so "1.1.1" has to stay as text.
    const text = "# 2. **Pets**\n## 2.1 Cats\n# 3. Quartal\n# 2026 Budget\n### 1.1.1 Plain";
    await document.insertBlocks(text, { at: "end" }, PROPOSED);
    expect(await numberedTextsOf(document)).toEqual([
      "1 Rent",
      "2 Pets",
      "2.1 Cats",
      "3 3. Quartal",
      "4 2026 Budget",
      "1.1.1 Plain",
    ]);
  });

  test("a cell is emptied, as it can't be removed", async () => {
    const document = await opened(table([[" 1. Ten  each ", "Bolts"]]), {}, route);
    expect(await document.editBlock(await idOf(document, "Ten"), "")).toMatchObject({ count: 1 });
    expect(await textsOf(document)).toEqual(["", "Bolts"]);
  });

  test("cells are filled, reworded and added to; blocks are removed", async () => {
    const body = [paragraph("Intro"), table([["Bolts", ""]]), paragraph("End")];
    const document = await opened(body, {}, route);
    const { cells } = (await document.elementsNow())[1] as { cells: { id: string }[] };
    expect(await document.editBlock(cells[1]!.id, "**Ten** each")).toMatchObject({ count: 1 });
    // Text without bars that is put after a cell becomes another paragraph in that cell, not a new
    // row, and the result shows the cell as a whole.
    expect(await document.insertBlocks("and nuts", { after: cells[0]!.id })).toMatchObject({
      blocks: [{ markdown: "Bolts\nand nuts" }],
    });
    const ids = [await idOf(document, "Intro"), (await document.elementsNow())[1]!.id];
    expect(await markdownOf(document)).toContain("[table: Bolts and nuts | **Ten** each]");
    // The table counts as one block. In its Markdown a tab parts the cells and a line break the
    // paragraphs within a cell.
    expect(await document.removeBlocks(ids)).toMatchObject({
      count: 2,
      blocks: [{ markdown: "Intro" }, { markdown: "Bolts\nand nuts\tTen each" }],
    });
    expect(await textsOf(document)).toEqual(["End"]);
  });

  test("a block that changed after it was read is left alone", async () => {
    const document = await opened(paragraph("New text"), {}, route);
    // The target carries the text that its caller last read. Block 0 now reads "New text", so the
    // removal is refused.
    const targets = [{ path: { index: 0, row: null, cell: null }, expected: "Old text" }];
    await expect(document.runBlockOp({ op: "remove", targets })).rejects.toThrow(
      "block 0 changed after it was read — nothing was changed.",
    );
  });
});

test("after any rewording, accepting gives the new text and rejecting the old", async () => {
  const random = randomSource(3);
  // Mixes words that differ only in their white space with a tab, doubled spaces, an accent and an
  // emoji, which takes up two UTF-16 units.
  const pieces = ["a ", "b ", "cc ", "a", "  ", "\t", "é😀 "];
  // The letter at the end keeps the sentence from being empty after the trim, even when no piece
  // was drawn.
  const sentence = () =>
    `${Array.from({ length: random(8) }, () => pieces[random(pieces.length)]).join("")}${"ab"[random(2)]}`.trim();
  for (let round = 0; round < 150; round++) {
    const [before, after] = [sentence(), sentence()];
    const document = await opened(paragraph(before));
    await document.editBlock(await idOf(document, before), after, PROPOSED);
    // Odd rounds accept and must give the new text, even ones reject and must give the old.
    const decision = round % 2 ? "acceptRevisions" : "rejectRevisions";
    await document[decision]({}, { includeOthers: true });
    // The pair is written as JSON in the failure message, where tabs and doubled spaces can be
    // seen.
    expect(await document.text(), JSON.stringify([before, after])).toBe(round % 2 ? after : before);
  }
});

// The old texts hold stars and tags that are ordinary characters in the document. They must not
// turn into italics, a line break or an underline when a word near them changes.
test.each([
  ["Fees* and rates* apply from May.", "Fees* and rates* apply from June."],
  ["3 * 4 * 5 m", "3 * 4 * 6 m"],
  ["Write <br> for a new line.", "Write <br> for a fresh line."],
  ["Write <u>old</u> to underline it.", "Write <u>new</u> to underline it."],
])("the signs of %j outlive a rewording", async (before, after) => {
  const document = await opened(paragraph(before));
  await document.editBlock(await idOf(document, before), after);
  expect(await document.text()).toBe(after);
});

test("words are made bold beside a typed tag, but not reworded where it also stands for a line break", async () => {
  const document = await opened(paragraph("Write <br> here."));
  const bold = "Write <br> **here.**";
  await document.emphasise({ index: 0, row: null, cell: null }, bold);
  expect(await markdownOf(document)).toEqual([bold]);

  // One <br> is typed and the other is a real line break. Both read the same, so the new text
  // can't say which is which, and the edit is refused.
  const both = await opened(paragraph(["Write <br>", "<w:r><w:br/></w:r>", "here."]));
  const edit = both.editBlock(await idOf(both, "Write"), "Write <br><br>there.");
  await expect(edit).rejects.toThrow("nothing was changed");
});

// Bold marks alone are no rewording and count 0, whereas "##" counts as a change although the
// words stay the same.
test.each([
  ["Same words", 0],
  ["Same **words**", 0],
  ["## Same words", 1],
])("rewording a block to %j counts %i", async (text, count) => {
  const document = await opened(paragraph("Same words"));
  expect(await document.editBlock(await idOf(document, "Same"), text)).toMatchObject({ count });
});

test("a rewording keeps the white space around the paragraph's text", async () => {
  const document = await opened(paragraph(["<w:r><w:tab/></w:r>", "Pay now. "]));
  const id = await idOf(document, "Pay");
  expect(await document.editBlock(id, "\tPay now. ", PROPOSED)).toMatchObject({ count: 0 });
  // The new text has neither the tab in front nor the space behind, and both are still there
  // afterwards.
  await document.editBlock(id, "Pay later.", PROPOSED);
  expect(await textsOf(document)).toEqual(["\tPay {--now.--}{++later.++} "]);
});

// The 5 is the result of a field in the middle of the text, and a search may begin at it, end at
// it or run across it.
test.each([
  [
    "see clause 5 within ten days",
    "see clause 5 within six days",
    "see clause 5 within {--ten--}{++six++} days",
  ],
  ["clause 5 within", "clause 5 only within", "see clause 5 {++only ++}within ten days"],
  ["see clause", "do see clause", "{++do ++}see clause 5 within ten days"],
  ["ten days", "ten days net", "see clause 5 within ten days{++ net++}"],
  ["5 within ten days", "5 days", "see clause 5 {--within ten --}days"],
])("replacing %j by %j tracks only the words that differ", async (find, replacement, result) => {
  const document = await opened(
    paragraph(["see clause ", field("REF a", "5"), " within ten days"]),
  );
  await document.replaceText(find, replacement, PROPOSED);
  expect(await textsOf(document)).toEqual([result]);
  await document.acceptRevisions({ author: "Ada" });
  // A field that had been replaced by a typed 5 would read the same, so the fields are counted.
  expect(await document.read((draft) => draft.fields().all().length)).toBe(1);
});

test("a reference stays one when a rewording moves it to the start of its sentence", async () => {
  const document = await opened(
    paragraph(["Rent is due on the first, except under clause ", field("REF a", "5"), "."]),
  );
  const text = "Except under clause 5, rent is due on the first.";
  await document.editBlock(await idOf(document, "Rent"), text, PROPOSED);
  await document.acceptRevisions({ author: "Ada" });
  expect(await textsOf(document)).toEqual([text]);
  expect(await document.read((draft) => draft.fields().all().length)).toBe(1);
});

// The document is opened once, while the tests are collected, and all cases share it. A refusal
// that wrote something would also fail the cases after it, since each compares with the same
// earlier texts.
describe("refusals leave the document as it was", async () => {
  const document = await opened([
    paragraph(["Shown ", picture()]),
    paragraph(["Marked ", inserted("up", { id: 1, author: "Ann" })]),
    table([[paragraph("Two") + paragraph("lines"), "Other"]]),
    paragraph(["Counted ", field("NUMPAGES", "12")]),
  ]);
  const [shown, marked, cell, counted] = await Promise.all(
    ["Shown", "Marked", "Two", "Counted"].map((words) => idOf(document, words)),
  );
  const whole = (await document.elementsNow())[2]!.id;
  const before = await textsOf(document);

  // Each attempt is wrapped in a function, so that it runs in its own test. In the case of the
  // block that is named twice, the second name is only the first eight characters of the id, which
  // still has to count as the same block.
  test.each<[string, () => Promise<unknown>]>([
    ["block 0 holds an image", () => document.editBlock(shown!, "x")],
    ["carries tracked changes", () => document.editBlock(marked!, "x")],
    ["holds a [page count] field", () => document.editBlock(counted!, "x")],
    ["is a whole table", () => document.editBlock(whole, "x")],
    ["cell 0,0 of table 2 holds 2 paragraphs", () => document.editBlock(cell!, "x")],
    ["is a table cell", () => document.removeBlocks([shown!, cell!])],
    ["is named twice", () => document.removeBlocks([shown!, shown!.slice(0, 8)])],
    ["wants at least one id", () => document.removeBlocks([])],
  ])("%s", async (message, attempt) => {
    await expect(attempt()).rejects.toThrow(message);
    expect(await textsOf(document)).toEqual(before);
  });
});

test("a value that replaces the prompt of a form's field stands in the field", async () => {
  const prompt = run("Click here to enter text.");
  const control = `<w:sdt><w:sdtPr><w:showingPlcHdr/></w:sdtPr><w:sdtContent>${prompt}</w:sdtContent></w:sdt>`;
  // The value is written once directly and once as a proposal, which has to be accepted before the
  // markup is compared.
  for (const options of [{}, PROPOSED]) {
    const document = await opened([paragraph([run("Name: "), control])]);
    await document.editBlock(await idOf(document, "Name"), "Name: Ann Berg", options);
    if (options === PROPOSED) await document.acceptRevisions({ author: "Ada" });
    const markup = partsOf(await document.export("docx"))["word/document.xml"];
    // The showingPlcHdr mark must be gone, since it declares the content to be a prompt and not a
    // value.
    expect(markup).toContain(`<w:sdtPr/><w:sdtContent>${run("Ann Berg")}</w:sdtContent>`);
  }
});

test("words that a value has in common with the prompt of its field don't look like a prompt", async () => {
  // "the" occurs in the prompt and in the value. An edit that kept the common word would keep its
  // PlaceholderText style with it.
  const prompt = run("Describe the work", '<w:rStyle w:val="PlaceholderText"/>');
  const control = `<w:sdt><w:sdtPr><w:showingPlcHdr/></w:sdtPr><w:sdtContent>${prompt}</w:sdtContent></w:sdt>`;
  for (const options of [{}, PROPOSED]) {
    const document = await opened([paragraph(control)]);
    await document.editBlock(await idOf(document, "Describe"), "Paint the door", options);
    if (options === PROPOSED) await document.acceptRevisions({ author: "Ada" });
    const markup = partsOf(await document.export("docx"))["word/document.xml"];
    expect(markup).not.toContain("PlaceholderText");
    expect(await textsOf(document)).toEqual(["Paint the door"]);
  }
});

test("a box that is ticked in a form is ticked for other programs, too", async () => {
  // The state is stored apart from the sign that is shown, so changing ☐ to ☒ alone would leave
  // the value at 0.
  const control = `<w:sdt><w:sdtPr><w14:checkbox><w14:checked w14:val="0"/></w14:checkbox></w:sdtPr><w:sdtContent>${run("☐")}</w:sdtContent></w:sdt>`;
  const document = await opened([paragraph([control, " Urgent"])]);
  const state = async () =>
    /w14:checked w14:val="(.)"/.exec(
      partsOf(await document.export("docx"))["word/document.xml"]!,
    )?.[1];
  await document.editBlock(await idOf(document, "Urgent"), "☒ Urgent", PROPOSED);
  // The state follows the sign while the change is still a proposal, and goes back to 0 when it is
  // rejected.
  expect(await state()).toBe("1");
  await document.rejectRevisions({ author: "Ada" });
  expect(await state()).toBe("0");
});

test("a reference changes its number only once the agent's edits are written, so that each finds its block", async () => {
  // The bookmark gives the REF field something to point at. With \r the field shows the number of
  // the bookmarked paragraph, which is 2 as long as Scope stands before it.
  const clause = `<w:bookmarkStart w:id="7" w:name="rent"/>${run("Rent")}<w:bookmarkEnd w:id="7"/>`;
  const document = await opened(
    [
      listItem("Scope"),
      listItem([clause]),
      paragraph(["See ", field("REF rent \\r", "2"), " on costs."]),
    ],
    { numbering: NUMBERING },
  );
  const [scope, reference] = [await idOf(document, "Scope"), await idOf(document, "See")];
  await document.removeBlocks([scope]);
  // With Scope gone Rent is clause 1, but the reference still reads 2, and the new text is written
  // against that.
  await document.editBlock(reference, "See 2 on prices.");
  // Called for its effect on the document: after the export the reference reads 1.
  await document.export("docx");
  expect(await textsOf(document)).toEqual(["Rent", "See 1 on prices."]);
});

test("nothing is written into a table of contents, with which it would be lost", async () => {
  // Cuts the field's markup around its result, so that it can open in one paragraph and close in a
  // later one, as a table of contents does.
  const [start, end] = field("TOC \\o", "|").split(run("|"));
  const document = await opened([
    paragraph([start!, run("1. Scope\t1")]),
    paragraph("2. Fees\t1"),
    paragraph(end!),
    paragraph("1. Scope"),
    paragraph("2. Fees"),
  ]);
  // The tab before the page number tells the lines of the contents from the headings with the same
  // words.
  const [scopeLine, feesLine] = [await idOf(document, "Scope\t"), await idOf(document, "Fees\t")];
  const texts = await textsOf(document);
  // Even the place after the last line is within the field, because the field closes only in the
  // paragraph below.
  for (const where of [{ after: scopeLine }, { before: feesLine }, { after: feesLine }]) {
    const attempt = document.insertBlocks("Term", where, PROPOSED);
    await expect(attempt).rejects.toThrow("in a table of contents");
  }
  expect(await textsOf(document)).toEqual(texts);
  const heading = (await document.elementsNow()).at(-2)!.id;
  // Just before the first line is allowed, as the field opens inside that paragraph. So is the
  // place before the first heading, which comes after the field's end.
  await document.insertBlocks("Contents", { before: scopeLine }, {});
  await document.insertBlocks("Please read on.", { before: heading }, {});
  expect(await textsOf(document)).toEqual([
    "Contents",
    ...texts.slice(0, -2),
    "Please read on.",
    ...texts.slice(-2),
  ]);
});
