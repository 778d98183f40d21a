/*
 * Exercises import and export from end to end: documents are built in memory as Markdown, DOCX,
 * ODT or RTF, opened under a file name whose extension picks the reader, and compared after one or
 * more trips through another format. Two kinds of test alternate. Round trips check that what the
 * engine writes is read back with the same outline, while sources written by hand imitate the
 * markup of other programs. Results are mostly compared as a list of paragraph texts or as
 * Markdown, and the DOCX markup is looked at where neither of these shows the detail. The
 * remaining tests check refusals: lossy imports, pending changes and files that are not what their
 * name says.
 */
import { unzipSync } from "fflate";
import { expect, test } from "vitest";
import { createDocumentSystem } from "../document/system.ts";
import {
  decideAll,
  edit,
  markupOf,
  open,
  openFixture,
  paragraphAt,
  read,
  reopened,
  textsOf,
} from "../testing/documents.ts";
import {
  docxOf,
  field,
  listItem,
  NUMBERING,
  note,
  noteReference,
  PIXEL_PNG,
  paragraph,
  partsOf,
  run,
  table,
  textBox,
  zipOf,
} from "../testing/docx-fixture.ts";

const bytesOf = (text: string) => new TextEncoder().encode(text);
/**
 * Markdown serves as the compact form for comparisons, because one string shows headings, lists,
 * emphasis, links and tables together. It goes through the ordinary export, so it throws for a
 * document with pending changes or one whose Markdown import was lossy.
 */
const markdownOf = async (document: Awaited<ReturnType<typeof open>>) =>
  new TextDecoder().decode(await document.export({ format: "markdown" }));

/**
 * Holds the awkward cases on purpose: braces, which are syntax in RTF, two spaces in a row,
 * letters outside ASCII, an emoji beyond 16 bits, a hard line break, and a list that starts at 3
 * and goes on to 4 after a nested bullet.
 */
const MARKDOWN = `# Terms & {braces}

Plain, **bold**, *italic* and ~~struck~~ text:  café 😀\\
on two lines.

3. Third
   - Nested
4. Fourth

| Item | Price |
| - | - |
| Bolts | **10** |

End
`;

test.each(["rtf", "odt", "markdown"] as const)(
  "%s keeps the outline, and a file that the engine wrote can be saved again",
  async (format) => {
    // The first export turns the Markdown into the format under test; the file opened next is
    // therefore one that the engine wrote itself.
    const bytes = await (await open(bytesOf(MARKDOWN), "a.md")).export({ format });
    const document = await open(bytes, `a.${format}`);
    expect(await markdownOf(document)).toBe(MARKDOWN);
    // The second export would be refused if the import had been marked as lossy, so this also
    // proves that the engine's own file was recognised as whole. The edit makes sure that the new
    // text is written and not the old bytes.
    await edit(document, (draft) => draft.replaceText("Bolts", "Nuts"));
    expect(await textsOf(await open(await document.export({ format }), `a.${format}`))).toContain(
      "Nuts",
    );
  },
);

test.each(["rtf", "odt", "markdown"] as const)(
  "%s keeps the numbers of clauses",
  async (format) => {
    // The numbers are expected as part of the text after the trip: the item one level down comes
    // back as "1.1. It is due.", while the bullet has no number to keep and comes back as bare
    // text.
    const clauses = [listItem("Rent"), listItem("It is due.", 1, 1), listItem("Bullet", 2)];
    const bytes = await (await open(docxOf(clauses, { numbering: NUMBERING }))).export({ format });
    const texts = await textsOf(await open(bytes, `a.${format}`));
    expect(texts).toEqual(["1. Rent", "1.1. It is due.", "Bullet"]);
  },
);

test.each(["rtf", "odt", "markdown"] as const)(
  "%s has the notes at its end, with numbers that join no amounts",
  async (format) => {
    // Note 3 is referred to before note 2, so it has to become number 1: numbers follow the order
    // of the references and not the ids or the order in the notes part.
    const body = [
      paragraph(["Pay 20", noteReference(3), " now."]),
      paragraph(["Sign", noteReference(2), "."]),
    ];
    // One note starts with a space and the other with a figure. The raised sign keeps the second
    // readable: "¹5.00" can't be taken for 15.00, just as "20¹" can't be taken for 201.
    const footnotes = note(2, " In ink.") + note(3, "5.00 in cash.");
    const bytes = await (await open(docxOf(body, { footnotes }))).export({ format });
    expect(await markdownOf(await open(bytes, `a.${format}`))).toBe(
      ["Pay 20¹ now.", "Sign².", "¹5.00 in cash.", "² In ink.\n"].join("\n\n"),
    );
  },
);

test.each(["rtf", "odt", "markdown"] as const)(
  "%s has links that lead somewhere, and can be saved again with them",
  async (format) => {
    const link = (address: string, text: string | string[]) =>
      field(` HYPERLINK "${address}" `, text);
    // Covers a web address with parentheses and an escaped ampersand, a mail address that equals
    // its text, two schemes that must lose their link but keep their words, and a reference to a
    // bookmark whose name has a space, braces and a letter outside ASCII.
    const body = [
      paragraph([
        "See ",
        link("https://a.example/(list)?a=b&amp;c=d", [run("our ", "<w:b/>"), "list "]),
        link("mailto:ann@a.example", "ann@a.example"),
        ".",
      ]),
      paragraph([link("javascript:alert(1)", "Not"), link("file:///etc/passwd", " this")]),
      paragraph([`<w:bookmarkStart w:id="1" w:name="Straße {1}"/>`, "Rent", noteReference(2)]),
      paragraph(["Clause ", field(' REF "Straße {1}" \\h ', "Rent"), " holds."]),
    ];
    const document = await open(docxOf(body, { footnotes: note(2, " In cash.") }));
    const bytes = await document.export({ format });
    const copy = await open(bytes, `a.${format}`);
    expect(await markdownOf(copy)).toBe(
      [
        "See [**our** list](https://a.example/\\(list\\)?a=b&c=d) <ann@a.example>.",
        "Not this",
        "Rent¹",
        "Clause Rent holds.",
        "¹ In cash.\n",
      ].join("\n\n"),
    );
    // A second export has to give the same bytes. The import relies on this, since it compares a
    // rewritten file with its source to find out whether content was lost.
    expect(await copy.export({ format })).toEqual(bytes);
    const markup = await markupOf(copy);
    // Pairs the text of a link with the text at the place it leads to, because the names
    // themselves may change on the way. The entry "1" is the note reference leading to its note,
    // and "Rent" is the cross-reference leading to its clause. The Markdown copy holds these as
    // plain text, hence the empty list.
    const places = [...markup.matchAll(/<bookmarkStart[^>]* name="(\w+)".*?<t>(.*?)</g)];
    const links = [...markup.matchAll(/<hyperlink anchor="(\w+)".*?<t>(.*?)</g)];
    const found = links.map(([, name, text]) => [text, places.find((at) => at[1] === name)?.[2]]);
    expect(found).toEqual(
      format === "markdown"
        ? []
        : [
            ["1", "1"],
            ["Rent", "Rent"],
          ],
    );
  },
);

test.each(["rtf", "odt", "markdown"] as const)(
  "%s keeps the columns of a table with merged cells",
  async (format) => {
    // "Total" spans two columns, so Markdown needs an empty cell after it to keep 12 under
    // "Price". The last row skips two grid columns, which must put "VAT" in the third column
    // instead of the first.
    const merged = `<w:tcPr><w:gridSpan w:val="2"/></w:tcPr>${paragraph("Total")}`;
    const rows = table([["Item", "Quantity", "Price"], [merged, "12"], ["VAT"]], {
      2: '<w:gridBefore w:val="2"/>',
    });
    const bytes = await (await open(docxOf(rows))).export({ format });
    expect(await markdownOf(await open(bytes, `a.${format}`))).toBe(
      "| Item | Quantity | Price |\n| - | - | - |\n| Total | | 12 |\n| | | VAT |\n",
    );
  },
);

test.each([
  ["rtf", "10<b>6</b> units, H<i>2</i>O, 1<b>st</b>"],
  ["odt", "10<b>6</b> units, H<i>2</i>O, 1<b>st</b>"],
  ["markdown", "10⁶ units, H₂O, 1st"],
] as const)("%s keeps raised and lowered figures apart from others", async (format, expected) => {
  // Takes "sub" or "super" and completes it to the value that the attribute needs.
  const at = (height: string, text: string) => run(text, `<w:vertAlign w:val="${height}script"/>`);
  // This run is raised by its position and a smaller size, without a vertAlign, and still has to
  // count as superscript. Otherwise 10⁶ would turn into 106.
  const moved = run("6", '<w:position w:val="9"/><w:sz w:val="19"/>');
  const body = ["10", moved, " units, H", at("sub", "2"), "O, 1", at("super", "st")];
  const bytes = await (await open(docxOf(paragraph(body)))).export({ format });
  const markup = await markupOf(await open(bytes, `a.${format}`));
  // Marks raised text with b and lowered text with i, then strips the other tags. The first two
  // patterns consume the "<" of the closing tag, so the replacements put it back; without it the
  // last pattern would leave "/t>" in the text.
  const shown = markup
    .replace(/<vertAlign val="superscript"\/><\/rPr><t>(.*?)</g, "<b>$1</b><")
    .replace(/<vertAlign val="subscript"\/><\/rPr><t>(.*?)</g, "<i>$1</i><")
    .replace(/<(?!\/?[bi]>)[^>]*>/g, "");
  expect(shown).toBe(expected);
});

test("signs, Greek letters and boxes to tick from symbol fonts are read as such", async () => {
  const symbols = { Symbol: "F062 B3 F06D 2022", Wingdings: "F06D", "Wingdings 2": "F0A3 F052" };
  const runs = Object.entries(symbols).flatMap(([font, codes]) =>
    codes.split(" ").map((code) => `<w:r><w:sym w:font="${font}" w:char="${code}"/></w:r>`),
  );
  expect(await textsOf(await open(docxOf(paragraph(runs))))).toEqual(["β≥µ•\uf06d☐☑"]);
});

test("copies have the signs that a letterhead takes from a symbol font", async () => {
  // The two signs arrive by different routes: the telephone as a symbol element that names its
  // font, the envelope as ordinary text in a run that is set in the symbol font. Both must end as
  // Unicode signs.
  const phone = '<w:r><w:sym w:font="Wingdings" w:char="F028"/></w:r>';
  const letter = run("\uf02a", '<w:rFonts w:ascii="Wingdings" w:hAnsi="Wingdings"/>');
  const document = await open(docxOf(paragraph([phone, " 555 0183 ", letter, " 79102 Freiburg"])));
  expect(await markdownOf(document)).toBe("☎ 555 0183 ✉ 79102 Freiburg\n");
});

test("a Markdown copy has no codes for the spaces around words", async () => {
  // Spaces at the edge of an emphasised run have to move outside its marks, since "**now **" is
  // not emphasis in Markdown. Spaces at the ends of a paragraph, a line or a cell are dropped, and
  // the paragraph that holds nothing but spaces leaves no trace.
  const document = await open(
    docxOf([
      paragraph([
        " Pay ",
        run("now ", "<w:b/>"),
        run(" or", "<w:b/><w:i/>"),
        run("  later ", "<w:i/>"),
        " ",
      ]),
      paragraph([run(" ", "<w:b/>"), " "]),
      paragraph([
        run("甲方：", "<w:b/>"),
        "北京",
        "<w:r><w:br/></w:r>",
        " un",
        run("(der)", "<w:i/>"),
        "line",
      ]),
      table([[" a ", run("b ", "<w:b/>")]].map((row) => row.map((cell) => paragraph(cell)))),
    ]),
  );
  // Punctuation moves out of the emphasis too: a closing "**" between "：" and a letter would not
  // end the bold text, so the colon stands behind the marks, and "(der)" within a word becomes
  // "(*der*)". Italic inside bold is written with underscores, which keeps the two kinds of marks
  // apart.
  expect(await markdownOf(document)).toBe(
    "Pay **now  _or_**  *later*\n\n**甲方**：北京\\\nun(*der*)line\n\n| a | **b** |\n| - | - |\n",
  );
});

test("a long Markdown report with lists and a footnote keeps its outline", async () => {
  // A thousand sections stand between the reference and the definition of the footnote, so the
  // reader has to resolve the note across the whole report without disturbing the lists.
  const clauses = "## Clause\n\n- One\n- Two\n\n".repeat(1000);
  const report = await open(bytesOf(`Terms[^1]\n\n${clauses}[^1]: Note\n`), "a.md");
  expect((await textsOf(report)).slice(1, 4)).toEqual(["Clause", "One", "Two"]);
});

test("the style of a numbered heading in an ODT file names its list, as other programs need", async () => {
  const document = await open(bytesOf("1. # Term\n\nA year.\n\n2. # Rent\n"), "a.md");
  const parts = unzipSync(await document.export({ format: "odt" }));
  const content = new TextDecoder().decode(parts["content.xml"]);
  // Takes the style of the first heading and the style of the first list in the file. The
  // destructuring throws if either is absent, so the test can't pass without comparing them.
  const [name] = /(?<=<text:h text:style-name=")[^"]+/.exec(content)!;
  const [, list] = /<text:list text:style-name="([^"]+)"/.exec(content)!;
  expect(content).toMatch(
    new RegExp(`<style:style style:name="${name}"[^>]* style:list-style-name="${list}"`),
  );
});

const ODT_NAMES =
  'xmlns:office="urn:oasis:names:tc:opendocument:xmlns:office:1.0" xmlns:style="urn:oasis:names:tc:opendocument:xmlns:style:1.0" xmlns:text="urn:oasis:names:tc:opendocument:xmlns:text:1.0" xmlns:draw="urn:oasis:names:tc:opendocument:xmlns:drawing:1.0"';

/**
 * Builds the least that an ODT file needs for these tests. Automatic styles go into content.xml
 * beside the text, whereas the styles in the last argument go into styles.xml, where the outline
 * numbering of headings belongs.
 */
const odtOf = (automaticStyles: string, text: string, styles = "") =>
  zipOf({
    "content.xml": `<office:document-content ${ODT_NAMES}><office:automatic-styles>${automaticStyles}</office:automatic-styles><office:body><office:text>${text}</office:text></office:body></office:document-content>`,
    "styles.xml": `<office:document-styles ${ODT_NAMES}><office:styles>${styles}</office:styles></office:document-styles>`,
  });

test("the clauses of another program's ODT file keep their numbers", async () => {
  // The index gives the level: level 1 shows "Article I", level 2 shows two levels as in "I.01",
  // and level 3 starts at 3 and so opens with "(c)". The prefix "Article " belongs to level 1
  // alone and must not reappear in "I.01".
  const levels = [
    'style:num-format="I" style:num-prefix="Article "',
    'style:num-format="01, 02, 03, ..." text:display-levels="2"',
    'style:num-format="a" style:num-prefix="(" style:num-suffix=")" text:start-value="3"',
  ].map((format, index) => `<text:list-level-style-number text:level="${index + 1}" ${format}/>`);
  // An item without text gets no paragraph of its own, just the list inside it. That is how a
  // continued list reaches its second level without using up a number of the first.
  const item = (text: string, ...inner: string[]) =>
    `<text:list-item>${text && `<text:p>${text}</text:p>`}${inner.length > 0 ? `<text:list>${inner.join("")}</text:list>` : ""}</text:list-item>`;
  const list = (attribute: string, ...items: string[]) =>
    `<text:list text:style-name="L" ${attribute}>${items.join("")}</text:list>`;
  // The second list continues the first, so "Late" becomes I.03 and "Term" becomes Article II. The
  // third has no such attribute and starts again at I. The replace touches the first ">" alone,
  // which ends the opening tag of the item, and the other style then shows the second position as
  // "B".
  const bytes = odtOf(
    `<text:list-style style:name="L">${levels.join("")}</text:list-style><text:list-style style:name="Own"><text:list-level-style-number text:level="1" style:num-format="A"/></text:list-style>`,
    list('xml:id="l"', item("Rent", item("Amount", item("Base"), item("Extra")), item("Date"))) +
      "<text:p>Between</text:p>" +
      list('text:continue-list="l"', item("", item("Late")), item("Term")) +
      list("", item("One"), item("Two").replace(">", ' text:style-override="Own">')),
  );
  expect(await textsOf(await open(bytes, "a.odt"))).toEqual([
    "Article I Rent",
    "I.01 Amount",
    "(c) Base",
    "(d) Extra",
    "I.02 Date",
    "Between",
    "I.03 Late",
    "Article II Term",
    "Article I One",
    "B Two",
  ]);
});

test("the numbered headings of another program's ODT file keep their numbers", async () => {
  const heading = (text: string, level: number, attribute = "") =>
    `<text:h text:outline-level="${level}" ${attribute}>${text}</text:h>`;
  // "Preamble" is without a number through its style and "Summary" through its mark as a list
  // header. Neither may advance the count, so "Duties" is 2 and not 4. The third level shows no
  // number at all.
  const bytes = odtOf(
    '<style:style style:name="Plain" style:family="paragraph" style:list-style-name=""/>',
    heading("Scope", 1) +
      heading("Goods", 2) +
      heading("Small print", 3) +
      heading("Preamble", 1, 'text:style-name="Plain"') +
      heading("Summary", 1, 'text:is-list-header="true"') +
      heading("Duties", 1),
    `<text:outline-style>
      <text:outline-level-style text:level="1" style:num-format="1"/>
      <text:outline-level-style text:level="2" style:num-format="1" text:display-levels="2"/>
      <text:outline-level-style text:level="3" style:num-format=""/>
    </text:outline-style>`,
  );
  expect(await textsOf(await open(bytes, "a.odt"))).toEqual([
    "1 Scope",
    "1.1 Goods",
    "Small print",
    "Preamble",
    "Summary",
    "2 Duties",
  ]);
});

test("undecided changes of another program's ODT file can be decided on", async () => {
  // A region describes a change apart from the text: a deletion carries the removed content here,
  // while an insertion is marked by a start and an end in the text. The "Why" paragraph is a
  // remark on the change and must not turn up in the document.
  const region = (id: string, type: string, content = "") =>
    `<text:changed-region text:id="${id}"><text:${type}><office:change-info><dc:creator>Ann</dc:creator><dc:date>2026-12-31T09:00:00</dc:date><text:p>Why</text:p></office:change-info>${content}</text:${type}></text:changed-region>`;
  // The insertion runs across a paragraph end, the deletion "a" touches its start, and the
  // deletion "c" brings back a paragraph break with a list item. Two marks in the text refer to
  // "c", yet its words are expected back once.
  const bytes = odtOf(
    "",
    `<text:tracked-changes>${region("a", "deletion", "<text:p>one <text:s/>day</text:p>")}${region("b", "insertion")}${region("c", "deletion", "<text:p/><text:list><text:list-item><text:p>Two references.</text:p></text:list-item></text:list>")}</text:tracked-changes>
    <text:p>Within <text:change text:change-id="a"/><text:change-start text:change-id="b"/>an hour.</text:p><text:p>Call 999.<text:change-end text:change-id="b"/> Always.<text:change text:change-id="c"/><text:change text:change-id="c"/></text:p>`,
  );
  // Opens the file afresh for both decisions, so that the second doesn't start from a document in
  // which the first has settled everything. PDF stands for the formats that are refused until
  // then.
  const decided = async (decision: "accept" | "reject") => {
    const document = await open(bytes, "a.odt");
    await expect(document.export({ format: "pdf" })).rejects.toThrow(
      "tracked changes are pending; accept or reject them first, in a DOCX copy",
    );
    await decideAll(document, decision, "Ann");
    return textsOf(await reopened(document));
  };
  expect(await decided("accept")).toEqual(["Within an hour.", "Call 999. Always."]);
  expect(await decided("reject")).toEqual(["Within one  day", " Always.\nTwo references."]);
});

test("bullets below numbers that are kept as text stay bullets", async () => {
  const item = (level: number, label: string, text: string) =>
    `\\pard\\ls1\\ilvl${level} {\\listtext ${label}\\tab}${text}\\par`;
  // The label "1)" is kept as text, and the Markdown writer escapes it so that it won't be read as
  // a list again. The item below it has lost its numbered parent but must remain a bullet, now at
  // the outermost level.
  const bytes = bytesOf(`{\\rtf1 ${item(0, "1)", "Bring")}${item(1, "\\bullet", "passport")}}`);
  expect(await markdownOf(await open(bytes, "a.rtf"))).toBe("1\\) Bring\n\n- passport\n");
});

test("RTF text is decoded by the character set of its font", async () => {
  // The fonts share a name and differ in their character set alone, so the decoder can't go by the
  // name: byte E0 gives "а" in font 0, B3 gives "ł" in font 1, and font 2 takes two bytes for a
  // sign.
  const fonts = [204, 238, 128].map((set, index) => `{\\f${index}\\fcharset${set} Arial;}`);
  // In "\'83A" the second byte of the sign is the plain letter A, so bytes must be gathered before
  // they are decoded. The end of the group brings font 0 back for "\'e0", and \plain returns to
  // the default font, which makes the last byte "Д" again.
  const text =
    "\\f0 \\'c4\\'e0\\par{\\f1 Pe\\'b3ny}\\'e0\\par\\f2 \\'83A\\'83C\\par End.\\sect\\plain \\'c4";
  const bytes = bytesOf(`{\\rtf1\\ansi\\deff0{\\fonttbl${fonts.join("")}}${text}}`);
  expect(await textsOf(await open(bytes, "a.rtf"))).toEqual(["Да", "Pełnyа", "アイ", "End.", "Д"]);
});

test("the text of frames follows the paragraph that holds them", async () => {
  // The words sit in a destination that readers may skip if they don't know it, between shape
  // properties and a substitute result, neither of which is text of the document. The group in
  // "{Smi}th" must not split the word.
  const shape =
    "{\\shp{\\*\\shpinst\\shpleft1{\\sp{\\sn a}{\\sv 1}}{\\shptxt\\pard {Ann}\\par {Smi}th}}{\\shprslt x}}";
  const rtf = bytesOf(`{\\rtf1 \\pard\\b Signed ${shape}here\\par After}`);
  const frame = `<draw:frame><draw:text-box><text:p>Ann</text:p><text:p>Smith</text:p></draw:text-box></draw:frame>`;
  const odt = odtOf("", `<text:p>Signed ${frame}here</text:p><text:p>After</text:p>`);
  // Both formats share one expectation: the words around the frame join to "Signed here", and the
  // paragraphs of the frame come after that paragraph instead of breaking it in two.
  const texts = ["Signed here", "Ann", "Smith", "After"];
  expect(await textsOf(await open(rtf, "a.rtf"))).toEqual(texts);
  expect(await textsOf(await open(odt, "a.odt"))).toEqual(texts);
});

test("the notes of another program's ODT and RTF files stand at their end, with their numbers", async () => {
  const inOdt = (id: string, number: string, text: string, kind = "footnote") =>
    `<text:note text:id="${id}" text:note-class="${kind}"><text:note-citation>${number}</text:note-citation><text:note-body><text:p>${text}</text:p><text:p>More.</text:p></text:note-body></text:note>`;
  const odt = odtOf(
    "",
    `<text:p>Pay 20${inOdt("Ftn0", "1", "5.00 in cash.")} now${inOdt("e", "i", " To Ann.", "endnote")}.</text:p><text:p>Sign${inOdt("f", "2", "In ink.")}.</text:p>`,
  );
  const inRtf = (text: string, kind = "") =>
    `{\\super\\chftn{\\*\\footnote${kind} \\chftn\\pard\\plain ${text}\\par More.}}`;
  // The note in the header must neither appear nor take a number, or "5.00 in cash." would not be
  // note 1. \ftnalt turns a footnote into an endnote, and \aftnnrlc numbers endnotes with small
  // Roman numerals.
  const rtf = bytesOf(
    `{\\rtf1\\aftnnrlc{\\header Letterhead{\\footnote no}} Pay 20${inRtf("5.00 in cash.")} now${inRtf(" To Ann.", "\\ftnalt")}.\\par Sign${inRtf("In ink.")}.\\par}`,
  );
  const footnotes = ["¹ 5.00 in cash.", "More.", "² In ink.", "More."];
  // Endnotes follow the footnotes, even though the reference "i" comes before the reference "2" in
  // the text. The "i" appears as a normal letter in Markdown, whereas the figures have raised
  // signs.
  const expected = ["Pay 20¹ nowi.", "Sign².", ...footnotes, "i To Ann.", "More.\n"].join("\n\n");
  expect(await markdownOf(await open(odt, "a.odt"))).toBe(expected);
  expect(await markdownOf(await open(rtf, "a.rtf"))).toBe(expected);
});

test("the clauses of another program's RTF file keep their numbers", async () => {
  // The label stands in the file as ready text in front of the item. No list definition is given
  // here, so "Annex A" can come from this text alone; the tab after it is expected as a space.
  const item = (label: string, text: string) =>
    `\\pard\\ls1 {\\listtext ${label}\\tab}${text}\\par`;
  const bytes = bytesOf(`{\\rtf1 ${item("Annex A", "Plans")}${item("Annex B", "Keys")}}`);
  expect(await textsOf(await open(bytes, "a.rtf"))).toEqual(["Annex A Plans", "Annex B Keys"]);
});

/**
 * Uses other prefixes than usual, so elements have to be recognised by their namespace. It has no
 * styles part, which the reader must cope with, and the note and the ruby guide are content that
 * the import drops.
 */
const ODT = zipOf({
  "content.xml":
    '<o:document-content xmlns:o="urn:oasis:names:tc:opendocument:xmlns:office:1.0" xmlns:t="urn:oasis:names:tc:opendocument:xmlns:text:1.0"><o:body><o:text><t:section><t:p>a<t:s t:c="2"/>b<t:note><t:p>note</t:p></t:note><t:ruby><t:ruby-base>c</t:ruby-base><t:ruby-text>guide</t:ruby-text></t:ruby></t:p></t:section></o:text></o:body></o:document-content>',
});

test.each([
  ["markdown", bytesOf("See ![the site](a.png)\n"), ["See the site"]],
  [
    "rtf",
    bytesOf(
      "{\\rtf1\\ansicpg1251{\\fonttbl{\\f0 Arial;}}{\\*\\x y}\\'e4\\u1072\\'e0{\\footnote n}\\par\\pard b}",
    ),
    ["да", "b", "n"],
  ],
  ["odt", ODT, ["a  bc"]],
] as const)(
  "a %s file that the import simplified is never written back, also after loading",
  async (format, bytes, texts) => {
    const document = await open(bytes, `a.${format}`);
    expect(await textsOf(document)).toEqual(texts);
    // The second document has been saved and loaded again, which shows that the mark of a lossy
    // import is stored with the document and doesn't get lost with the session.
    for (const each of [
      document,
      await createDocumentSystem().loadDocument(await document.saveDocument()),
    ]) {
      await expect(each.export({ format })).rejects.toThrow("would be lost");
    }
  },
);

test.each(["rtf", "odt", "markdown", "pdf"] as const)(
  "%s is refused while changes are pending",
  async (format) => {
    const document = await openFixture(paragraph("a"));
    // An edit made under an author's name leaves a change that is still to be decided on. The
    // edits without a name in the round trips can be exported at once.
    await edit(document, (draft) => draft.replaceText("a", "b"), "Bob");
    await expect(document.export({ format })).rejects.toThrow("pending");
  },
);

const FORMULA = "<m:oMath><m:r><m:t>E=m</m:t></m:r></m:oMath>";

test.each(["rtf", "odt", "markdown"] as const)(
  "%s holds formulas and text boxes, and nothing that is hidden",
  async (format) => {
    const hidden = "<w:vanish/>";
    // Text is hidden in three ways: by the run itself, by a character style, and by the run that
    // holds a text box. The last one has to take the whole content of the box with it, so "Draft"
    // is missing from the expected texts.
    const document = await openFixture(
      [
        paragraph(["We offer 900 euros", run(" (up to 1200 is fine)", hidden), FORMULA]),
        paragraph([run("Secret", '<w:rStyle w:val="Inside"/>'), textBox("Ann Smith"), "Signed"]),
        paragraph([textBox("Draft").replace("<w:r>", `<w:r><w:rPr>${hidden}</w:rPr>`)]),
      ],
      {
        styles: `<w:style w:type="character" w:styleId="Inside"><w:rPr>${hidden}</w:rPr></w:style>`,
      },
    );
    const copy = await open(await document.export({ format }), `a.${format}`);
    // Paragraphs whose content was hidden may remain as empty ones, so these are filtered out
    // before the comparison.
    expect((await textsOf(copy)).filter(Boolean)).toEqual([
      "We offer 900 eurosE=m",
      "Signed",
      "Ann Smith",
    ]);
  },
);

const digits = (text: string) => `<m:r><m:t>${text}</m:t></m:r>`;
const fraction = (top: string, bottom: string) =>
  `<m:f><m:num>${digits(top)}</m:num><m:den>${digits(bottom)}</m:den></m:f>`;

// On one line a formula loses its layout, so signs or spaces must keep the value: without the
// space, 2 and 1/3 would read as 21/3, also when the 2 is text before the formula, and 1/2 x would
// read as 1/(2x). Figures in separate runs still join to 12. A bar is repeated over both of its
// digits, so 0.12 with a bar can't be taken for plain 0.12.
test.each([
  [
    "in a formula",
    [`<m:oMath>${digits("2")}${fraction("1", "3")}${digits("−1")}</m:oMath>`],
    "2 1/3−1",
  ],
  ["behind text", ["Take 2", `<m:oMath>${fraction("1", "3")}</m:oMath>`], "Take 2 1/3"],
  ["before a letter", [`<m:oMath>${fraction("1", "2")}${digits("x")}</m:oMath>`], "1/2 x"],
  ["that is no fraction", [`<m:oMath>${digits("1")}${digits("2")}</m:oMath>`], "12"],
  [
    "with a bar",
    [
      `<m:oMath>${digits("0.")}<m:bar><m:barPr><m:pos m:val="top"/></m:barPr><m:e>${digits("12")}</m:e></m:bar></m:oMath>`,
    ],
    "0.1\u03052\u0305",
  ],
  [
    "of an isotope",
    [
      `<m:oMath><m:sPre><m:sub>${digits("6")}</m:sub><m:sup>${digits("14")}</m:sup><m:e>${digits("C")}</m:e></m:sPre></m:oMath>`,
    ],
    "\\_6^14 C",
  ],
])("a number keeps its value on one line: %s", async (_, content, expected) => {
  const document = await openFixture(paragraph(content));
  expect((await markdownOf(document)).trim()).toBe(expected);
});

test.each(["rtf", "odt"] as const)(
  "%s keeps the look of styles, merged cells and the direction of text, also when saved again",
  async (format) => {
    const wide = `<w:tcPr><w:gridSpan w:val="2"/></w:tcPr>${paragraph("Total")}`;
    // "Notice" is bold through its style alone. The copy must have the bold in the document part
    // itself, which is the only part looked at below.
    const document = await openFixture(
      [
        paragraph("Notice", '<w:pStyle w:val="Loud"/>'),
        paragraph("שלום", "<w:bidi/>"),
        table([["Item", "Price"], [wide]]),
        paragraph("End"),
      ],
      { styles: '<w:style w:type="paragraph" w:styleId="Loud"><w:rPr><w:b/></w:rPr></w:style>' },
    );
    const bytes = await document.export({ format });
    const copy = await open(bytes, `a.${format}`);
    const markup = partsOf(await copy.export({ format: "docx" }))["word/document.xml"];
    // The pattern also fixes the order, so the direction must come between "Notice" and the Hebrew
    // word, and the span before "Total". The s flag lets it match across line breaks.
    expect(markup).toMatch(/<w:b\/>.*Notice.*<w:bidi\/>.*שלום.*<w:gridSpan w:val="2"\/>.*Total/s);
    expect(await copy.export({ format })).toEqual(bytes);
  },
);

test("text comes by lines, a picture as one image, and a nameless file by its first bytes", async () => {
  // Both kinds of line end are accepted, the empty line in the middle stays a paragraph, the line
  // end at the close adds none, and the tab is kept. The name "<bytes>" has no extension that is
  // known, so the first bytes decide.
  expect(await textsOf(await open(bytesOf("a\r\n\nb\tc\n"), "a.txt"))).toEqual(["a", "", "b\tc"]);
  expect(await textsOf(await open(docxOf(paragraph("a")), "<bytes>"))).toEqual(["a"]);
  const inlines = await read(await open(PIXEL_PNG, "a.PNG"), (draft) =>
    paragraphAt(draft, 0).asTextView().inlines(),
  );
  // The extent is in points: a pixel at 96 to the inch measures 72 / 96 = 0.75.
  expect(inlines.map(({ inline }) => inline.type === "image" && inline.extent())).toEqual([
    { width: 0.75, height: 0.75 },
  ]);
});

test.each(["a.dotx", "renamed.docx"])("a template becomes a plain document: %s", async (name) => {
  const files = partsOf(docxOf(paragraph("a")));
  // Changes the content type of the main part, which is what makes a package a template. The
  // second name shows that this is decided by the content and not by the extension.
  const template = zipOf({
    ...files,
    "[Content_Types].xml": files["[Content_Types].xml"]!.replace("document.main", "template.main"),
  });
  expect(
    partsOf(await (await open(template, name)).export({ format: "docx" }))["[Content_Types].xml"],
  ).not.toContain("template");
});

// The picture is cut off after its signature, the RTF group is never closed, and a DOCX package
// poses as ODT. The picture named "a.bin" is taken for text, since its first bytes match no known
// format, and is then refused for its zero bytes.
test.each([
  ["a.png", PIXEL_PNG.subarray(0, 12), "not a PNG"],
  ["a.rtf", bytesOf("{\\rtf1 cut"), "truncated"],
  ["a.odt", docxOf(paragraph()), "not an OpenDocument text"],
  ["a.bin", PIXEL_PNG, "not text"],
  ["a.docjson", bytesOf("{}"), "not a document that this version"],
])("%s that is not what it claims is refused", async (name, bytes, reason) => {
  await expect(open(bytes, name)).rejects.toThrow(reason);
});
