/*
 * Builds small Word documents from XML fixtures, exports them as PDF and reads the result back
 * with a PDF reader, so the whole way from import to drawing is under test. `pdfOf` makes the
 * copy, and the helpers after it turn the copy into lines, placed pieces of text, picture sizes or
 * a colour. Where these don't suffice, a test walks the list of drawing operators itself, in which
 * `fnArray` and `argsArray` run in step. Places and sizes are in points, counted from the bottom
 * left of the page.
 */
import { readFileSync } from "node:fs";
import { pageTexts } from "@kyr/pdf-text/document-text.ts";
import { withPdf } from "@kyr/pdf-text/open-pdf.ts";
import { OPS } from "pdfjs-dist/legacy/build/pdf.mjs";
import { expect, test } from "vitest";
import { createDocumentSystem } from "../document/system.ts";
import {
  docxOf,
  type FixtureParts,
  formField,
  listItem,
  NUMBERING,
  note,
  noteReference,
  paragraph,
  picture,
  run,
  table,
  textBox,
} from "../testing/docx-fixture.ts";
import type { FontFinder } from "./pdf-fonts.ts";

/** Has Latin, Greek, Cyrillic and Hebrew letters. */
const FONT = readFileSync(
  new URL(import.meta.resolve("pdfjs-dist/standard_fonts/LiberationSans-Regular.ttf")),
);

async function pdfOf(
  body: string | readonly string[],
  parts?: FixtureParts,
  findFont?: FontFinder,
) {
  // A finder that is given here decides which fonts the export gets, so a test can note the
  // requests or hand out damaged fonts.
  const system = createDocumentSystem(findFont);
  const document = await system.import(docxOf(body, parts), { fileName: "a.docx" });
  return document.export({ format: "pdf" });
}

/** The lines of all pages, without the spaces at their ends. */
async function linesIn(pdf: Uint8Array): Promise<string[]> {
  const pages = await withPdf(pdf, pageTexts);
  // Spaces within a line stay as the reader found them, which is why several tests match them with
  // `\s+`.
  return pages.flatMap((page) => page.split("\n").map((line) => line.trim())).filter(Boolean);
}

/** Each drawn piece of text on the first page with its font, size and place. */
function drawnOn(pdf: Uint8Array) {
  return withPdf(pdf, async (document) => {
    const page = await document.getPage(1);
    const { items } = await page.getTextContent();
    return items.flatMap((item) => {
      // Markers without text and pieces of mere white space are dropped, so the indexes that tests
      // use count visible pieces only.
      if (!("str" in item) || !item.str.trim()) return [];
      // The matrix holds the scale first and the place last. For text that isn't turned, the scale
      // is the font size. A greater y is higher up on the page.
      const [size, , , , x, y] = item.transform;
      return { text: item.str, size, x, y };
    });
  });
}

/** The width and height of each picture on the first page. */
function pictureSizesIn(pdf: Uint8Array): Promise<number[][]> {
  return withPdf(pdf, async (document) => {
    const { fnArray, argsArray } = await (await document.getPage(1)).getOperatorList();
    // A PDF picture fills a square of 1 by 1 that a matrix stretches, so the scales are its width
    // and height. Matrices with a scale of 1, which only move things, are passed over.
    return argsArray.flatMap((args, at) =>
      fnArray[at] === OPS.transform && args[0] > 1 ? [[args[0], args[3]]] : [],
    );
  });
}

/** The colour in which the first text on the first page is drawn. */
function textColorIn(pdf: Uint8Array) {
  return withPdf(pdf, async (document) => {
    const { fnArray, argsArray } = await (await document.getPage(1)).getOperatorList();
    const shown = fnArray.indexOf(OPS.showText);
    // The colour in force is the last one set before the first text, so the search runs backwards
    // from there. With no such operator the index is -1 and reading it throws, so the page needs
    // text whose colour is set.
    return argsArray[fnArray.lastIndexOf(OPS.setFillRGBColor, shown)][0];
  });
}

test("notes come after the text, with the numbers of their references", async () => {
  const body = [paragraph(["Pay", noteReference(3), " now."]), paragraph("Signed")];
  // Note 3 is the first one referred to and is therefore printed as 1. Note 2 has no reference and
  // must not show up.
  const pdf = await pdfOf(body, { footnotes: note(2, " Unused.") + note(3, " In cash.") });
  expect((await linesIn(pdf)).join(" ")).toBe("Pay1 now. Signed 1 In cash.");
});

test("a picture that is washed out, as a watermark behind text, is as pale in the copy", async () => {
  // Splits at the end of the empty blip tag and drops its "/>", so that an effect can be put
  // inside the element.
  const [before, after] = picture().split(/(?<=<a:blip [^>]*)\/>/);
  const faded = ['<a:lum bright="70000" contrast="-70000"/>', '<a:alphaModFix amt="15%"/>'].map(
    (effect) => `${before}>${effect}</a:blip>${after}`,
  );
  const mark = `<w:r><w:pict><v:shape style="width:9pt;height:9pt"><v:imagedata r:id="picture" gain="19661f" blacklevel="22938f"/></v:shape></w:pict></w:r>`;
  const pdf = await pdfOf(paragraph([...faded, mark, picture()]));
  const opacities = await withPdf(pdf, async (document) => {
    const { fnArray, argsArray } = await (await document.getPage(1)).getOperatorList();
    // The argument is a list of names and values. "ca" is the opacity of fills and pictures,
    // unlike "CA", which is for strokes.
    const states = argsArray.flatMap((args, at) => (fnArray[at] === OPS.setGState ? args[0] : []));
    return states.flatMap(([name, value]) => (name === "ca" ? value : []));
  });
  // A contrast of -70% leaves 0.3, the alpha of 15% is 0.15, and the gain is 19661 / 65536, about
  // 0.3. The last picture has no effect and adds no value.
  expect(opacities).toEqual([0.3, 0.15, 0.3].map((each) => expect.closeTo(each)));
});

test("pictures stand on their line, no wider than it, and without what was cut off", async () => {
  // The cut is in thousandths of a percent, so 50000 takes away the left half.
  const half = picture(72, 36).replace("<a:blip ", '<a:srcRect l="50000"/><a:blip ');
  const pdf = await pdfOf([
    paragraph(["Signed: ", picture(72, 36), half]),
    paragraph(picture(900, 90)),
  ]);
  const drawn = await withPdf(pdf, async (document) => {
    const { fnArray, argsArray } = await (await document.getPage(1)).getOperatorList();
    // Keeps the matrices that scale and drops those that only move, which leaves one for each
    // picture, in the order of the text.
    return argsArray.flatMap((args, index) =>
      fnArray[index] === OPS.transform && (args[0] !== 1 || args[3] !== 1) ? [[...args]] : [],
    );
  });
  const [signature, cut, wide] = drawn;
  const [label] = await drawnOn(pdf);
  expect(signature).toEqual([72, 0, 0, 36, 0, 0]);
  // The visible half has to fill 72 points, so the whole picture is drawn 72 / 0.5 = 144 points
  // wide, with the left half outside the visible part.
  expect(cut).toEqual([144, 0, 0, 36, 0, 0]);
  expect(wide![0]).toBeLessThan(600);
  // A picture of 900 by 90 is too wide for the line. Both sides must shrink by the same factor, so
  // the ratio stays 10.
  expect(wide![0] / wide![3]).toBeCloseTo(10);
  expect(label!.text).toBe("Signed:");
});

/** A group of a picture and a text box beside it, twice as large in its own units as in points. */
function groupWith(kind: "wp:anchor" | "wp:inline", text = "Ann"): string {
  const area = (...[x, y, width, height]: number[]) =>
    `<a:xfrm><a:off x="${x}" y="${y}"/><a:ext cx="${width}" cy="${height}"/></a:xfrm>`;
  const box = `<wps:wsp><wps:spPr>${area(240, 20, 160, 60)}</wps:spPr><wps:txbx><w:txbxContent>${paragraph(text)}</w:txbxContent></wps:txbx></wps:wsp>`;
  // There are 12700 of these units in a point, so the group is 200 points wide for 400 units of
  // its own. Half a point for each unit makes the picture of 200 by 100 units 100 by 50 points.
  const units =
    '<a:xfrm><a:off x="0" y="508000"/><a:ext cx="2540000" cy="1270000"/><a:chOff x="0" y="0"/><a:chExt cx="400" cy="200"/></a:xfrm>';
  // In each replacement, `$&` puts the matched tag back. The group thus opens before the picture
  // and closes after the picture and the box.
  return picture(200, 100)
    .replaceAll("wp:inline", kind)
    .replace("<pic:pic>", `<wpg:wgp><wpg:grpSpPr>${units}</wpg:grpSpPr>$&`)
    .replace("</pic:pic>", `<pic:spPr>${area(0, 0, 200, 100)}</pic:spPr>$&${box}</wpg:wgp>`);
}

/**
 * The coordinates begin at 10, so the box at 250 is 240 units from the left edge, as far as in
 * `groupWith`.
 */
const OLD_GROUP = `<w:r><w:pict><v:group style="position:absolute;width:200pt;height:100pt" coordorigin="10,10" coordsize="400,200"><v:shape style="left:10;top:10;width:200;height:100"><v:imagedata r:id="picture"/></v:shape><v:shape style="left:250;top:30;width:160;height:60"><v:textbox><w:txbxContent>${paragraph("Ann")}</w:txbxContent></v:textbox></v:shape></v:group></w:pict></w:r>`;

test.each([
  ["beside its text in a group that floats", groupWith("wp:anchor"), 199.2],
  ["beside its text in a group of the older format", OLD_GROUP, 199.2],
  ["above its text in a group on its line", groupWith("wp:inline"), 72],
])("a picture keeps its size and stands %s", async (_, group, textStart) => {
  const pdf = await pdfOf(paragraph(group));
  expect(await pictureSizesIn(pdf)).toEqual([[100, 50]]);
  // In a floating group the text starts at 72 for the page margin, plus 240 / 2 = 120 for the
  // place of the box, plus 7.2 for the usual inset of a text box: 199.2. In a group on its line
  // the text goes back to the margin at 72.
  expect(await drawnOn(pdf)).toMatchObject([{ text: "Ann", x: expect.closeTo(textStart) }]);
});

test.each([
  ["a text box", textBox(picture(60, 30)).replaceAll("wp:inline", "wp:anchor")],
  [
    "a group on its line",
    groupWith("wp:inline", picture(60, 30)).replace(/<pic:pic>.*?<\/pic:pic>/, ""),
  ],
])("a logo in %s is drawn once, beside the text there", async (_, box) => {
  // A second pair of sizes would mean that the picture was found twice, once in the text of the
  // box and once as a picture of the shape around it. The second case removes the group's own
  // picture, so that only the inner one counts.
  expect(await pictureSizesIn(await pdfOf(paragraph(box)))).toEqual([[60, 30]]);
});

test.each([
  ["around a group", textBox(run("Firm ") + groupWith("wp:inline"))],
  [
    "beside a group, on a canvas",
    groupWith("wp:anchor")
      .replace(
        "<wpg:wgp>",
        `<wpc:wpc><wps:wsp><wps:spPr><a:xfrm><a:ext cx="1270000" cy="254000"/></a:xfrm></wps:spPr><wps:txbx><w:txbxContent>${paragraph("Firm")}</w:txbxContent></wps:txbx></wps:wsp>$&`,
      )
      .replace("</wpg:wgp>", "$&</wpc:wpc>"),
  ],
])("the text of a box %s is in the copy", async (_, box) => {
  // Both cases float here, because the inline group within the text box is changed along with the
  // rest.
  const pdf = await pdfOf(paragraph(box.replaceAll("wp:inline", "wp:anchor")));
  expect((await linesIn(pdf)).join(" ")).toBe("Firm Ann");
});

test("a signature that was written with a pen is drawn", async () => {
  const ink =
    "<w:drawing><wp:inline><a:graphic><w14:contentPart/></a:graphic></wp:inline></w:drawing>";
  // The preferred branch holds only pen strokes, and the fallback holds the same drawing as a
  // picture. When this string is used as a replacement, `$&` becomes the fixture's drawing.
  const copies = `<mc:AlternateContent><mc:Choice Requires="wpi">${ink}</mc:Choice><mc:Fallback>$&</mc:Fallback></mc:AlternateContent>`;
  const signature = picture(60, 30).replace(/<w:drawing>.*<\/w:drawing>/, copies);
  expect(await pictureSizesIn(await pdfOf(paragraph(signature)))).toEqual([[60, 30]]);
});

test("a picture is turned as in the document, and takes the room that it needs then", async () => {
  // Angles are in 60000ths of a degree, so 5400000 is a quarter turn clockwise.
  const turned = picture(72, 36).replace(
    "</pic:pic>",
    '<pic:spPr><a:xfrm rot="5400000"/></pic:spPr>$&',
  );
  const pdf = await pdfOf([paragraph("above"), paragraph(["Left", turned, "right"])]);
  const turns = await withPdf(pdf, async (document) => {
    const { fnArray, argsArray } = await (await document.getPage(1)).getOperatorList();
    return argsArray.filter((args, index) => fnArray[index] === OPS.transform && args[1] !== 0);
  });
  const [above, left, right] = await drawnOn(pdf);
  const [[cos, sin, , , x, y]] = turns;
  // PDF heights grow upwards, so a clockwise quarter turn has a sine of -1.
  expect([cos, sin]).toEqual([expect.closeTo(0), -1]);
  // The middle of the picture, which is now 36 points wide and 72 high.
  expect([right!.x - x, y - left!.y]).toEqual([expect.closeTo(18), expect.closeTo(36)]);
  // The line has to be as high as the turned picture. With the 36 points from before the turn, the
  // picture would reach into the line above.
  expect(above!.y - left!.y).toBeGreaterThan(72);
});

test("of a picture that is stored twice, the copy is drawn that a PDF can hold", async () => {
  const twice = picture().replace(
    '<a:blip r:embed="picture"/>',
    '<mc:AlternateContent><mc:Choice Requires="ma"><a:blip r:embed="styles"/></mc:Choice><mc:Fallback><a:blip r:embed="picture"/></mc:Fallback></mc:AlternateContent>',
  );
  const pdf = await pdfOf(paragraph(twice), { styles: "" });
  const operators = await withPdf(pdf, async (document) => {
    const { fnArray } = await (await document.getPage(1)).getOperatorList();
    return fnArray;
  });
  // The first branch embeds `styles` and only the fallback embeds `picture`. Taking the first
  // branch unseen would leave the page without a picture to scale.
  expect(operators).toContain(OPS.transform);
});

test("text wraps onto as many pages as it needs, and page breaks start new ones", async () => {
  const pageBreak = '<w:r><w:br w:type="page"/></w:r>';
  const pdf = await pdfOf([
    paragraph("word ".repeat(3000)),
    paragraph(["before", pageBreak, "after"]),
    paragraph("last", "<w:pageBreakBefore/>"),
  ]);
  const pages = await withPdf(pdf, pageTexts);
  // The exact count shows that no word is lost or drawn twice where one page ends and the next
  // begins.
  expect(pages.join(" ").match(/word/g)).toHaveLength(3000);
  // Looks at the last word of each of the last three pages, so "before" and "after" must be parted
  // by the break, and "last" must have a page to itself.
  expect(pages.slice(-3).map((page) => page.trim().split(/\s+/).at(-1))).toEqual([
    "before",
    "after",
    "last",
  ]);
});

test("text has the look that its styles give it", async () => {
  const styles = `<w:style w:type="paragraph" w:styleId="Clause"><w:pPr><w:jc w:val="right"/></w:pPr><w:rPr><w:caps/><w:sz w:val="36"/></w:rPr></w:style>`;
  const [heading, body] = await drawnOn(
    await pdfOf(
      [
        paragraph("Agreement", '<w:pStyle w:val="Clause"/>'),
        paragraph([run("Text", '<w:sz w:val="-20"/>')]),
      ],
      { styles },
    ),
  );
  // Sizes are stored in half points, so 36 becomes 18. The heading is aligned to the right, hence
  // its place past 300.
  expect(heading).toMatchObject({ text: "AGREEMENT", size: 18 });
  expect(heading!.x).toBeGreaterThan(300);
  // A negative size must not spoil the text, which is drawn at 10 points from the left margin.
  expect(body).toMatchObject({ text: "Text", size: 10, x: 72 });
});

test("a word that was written in several runs is drawn as one, so that its letters join", async () => {
  // The two runs differ in language and in a direction that is switched off, neither of which
  // changes how the letters look.
  const halves = [run("Ten", '<w:lang w:val="en-GB"/>'), run("ant", '<w:rtl w:val="0"/>')];
  const drawn = await withPdf(await pdfOf(paragraph(halves)), async (document) => {
    const { fnArray } = await (await document.getPage(1)).getOperatorList();
    return fnArray.filter((operator) => operator === OPS.showText);
  });
  expect(drawn).toHaveLength(1);
});

test("a large initial begins its paragraph, and word art is text of its size and colour", async () => {
  const art =
    '<w:r><w:pict><v:shape style="width:300pt;height:60pt" fillcolor="red"><v:textpath string="Badge"/></v:shape></w:pict></w:r>';
  const initial = paragraph(run("T", '<w:sz w:val="110"/>'), '<w:framePr w:dropCap="drop"/>');
  const pdf = await pdfOf([paragraph([art]), initial, paragraph("ilda swims.")]);
  // The initial is a paragraph of its own in the document, but its letter has to run into the next
  // one to give "Tilda".
  expect(await linesIn(pdf)).toEqual(["Badge", "Tilda swims."]);
  // Word art takes its size from the height of its shape, which is 60 points here.
  expect((await drawnOn(pdf))[0]!.size).toBe(60);
  expect(await textColorIn(pdf)).toBe("#ff0000");
});

test("numbers hang beside their clauses", async () => {
  const drawn = await drawnOn(
    await pdfOf([listItem("Rent"), listItem("Due", 1, 1)], { numbering: NUMBERING }),
  );
  // With the margin at 72, the first number stands 18 points in and its text 36 points in, so the
  // number hangs in the 18 points between them.
  expect(drawn.map(({ text, x }) => [text, x])).toEqual([
    ["1.", 90],
    ["Rent", 108],
    ["1.1. Due", 126],
  ]);
});

test("a list of boxes to tick keeps them", async () => {
  const numbering = NUMBERING.replace("•", "\uf0a8");
  expect(await linesIn(await pdfOf(listItem("yes", 2), { numbering }))).toEqual(["[ ] yes"]);
});

test("a number stays in its table cell, however narrow that is", async () => {
  const placeOf = async (content: string) => {
    // Widths are in twentieths of a point, so 400 leaves the first column 20 points, less than the
    // indent that a list item would usually have.
    const body = table([[content, "Ann"]]).replace('w:w="2000"', 'w:w="400"');
    return (await drawnOn(await pdfOf(body, { numbering: NUMBERING })))[0]!.x;
  };
  expect(await placeOf(listItem(""))).toBe(await placeOf("1."));
});

test("a merged cell has the width of its columns", async () => {
  const wide = (text: string) => `<w:tcPr><w:gridSpan w:val="10"/></w:tcPr>${paragraph(text)}`;
  const narrow = Array.from({ length: 20 }, () => "");
  const pdf = await pdfOf(table([narrow, [wide("Application for a permit"), wide("Name")]]));
  // Each wide cell spans 10 of the 20 columns. With the width of a single column its text would
  // break into several lines, and this pattern for one line wouldn't match.
  expect(await linesIn(pdf)).toEqual([expect.stringMatching(/^Application for a permit\s+Name$/)]);
});

test("heading rows are repeated on each page, unless they leave no room for the others", async () => {
  const long = "word ".repeat(3000);
  // The keys are row numbers, so the first two rows are both headings and must be repeated
  // together.
  const headings = { 0: "<w:tblHeader/>", 1: "<w:tblHeader/>" };
  const pagesOf = async (heading: string, rows: string[][]) => {
    const body = table([[heading, "Price"], ["", "in euros"], ...rows], headings);
    const pages = await withPdf(await pdfOf(body), pageTexts);
    return pages.map((page) => page.replace(/\s+/g, " ").trim());
  };
  const rows = Array.from({ length: 100 }, (_, index) => [`Item ${index}`, `${index}`]);
  // The second table has a single row of 3000 words, so the headings must also return where a row
  // goes on across pages.
  for (const pages of [await pagesOf("Item", rows), await pagesOf("Item", [[long, "1"]])]) {
    expect(pages.length).toBeGreaterThan(1);
    for (const page of pages) expect(page).toMatch(/^Item Price in euros (Item \d|word)/);
  }
  const pages = await pagesOf(long, [["last", "1"]]);
  // This heading is longer than a page. The count is 3000 only if it is drawn once, and the row
  // after it must still be reached.
  expect(pages.join(" ").match(/word/g)).toHaveLength(3000);
  expect(pages.at(-1)).toMatch(/last 1$/);
});

test("letters that the standard fonts lack come from fonts of the machine, one for each script", async () => {
  const requests: string[] = [];
  const pdf = await pdfOf(paragraph("Pełny tekst, да, ναι"), undefined, async (characters) => {
    requests.push(characters);
    return FONT;
  });
  // Only letters that the standard fonts lack are asked for, in the order of the text. Greek and
  // Cyrillic get requests of their own, although the font returned for "ł" has them too.
  expect(requests).toEqual(["ł", "да", "ναι"]);
  expect(await linesIn(pdf)).toEqual(["Pełny tekst, да, ναι"]);
});

test("text that runs from right to left is drawn in the order in which it is seen", async () => {
  const pdf = await pdfOf([
    paragraph("Rent (12 months)!", "<w:bidi/>"),
    paragraph("one \u202e(cba) owt\u202c three"),
  ]);
  const drawn = await drawnOn(pdf);
  const first = drawn.filter(({ y }) => y === drawn[0]!.y);
  // The exclamation mark ends a paragraph that runs from right to left, so it is seen at the far
  // left. The English words and their brackets keep their order.
  expect(first.map(({ text }) => text).join("")).toBe("!Rent (12 months)");
  expect(first[0]!.x).toBeGreaterThan(300);
  // The override turns "(cba) owt" around as a whole, and the brackets are mirrored so that they
  // still enclose "abc".
  expect((await linesIn(pdf)).join(" ")).toContain("one two (abc) three");
});

test("what no font has is replaced, and what nobody sees is left out", async () => {
  const checked = formField('<w:checkBox><w:default w:val="1"/></w:checkBox>');
  const pdf = await pdfOf([
    paragraph([checked, " agreed \uf04a\uf04b\uf04c"]),
    paragraph("甲方 o\ufb03ce\u200b, zero\u202fwidth\u2060 \u2011 end\u0085"),
  ]);
  // Two unknown characters in a row give a single "[?]". The ligature becomes "ffi", the narrow
  // space a usual one and the hyphen that doesn't break "-", while the other invisible characters
  // vanish.
  expect(await linesIn(pdf)).toEqual(["[x] agreed :):|:( [?] office, zero width - end"]);
});

test("tab stops without a leader leave the way to them empty", async () => {
  const tab = "<w:r><w:tab/></w:r>";
  const stop = (leader: string) =>
    `<w:tabs><w:tab w:val="right" w:pos="3000" w:leader="${leader}"/></w:tabs>`;
  const pdf = await pdfOf([
    paragraph(["Ann", tab, "Bob"], stop("none")),
    paragraph(["Rent", tab, "7"], stop("dot")),
  ]);
  // Only white space may stand between the first two names, so a single dot there fails. The
  // second line needs at least 20 dots in a row.
  expect((await linesIn(pdf)).join(" ")).toMatch(/^Ann\s+Bob\s+Rent\s?\.{20,}\s?7$/);
});

test("damaged fonts refuse no document, and the next font takes over", async () => {
  // Glyphs are read when they are drawn or written, so the damage in the middle shows late.
  const damaged = [
    new Uint8Array(),
    new TextEncoder().encode("<!doctype html>"),
    FONT.subarray(0, FONT.length / 3),
    FONT.subarray(0, FONT.length * 0.9),
    ...[0.2, 0.3, 0.4, 0.5, 0.6].map((at) =>
      Uint8Array.from(FONT).fill(255, at * FONT.length, (at + 0.1) * FONT.length),
    ),
  ];
  const text = "Rent, да, dûment Pełny";
  for (const [index, font] of damaged.entries()) {
    const alone = await pdfOf(paragraph("Rent, д"), undefined, async () => font);
    // With nothing but the damaged font, the Cyrillic letter may be replaced, but the text in
    // standard letters has to survive.
    expect((await linesIn(alone))[0], `font ${index}`).toContain("Rent, ");
    // `skipped` says how many fonts to pass over. The damaged font comes first and the whole one
    // after it, so the full text is only right if the export asks again.
    const pdf = await pdfOf(paragraph(text), undefined, async (_, __, skipped) =>
      skipped === 0 ? font : FONT,
    );
    expect(await linesIn(pdf), `font ${index}`).toEqual([text]);
  }
});

test("characters that are still missing get the font that suits them best, after a damaged one too", async () => {
  const requests: string[] = [];
  await pdfOf(paragraph("№ ก"), undefined, async (characters, _, skipped) => {
    requests.push(`${characters} ${skipped}`);
    return characters === "№ก" ? (skipped === 0 ? new Uint8Array() : FONT) : undefined;
  });
  // Once the damaged font is skipped, the next one has "№" but not the Thai letter. That letter is
  // then asked for alone, starting again with 0, and getting no font ends the search.
  expect(requests).toEqual(["№ก 0", "№ก 0", "№ก 1", "ก 0"]);
});

test("pages have the border of their section, such as that of a certificate", async () => {
  const border = (side: string) => `<w:${side} w:val="double" w:sz="8" w:space="24"/>`;
  const borders = ["top", "left", "bottom", "right"].map(border).join("");
  /** The corners of what the lines on each page enclose. */
  const linesFor = async (attributes: string) => {
    const section = `<w:sectPr><w:pgBorders ${attributes}>${borders}</w:pgBorders></w:sectPr>`;
    const pdf = await pdfOf([paragraph(['<w:r><w:br w:type="page"/></w:r>', "two"]), section]);
    return withPdf(pdf, (document) =>
      Promise.all(
        [1, 2].map(async (number) => {
          const { fnArray, argsArray } = await (await document.getPage(number)).getOperatorList();
          const paths = argsArray.filter((_, index) => fnArray[index] === OPS.constructPath);
          // The third argument of a path holds the corners of the area that it covers. Both axes
          // go into one list, so the result is the smallest and the largest coordinate of either.
          const ends = paths.flatMap((args) => [...args[2]]);
          return ends.length > 0 ? [Math.min(...ends), Math.max(...ends)] : [];
        }),
      ),
    );
  };
  // Measured from the page, the border is 24 points from its edges. The largest coordinate is a
  // height: 792 - 24 = 768.
  expect(await linesFor('w:offsetFrom="page"')).toEqual([
    [24, 768],
    [24, 768],
  ]);
  // Without that attribute the distance counts from the text, so the border lies 24 points outside
  // the margin of 72: at 48, and at 792 - 48 = 744. The second page has none.
  expect(await linesFor('w:display="firstPage"')).toEqual([[48, 744], []]);
});

test("text can be read on what is drawn behind it", async () => {
  const white = run("Text", '<w:color w:val="FFFFFF"/>');
  const red = run("Text", '<w:color w:val="FF0000"/>');
  const marked = run("Text", '<w:highlight w:val="yellow"/>');
  const dark = '<w:shd w:val="clear" w:fill="1F3864"/>';
  const darkCell = (content: string) => `<w:tcPr>${dark}</w:tcPr>${content}`;
  const box = (text: string) =>
    `<w:r><w:pict><v:shape><v:textbox><w:txbxContent>${paragraph([text])}</w:txbxContent></v:textbox></v:shape></w:pict></w:r>`;
  const shape = (layer: number) =>
    `<w:r><w:pict><v:rect fillcolor="navy" style="position:absolute;z-index:${layer}"/></w:pict></w:r>`;
  // The dark fill belongs to the inner table's cell. The empty paragraph follows because a cell
  // has to end with one.
  const nested = (text: string) => table([[table([[darkCell(paragraph([text]))]]) + paragraph()]]);
  // Text without a colour turns white on a dark fill that is drawn, and white text turns black on
  // a light highlight or where the fill behind it is left out. Red can be read either way and
  // stays. A negative layer puts a shape behind the text, while the one at 1 is in front and
  // changes nothing.
  const cases: [body: string, color: string][] = [
    [table([[darkCell(paragraph("Text"))]]), "#ffffff"],
    [table([[darkCell(paragraph([white]))]]), "#ffffff"],
    [table([[darkCell(paragraph([marked]))]]), "#000000"],
    [paragraph("Text", dark), "#ffffff"],
    [paragraph([white]), "#ffffff"],
    // The fills of shapes, text boxes and nested tables aren't drawn.
    [paragraph([shape(-1), white]), "#000000"],
    [paragraph([shape(1), white]), "#ffffff"],
    [paragraph([box(white)]), "#000000"],
    [paragraph([box(red)]), "#ff0000"],
    [nested(white), "#000000"],
    [nested(red), "#ff0000"],
  ];
  // The body stands on both sides of the comparison so that a failure shows which case it was.
  for (const [body, color] of cases)
    expect([body, await textColorIn(await pdfOf(body))]).toEqual([body, color]);
});

test("accents and brackets without end take no more time than other text", async () => {
  // Marks below a letter sort before marks above it in normalized text, so all of the second half
  // has to move past the first. Done by swapping neighbours, that would take 150,000 times 150,000
  // steps.
  const accents = paragraph(`д${"\u0301".repeat(150_000)}${"\u0316".repeat(150_000)}`);
  const brackets = paragraph("「".repeat(100_000));
  // Nothing is compared here: the time limit of the test is the check.
  await pdfOf([accents, brackets], undefined, async () => FONT);
});
