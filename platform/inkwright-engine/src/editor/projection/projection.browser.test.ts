/*
 * Mounts small documents, built from WordprocessingML snippets, in a real browser and checks what
 * the projection draws of them. The tests look at computed styles, measured boxes, labels and
 * accessible names rather than at the nodes, so they also cover the style sheet and the layout.
 * Sizes in the files are mostly twips, of which 15 make a CSS pixel, or half-points, of which 3
 * make 2 pixels. Several tests change a fixture's markup by replacing a piece of it, and so depend
 * on the exact text that the fixture helpers write.
 */
import axe from "axe-core";
import { unzipSync } from "fflate";
import { expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { drawFirstPage } from "../../page.ts";
import { edit, markupOf, paragraphAt } from "../../testing/documents.ts";
import {
  docxOf,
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
  zipOf,
} from "../../testing/docx-fixture.ts";
import { choose, mountEditor } from "../../testing/mounted-editor.ts";
import { turnedPhoto } from "../../testing/turned-photo.ts";

/**
 * Accepts a missing element for the sake of the type checker; `getComputedStyle` then throws and
 * the test fails.
 */
const styleOf = (element: Element | null | undefined) => getComputedStyle(element!);
const TAB = "<w:r><w:tab/></w:r>";
const FULL_WIDTH = '<w:tblPr><w:tblW w:w="5000" w:type="pct"/></w:tblPr>';

test("defaults, style chains and direct formatting resolve, and a file can't write CSS", async () => {
  // The styles A and B are based on each other, so the chain has to end despite the loop.
  // Paragraph style A brings the centring, and B the bold and the red. The default of 24
  // half-points is 12pt, or 16px.
  const styles = `<w:docDefaults><w:rPrDefault><w:rPr><w:sz w:val="24"/></w:rPr></w:rPrDefault></w:docDefaults>
    <w:style w:styleId="A"><w:basedOn w:val="B"/><w:pPr><w:jc w:val="center"/></w:pPr></w:style>
    <w:style w:styleId="B"><w:basedOn w:val="A"/><w:rPr><w:b/><w:color w:val="FF0000"/></w:rPr></w:style>`;
  // The font name holds a quote, a semicolon and a declaration, which must not become a background
  // of its own. The `w:b` of 0 turns off the bold that comes from the style, hence the weight of
  // 400.
  const hostile =
    '<w:b w:val="0"/><w:rFonts w:ascii="x&quot;;background:url(https://example.org/a)"/>';
  const { paragraphs } = await mountEditor(
    docxOf(paragraph([run("a"), run("b", hostile)], '<w:pStyle w:val="A"/>'), { styles }),
  );
  const [styled, direct] = [...paragraphs()[0]!.children].map(styleOf);
  expect(styleOf(paragraphs()[0]).textAlign).toBe("center");
  expect(styled).toMatchObject({ fontWeight: "700", fontSize: "16px", color: "rgb(255, 0, 0)" });
  expect(direct).toMatchObject({ fontWeight: "400", backgroundImage: "none" });
});

test("each piece of text has its language, in which screen readers read it", async () => {
  const styles =
    '<w:docDefaults><w:rPrDefault><w:rPr><w:lang w:val="de-DE" w:eastAsia="zh-CN" w:bidi="he-IL"/></w:rPr></w:rPrDefault></w:docDefaults>';
  // Only the French run states its language. The others get one of the three defaults by their
  // script: Chinese the `eastAsia` one, Hebrew the `bidi` one and the rest `w:val`.
  const runs = ["„租金“ heißt Miete", run("le loyer", '<w:lang w:val="fr-FR"/>'), "租金", "שכר"];
  const { paragraphs } = await mountEditor(docxOf(paragraph(runs), { styles }));
  const languages = [...paragraphs()[0]!.querySelectorAll<HTMLElement>("[lang]")];
  expect(languages.map(({ lang, textContent }) => [lang, textContent])).toEqual([
    ["de-DE", "„租金“ heißt Miete"],
    ["fr-FR", "le loyer"],
    ["zh-CN", "租金"],
    ["he-IL", "שכר"],
  ]);
});

test("text that is moved up by some points is drawn there", async () => {
  // The position is in half-points, so 9 is 4.5pt, or 6px.
  const raised = run("6", '<w:position w:val="9"/><w:sz w:val="19"/>');
  const { paragraphs } = await mountEditor(docxOf(paragraph([run("10"), raised])));
  const [figure, power] = [...paragraphs()[0]!.children].map(styleOf);
  expect([figure!.verticalAlign, power!.verticalAlign]).toEqual(["baseline", "6px"]);
});

test("labels count through tables, restart by override, and are all digits at a legal level", async () => {
  // The level asks for letters, and the level above it is overridden with Roman numerals, but
  // `w:isLgl` turns both into digits: "10-1" and not "X-a".
  const legal =
    '<w:lvl w:ilvl="1"><w:start w:val="1"/><w:numFmt w:val="lowerLetter"/><w:isLgl/><w:lvlText w:val="%1-%2"/></w:lvl>';
  const roman = '<w:lvl w:ilvl="0"><w:numFmt w:val="upperRoman"/><w:lvlText w:val="%1)"/></w:lvl>';
  // List 3 shares its abstract numbering with the fixture's own, but starts at 9, so its first two
  // items are IX and X.
  const numbering = `${NUMBERING}<w:num w:numId="3"><w:abstractNumId w:val="0"/><w:lvlOverride w:ilvl="0"><w:startOverride w:val="9"/>${roman}</w:lvlOverride><w:lvlOverride w:ilvl="1">${legal}</w:lvlOverride></w:num>`;
  // The arguments after the text are the list and the level. Item "c" stands in a table cell and
  // still takes the 2 after "a", and "d" then counts below it.
  const body = [
    listItem("a"),
    listItem("b", 1, 1),
    table([[listItem("c")]]),
    listItem("d", 1, 1),
    listItem("e", 2),
    listItem("f", 3),
    listItem("g", 3),
    listItem("h", 3, 1),
  ];
  const { paragraphs } = await mountEditor(docxOf(body, { numbering }));
  expect(paragraphs().map(({ dataset }) => dataset.label)).toEqual([
    "1.",
    "1.1.",
    "2.",
    "2.1.",
    "•",
    "IX)",
    "X)",
    "10-1",
  ]);
});

test("items keep their elements when others are added or removed above, and get new labels", async () => {
  const items = ["a", "b", "c", "d"].map((text) => listItem(text));
  const { paragraphs, select } = await mountEditor(docxOf(items, { numbering: NUMBERING }));
  const labels = () => paragraphs().map(({ dataset, textContent }) => dataset.label + textContent);
  // Kept from before the edits, to be compared by identity after them.
  const last = paragraphs()[3];
  select([0, 1]);
  await userEvent.keyboard("{Enter}new");
  expect(labels()).toEqual(["1.a", "2.new", "3.b", "4.c", "5.d"]);
  // The element is the same one, although its label went from "4." to "5.". A paragraph that was
  // drawn again could fail here.
  expect(paragraphs()[4]).toBe(last);
  // Selects from the end of "a" to the end of "b", so that "new" and "b" go and three items
  // remain.
  select([0, 1], [2, 1]);
  await userEvent.keyboard("{Delete}");
  expect(labels()).toEqual(["1.a", "2.c", "3.d"]);
  expect(paragraphs()[2]).toBe(last);
});

test("merged cells span, and a table style shades its first row", async () => {
  const styles =
    '<w:style w:type="table" w:styleId="T"><w:tblStylePr w:type="firstRow"><w:tcPr><w:shd w:fill="000080"/></w:tcPr></w:tblStylePr></w:style>';
  const cell = (properties: string) => `<w:tcPr>${properties}</w:tcPr>${paragraph("x")}`;
  // A `w:vMerge` without a value continues the cell above, so the five cells in the file make four
  // `td` elements, the first of them two rows high. The last spans the two remaining columns.
  const merged = table([
    [cell('<w:vMerge w:val="restart"/>'), "b", "c"],
    [cell("<w:vMerge/>"), cell('<w:gridSpan w:val="2"/>')],
  ]);
  const { root } = await mountEditor(
    docxOf(merged.replace("<w:tblPr/>", '<w:tblPr><w:tblStyle w:val="T"/></w:tblPr>'), { styles }),
  );
  const cells = [...root.querySelectorAll("td")];
  expect(cells.map(({ rowSpan, colSpan }) => [rowSpan, colSpan])).toEqual([
    [2, 1],
    [1, 1],
    [1, 1],
    [1, 2],
  ]);
  // These are "b" in the first row and the wide cell in the second. The style shades the first row
  // alone, with 000080, which is rgb(0, 0, 128).
  expect([cells[1], cells[3]].map((each) => styleOf(each).backgroundColor)).toEqual([
    "rgb(0, 0, 128)",
    "rgba(0, 0, 0, 0)",
  ]);
});

test("the cells of a heading row are the headers of their columns", async () => {
  const rents = [
    ["Year", "Rent"],
    ["2026", "£780"],
  ];
  // The second argument gives properties to rows by their index, here to the first.
  await mountEditor(docxOf(table(rents, { 0: "<w:tblHeader/>" })));
  await expect.element(page.getByRole("columnheader", { name: "Rent" })).toBeVisible();
  // Two and not four, as the cells of the second row are no headers.
  expect(page.getByRole("columnheader").elements()).toHaveLength(2);
});

test("each section is a sheet with its header, notes follow the text, and tabs reach their stops", async () => {
  // 6000 twips are 400 pixels, the width that is expected of the first sheet. The properties are
  // put into the first paragraph, which thereby ends its section.
  const narrow =
    '<w:sectPr><w:headerReference w:type="default" r:id="header"/><w:pgSz w:w="6000" w:h="6000"/></w:sectPr>';
  const tabbed = paragraph(
    ["Terms", TAB, "12"],
    '<w:tabs><w:tab w:val="right" w:leader="dot" w:pos="6000"/></w:tabs>',
  );
  // The note's id is 7, but it is shown as 1, because numbers follow the order of the references.
  const { document, root, paragraphs } = await mountEditor(
    docxOf([paragraph(["£50", noteReference(7)], narrow), tabbed], {
      header: paragraph("Top"),
      footnotes: note(7, "Noted"),
    }),
  );
  const sheets = [...root.querySelectorAll<HTMLElement>(".sheet")];
  // The "1" after "£50" is the note's number. The note itself stands at the end of the last sheet,
  // though its reference is on the first.
  expect(sheets.map(({ offsetWidth, textContent }) => [offsetWidth, textContent])).toEqual([
    [400, "Top£501"],
    [816, "TopTerms12Noted"],
  ]);
  expect(root.querySelector("[role=doc-noteref]")?.ariaLabel).toBe("Footnote 1");
  await expect.element(page.getByRole("note", { name: "Footnote 1" })).toHaveTextContent("Noted");
  const line = paragraphs()[1]!;
  // How far the text after the tab reaches from the left edge of the line. A right tab at 6000
  // twips has to end it at 400 pixels.
  const reach = () =>
    line.lastElementChild!.getBoundingClientRect().right - line.getBoundingClientRect().left;
  await expect.poll(reach).toBeCloseTo(400, 0);
  // Replaces "Terms" by a longer text. The tab has to shrink by as much for "12" to stay where it
  // was.
  await edit(document, (draft) =>
    paragraphAt(draft, 1).asTextView().setText("All the terms", { begin: 0, end: 5 }),
  );
  expect(line.textContent).toBe("All the terms12");
  await expect.poll(reach).toBeCloseTo(400, 0);
});

test("a sheet also shows the header of later pages, if it differs from that of the first", async () => {
  // `w:titlePg` is what brings the first page's header into use; without it, the default one alone
  // would be shown.
  const section =
    '<w:sectPr><w:headerReference w:type="first" r:id="header"/><w:headerReference w:type="default" r:id="laterHeader"/><w:titlePg/></w:sectPr>';
  // In the second case both headers have the same text, so one is shown and no named group is
  // needed.
  for (const [later, shown] of [
    ["Invoice 16", ["Invoice 17", "Invoice 16"]],
    ["Invoice 17", ["Invoice 17"]],
  ] as const) {
    const headers = { header: paragraph("Invoice 17"), laterHeader: paragraph(later) };
    const { root } = await mountEditor(docxOf([paragraph("one"), section], headers));
    const lines = [...root.querySelectorAll("header p")].map(({ textContent }) => textContent);
    expect(lines).toEqual(shown);
    // The header that stands at the edge is not in an `aside`; the others are, with the name of
    // their pages.
    const groups = [...root.querySelectorAll("header aside")].map((each) => each.ariaLabel);
    expect(groups).toEqual(shown.length > 1 ? ["Later pages"] : []);
  }
});

test("notes are numbered as their section says, without those that have a mark of their own", async () => {
  // Letters from 3 on begin with "c". The second paragraph ends this section, so the references in
  // the first two paragraphs are numbered by it, and the third starts again at 1 with digits.
  const lettered =
    '<w:sectPr><w:footnotePr><w:numFmt w:val="lowerLetter"/><w:numStart w:val="3"/></w:footnotePr></w:sectPr>';
  const anew = '<w:sectPr><w:footnotePr><w:numRestart w:val="eachSect"/></w:footnotePr></w:sectPr>';
  // Gives the reference a mark of its own, an asterisk. It uses up no number, so the next
  // reference is "c" and not "d".
  const starred = noteReference(1).replace("/>", ' w:customMarkFollows="1"/><w:t>*</w:t>');
  const { root, paragraphs } = await mountEditor(
    docxOf(
      [
        paragraph([starred, noteReference(2)], ""),
        paragraph([noteReference(3)], lettered),
        paragraph([noteReference(4)]),
        anew,
      ],
      { footnotes: [1, 2, 3, 4].map((id) => note(id, "n")).join("") },
    ),
  );
  // The paragraphs after the first three are those of the notes.
  expect(
    paragraphs()
      .slice(0, 3)
      .map(({ textContent }) => textContent),
  ).toEqual(["*c", "d", "1"]);
  const labels = [...root.querySelectorAll<HTMLElement>("aside p")].map(
    (each) => each.dataset.label,
  );
  // The note with its own mark has an empty label, and the others repeat the numbers of their
  // references.
  expect(labels).toEqual(["", "c", "d", "1"]);
});

test("Hebrew text has its own font, size and weight, and sets them", async () => {
  // The properties for complex scripts stand apart from the others: `w:cs` for the font and
  // `w:szCs` for the size, where 36 half-points are 24px. There is no `w:bCs`, so `w:b` leaves
  // such text at a weight of 400.
  const look =
    '<w:rFonts w:ascii="Arial" w:cs="David"/><w:b/><w:sz w:val="24"/><w:szCs w:val="36"/>';
  // The digits are complex script because their run is marked `w:rtl`, and the Hebrew word because
  // of its letters. "word" has the same properties as the Hebrew and takes the others.
  const { document, paragraphs, select } = await mountEditor(
    docxOf(paragraph([run("12", `${look}<w:rtl/>`), run("word", look), run("מילה", look)])),
  );
  const looks = [...paragraphs()[0]!.children].map((each) => {
    const { fontFamily, fontSize, fontWeight } = styleOf(each);
    // Cuts off fallback fonts; "David" and "Arial" both have five letters.
    return [fontFamily.slice(0, 5), fontSize, fontWeight].join(" ");
  });
  expect(looks).toEqual(["David 24px 400", "Arial 16px 700", "David 24px 400"]);
  // The offsets follow "12" and "word", two and four characters, and so cover the four letters of
  // the Hebrew word. Its new font must go to the `cs` attribute, or it would have no effect on
  // this text.
  select([0, 6], [0, 10]);
  await choose("Font", "Georgia");
  await expect.poll(() => markupOf(document)).toMatch(/cs="Georgia".*>מילה</);
});

test("neighbours with the same borders share one box", async () => {
  const line = (side: string) => `<w:${side} w:val="single" w:sz="4" w:space="1"/>`;
  const boxed = (text: string, more = "") =>
    paragraph(text, `<w:pBdr>${line("top")}${line("bottom")}</w:pBdr>${more}`);
  // "a" and "b" match and share a box, so "a" draws the top line and "b" the bottom one. The
  // indent of "c" makes its box a different one, with both lines, although its borders are the
  // same.
  const { paragraphs } = await mountEditor(
    docxOf([boxed("a"), boxed("b"), boxed("c", '<w:ind w:left="720"/>'), paragraph("d")]),
  );
  const lines = paragraphs()
    .map(styleOf)
    .map(({ borderTopWidth, borderBottomWidth }) => [borderTopWidth, borderBottomWidth].join(" "));
  expect(lines).toEqual(["1px 0px", "0px 1px", "1px 1px", "0px 0px"]);
});

test("a picture is cropped and turned", async () => {
  // The crop is in thousandths of a percent, so 10000 is 10%, and the turn in 60000ths of a
  // degree, so 5400000 is 90 degrees. `$&` puts the matched closing tag back after the inserted
  // markup.
  const changed = picture(100, 50)
    .replace("</pic:blipFill>", '<a:srcRect l="10000" b="25000"/>$&')
    .replace("</pic:pic>", '<pic:spPr><a:xfrm rot="5400000"/></pic:spPr>$&');
  const { root } = await mountEditor(docxOf(paragraph([changed])));
  const image = root.querySelector("img[src]")!;
  // The order of `inset` is top, right, bottom, left.
  expect(styleOf(image).getPropertyValue("object-view-box")).toBe("inset(0% 0% 25% 10%)");
  const { width, height } = image.getBoundingClientRect();
  // 100 by 50 points are 133 by 67 pixels, and the quarter turn swaps the two.
  expect([width, height].map(Math.round)).toEqual([67, 133]);
  // The line has to make room for the height after the turn, not for the 67 pixels before it.
  expect(image.closest("p")!.getBoundingClientRect().height).toBeGreaterThanOrEqual(133);
});

test.each([
  ["text", paragraph("The choir sings at the concert. ".repeat(60))],
  ["a table", table([["Mon", "Tue"]]).replace("<w:tblPr/>", FULL_WIDTH)],
])("%s beside a picture stays where it is when the caret gets into it", async (_, block) => {
  // Turns the inline picture into one that floats at the right margin with text around it.
  const beside = picture(200, 100)
    .replace(
      "<wp:inline>",
      '<wp:anchor><wp:positionH relativeFrom="margin"><wp:align>right</wp:align></wp:positionH><wp:wrapSquare/>',
    )
    .replace("</wp:inline>", "</wp:anchor>");
  const { paragraphs, root, select } = await mountEditor(
    docxOf([paragraph([beside, "News"]), block, paragraph("End")]),
  );
  const places = () =>
    paragraphs().map((each) => {
      const { x, y, width, height } = each.getBoundingClientRect();
      return { x, y, width, height };
    });
  const before = places();
  const { bottom } = root.querySelector('[alt="Picture"]')!.getBoundingClientRect();
  // Makes sure that the block does begin beside the picture; below it, the comparison of places
  // would prove nothing.
  expect(before[1]!.y).toBeLessThan(bottom);
  select([1, 1]);
  const hasCaret = () => root.querySelector(".has-caret")?.contains(paragraphs()[1]!);
  // Waits until the caret has been marked around the block, since places measured earlier could
  // match without the change having happened.
  await expect.poll(hasCaret).toBe(true);
  expect(places()).toEqual(before);
});

test("a photo is turned as the file says, and not as its camera noted", async () => {
  const parts = unzipSync(docxOf(paragraph([picture()])));
  // Takes the place of the fixture's picture under the same name, so the relationships needn't
  // change.
  parts["word/media/pixel.png"] = await (await turnedPhoto()).bytes();
  const { root } = await mountEditor(zipOf(parts));
  const image = root.querySelector<HTMLImageElement>("img[src]")!;
  // The size in pixels is known only once the image has loaded.
  await image.decode();
  // Without the size that the file states, it has that of its pixels as they are shown.
  image.removeAttribute("style");
  expect([image.width, image.height]).toEqual([40, 20]);
});

test("an amount that fills its column between two lines isn't broken, also at a small zoom", async () => {
  const pen = new OffscreenCanvas(1, 1).getContext("2d")!;
  pen.font = "16px Arial";
  const margin = 28;
  // Makes the column just wide enough: the measured text and one pixel for the line, times 15 for
  // twips, and the margins on both sides. The 16px pen matches the run's 24 half-points.
  const column = Math.ceil((pen.measureText("£144.00").width + 1) * 15) + 2 * margin;
  const lined = `<w:tblPr><w:tblBorders><w:insideV w:val="single"/></w:tblBorders><w:tblCellMar>
    <w:left w:w="${margin}"/><w:right w:w="${margin}"/></w:tblCellMar></w:tblPr>`;
  const amount = paragraph([run("£144.00", '<w:rFonts w:ascii="Arial"/><w:sz w:val="24"/>')]);
  const { root } = await mountEditor(
    docxOf(
      table([["", amount, ""]])
        .replace("<w:tblPr/>", lined)
        .replaceAll("2000", `${column}`),
    ),
    "edit",
    600,
  );
  // An inline element has a rectangle for each line that it stands on, so one means that the
  // amount isn't broken.
  expect(root.querySelectorAll("td")[1]!.querySelector("span")!.getClientRects()).toHaveLength(1);
});

test("right-to-left tables and contents run from the right, and cells can hold vertical text", async () => {
  const { root, paragraphs } = await mountEditor(
    docxOf([
      table([["first", "second"]]).replace(
        "<w:tblPr/>",
        '<w:tblPr><w:bidiVisual/><w:tblBorders><w:left w:val="single"/></w:tblBorders></w:tblPr>',
      ),
      paragraph(
        ["פרק", TAB, "12"],
        '<w:bidi/><w:tabs><w:tab w:val="right" w:leader="dot" w:pos="6000"/></w:tabs>',
      ),
      table([
        [`<w:tcPr><w:textDirection w:val="btLr"/></w:tcPr>${paragraph("A long line of text")}`],
      ]),
    ]),
  );
  const [first, second, upright] = [...root.querySelectorAll("td")];
  const { left, right } = first!.getBoundingClientRect();
  // `w:bidiVisual` puts the first cell at the right, and the table's `w:left` border is then drawn
  // on the right side too.
  expect(second!.getBoundingClientRect().left).toBeLessThan(left);
  expect(styleOf(first)).toMatchObject({ borderRightStyle: "solid", borderLeftStyle: "none" });
  // A precision of -1 allows a difference of less than 5 pixels.
  expect(right).toBeCloseTo(paragraphs()[2]!.getBoundingClientRect().right, -1);
  const line = paragraphs()[2]!;
  // The same measure as for left-to-right contents, but from the right edge: the stop at 6000
  // twips is 400 pixels away from it.
  await expect
    .poll(
      () =>
        line.getBoundingClientRect().right - line.lastElementChild!.getBoundingClientRect().left,
    )
    .toBeCloseTo(400, 0);
  const text = upright!.querySelector("p")!.getBoundingClientRect();
  // The text is long and runs upwards, so its box is higher than it is wide. Horizontal text on
  // one line would be the other way round.
  expect(text.height).toBeGreaterThan(text.width);
});

test("a long table is drawn in parts, which no merged cell crosses", async () => {
  const merged = (kind: string) => `<w:tcPr><w:vMerge${kind}/></w:tcPr>${paragraph("x")}`;
  // Every seventh row begins a merged cell and the rows between continue it, so a part may begin
  // only at a multiple of 7.
  const rows = Array.from({ length: 1200 }, (_, row) => [
    merged(row % 7 === 0 ? ' w:val="restart"' : ""),
    `${row}`,
  ]);
  // Without widths in the file, the parts could each size their columns by their own content. The
  // left edges of the second column show that they agree.
  const withoutWidths = table(rows).replace(/ w:w="2000"/g, "");
  const { root, paragraphs } = await mountEditor(docxOf([withoutWidths, paragraph("end")]));
  const parts = [...root.querySelectorAll("table")];
  expect(parts.length).toBeGreaterThan(1);
  const edges = parts.map(({ rows }) => rows[0]!.cells[1]!.getBoundingClientRect().left);
  expect(new Set(edges).size).toBe(1);
  // A part that began inside a merged cell would lack the cell that spans, and with it the first
  // column of that row.
  for (const { rows } of parts) expect(rows[0]!.cells[0]!.rowSpan).toBeGreaterThan(1);
  // No row is lost or repeated where the table is divided.
  expect(parts.reduce((sum, { rows }) => sum + rows.length, 0)).toBe(1200);
  expect(paragraphs().at(-2)!.textContent).toBe("1199");
});

test("pictures and text boxes are drawn; a linked picture is a labelled box and is not fetched", async () => {
  const files = partsOf(docxOf(paragraph([picture(), textBox("Boxed")])));
  // Points the picture's relationship to an address outside the package, so there are no bytes to
  // draw it from.
  const links = files["word/_rels/document.xml.rels"]!.replace(
    '"media/pixel.png"',
    '"https://example.org/a.png" TargetMode="External"',
  );
  const { root } = await mountEditor(zipOf({ ...files, "word/_rels/document.xml.rels": links }));
  expect(
    [...root.querySelectorAll(".labelled-box, .text-box")].map(({ textContent }) => textContent),
  ).toEqual(["Picture", "Boxed"]);
  // The address must not appear in any attribute either, as an `src` would make the browser fetch
  // it.
  expect(root.innerHTML).not.toContain("example.org");
});

test("screen readers tell of each picture, also when the document doesn't describe it", async () => {
  // Adds a description to the second picture. The first has none and still needs a text, which is
  // "Picture".
  const described = picture().replace("<wp:docPr", '$& descr="Plan"');
  const { root } = await mountEditor(docxOf(paragraph([picture(), described])));
  const pictures = [...root.querySelectorAll<HTMLImageElement>("img[src]")];
  expect(pictures.map(({ alt }) => alt)).toEqual(["Picture", "Plan"]);
});

test("the name of what can't be drawn is easily read, also in a header, whose text is pale", async () => {
  const section = '<w:sectPr><w:headerReference w:type="default" r:id="header"/></w:sectPr>';
  // The header has no picture of this id.
  const header = paragraph([picture()]);
  const { root } = await mountEditor(docxOf([paragraph("one"), section], { header }));
  // Checked first, because without the box there would be no text whose contrast could fail.
  expect(root.querySelector("header .labelled-box")?.textContent).toBe("Picture");
  const { violations } = await axe.run(root.host, { runOnly: ["color-contrast"] });
  // Lists the markup of the elements that fail, so that the test's message names them.
  expect(violations.flatMap(({ nodes }) => nodes.map(({ html }) => html))).toEqual([]);
});

test("a picture's address doesn't hold its bytes, which would take seconds for photos", async () => {
  const { root } = await mountEditor(docxOf(paragraph([picture()])));
  const image = root.querySelector<HTMLImageElement>("img[src]")!;
  // Rejects if the address leads to no image, so the check below isn't met by a mere prefix.
  await image.decode();
  expect(image.src).toMatch(/^blob:/);
});

test("the first page is drawn with its picture, and without what follows it", async () => {
  // The cover ends a section of its own, which puts "Later" on the next sheet.
  const cover = paragraph(picture(72, 36), "<w:sectPr/>");
  const canvas = await drawFirstPage(docxOf([cover, paragraph("Later")]), 264);
  // Letter paper, 8.5 by 11 inches, at 48 pixels to the inch.
  expect(canvas).toMatchObject({ width: 408, height: 528 });
  const { data } = canvas.getContext("2d")!.getImageData(0, 0, 408, 528);
  // Reads the four bytes of a pixel as one number. Opaque white has all bits set, whatever the
  // byte order, so the rest is what has been drawn.
  const inked = new Uint32Array(data.buffer).filter((pixel) => pixel !== 0xffffffff);
  // The picture is an inch wide and half an inch high, at 48 pixels to the inch.
  expect(inked.length).toBeGreaterThanOrEqual(48 * 24);
  // One more pixel each way allows for blended edges. Text drawn from a later page would add to
  // the count as well.
  expect(inked.length).toBeLessThanOrEqual(49 * 25);
});
