import {
  PDFDocument,
  PDFName,
  PDFOperator,
  type PDFPage,
  PDFString,
  StandardFonts,
} from "@cantoo/pdf-lib";
import { expect, test } from "vitest";
import { readPages } from "./document-text.ts";
import { withPdf } from "./open-pdf.ts";

/** What is read of texts on one or more lines, given with their places, together with what is drawn. */
async function shownWith(
  texts: readonly [text: string, x: number, y?: number][],
  drawing: string,
  prepare?: (page: PDFPage) => void,
): Promise<string[]> {
  const pdf = await PDFDocument.create();
  const font = await pdf.embedFont(StandardFonts.Helvetica);
  const page = pdf.addPage([400, 300]);
  prepare?.(page);
  for (const [text, x, y = 100] of texts) page.drawText(text, { x, y, size: 10, font });
  page.pushOperators(PDFOperator.of(`q ${drawing} Q` as never));
  const [content] = await withPdf(await pdf.save(), readPages);
  return content!.blocks.map(({ text, shown = text }) => shown);
}

const LABELS: [string, number][] = [
  ["Female", 32],
  ["Male", 102],
];
const [FIRST, SECOND] = ["20 98 9 9 re", "90 98 9 9 re"];
const EMPTY = `${FIRST} S ${SECOND} S`;

test.each([
  ["a cross", `${EMPTY} 90 98 m 99 107 l S 90 107 m 99 98 l S`],
  ["a tick that reaches out of its box", `${EMPTY} 91 102 m 94 99 l 102 110 l S`],
  ["a filled square", `${EMPTY} 92 100 5 5 re f`],
  [
    "a white tick on color",
    `1 g ${FIRST} B .2 .4 .8 rg ${SECOND} f 1 G 91 102 m 94 99 l 98 106 l S`,
  ],
  [
    "a square in boxes that are black areas with white ones on them",
    `${FIRST} f ${SECOND} f 1 g 20.5 98.5 8 8 re f 90.5 98.5 8 8 re f 0 g 92 100 5 5 re f`,
  ],
  [
    "a cross in boxes that are filled outlines",
    `${FIRST} 20.5 98.5 8 8 re f* ${SECOND} 90.5 98.5 8 8 re f* 90 98 m 99 107 l S`,
  ],
  [
    "a cross in boxes that are drawn side by side",
    "20 98 m 29 98 l 29 107 l 20 107 l h S 90 98 m 99 98 l 99 107 l 90 107 l s 90 98 m 99 107 l S",
  ],
])("%s ticks the box before a label", async (_, drawing) => {
  expect(await shownWith(LABELS, drawing)).toEqual(["[ ] Female [x] Male"]);
});

test("a letter in a box ticks it", async () => {
  expect(await shownWith([...LABELS, ["X", 91.2]], EMPTY)).toEqual(["[ ] Female [x] Male"]);
});

test("boxes may stand on the spaces of one text", async () => {
  const texts: [string, number][] = [["Sex:      Female       Male", 20]];
  const drawing = "46 98 8 8 re S 99 98 8 8 re S 99 98 m 107 106 l S";
  expect(await shownWith(texts, drawing)).toEqual(["Sex: [ ] Female [x] Male"]);
});

test.each<[string, [string, number][], string]>([
  [
    "boxes behind their labels",
    [
      ["Yes", 20],
      ["No", 65],
      ["(why?)", 105],
    ],
    "39 98 9 9 re S 80 98 9 9 re S",
  ],
  ["a row in which one box has no label", LABELS, `${EMPTY} 300 98 9 9 re S`],
  ["a row in which a square may be a ticked box or a bullet", LABELS, `${FIRST} S ${SECOND} f`],
  ["the colors of a chart's legend", LABELS, `.2 .4 .8 rg ${FIRST} f .9 .5 .1 rg ${SECOND} f`],
  ["numbers in squares", [...LABELS, ["1", 22], ["2", 92]], EMPTY],
  [
    "boxes for single letters",
    [
      ["Born", 10],
      ["(year)", 74],
    ],
    "50 98 9 9 re 59 98 9 9 re S",
  ],
  ["round marks", LABELS, "20 102 m 20 108 29 108 29 102 c 29 96 20 96 20 102 c S"],
  ["white squares on white paper", LABELS, `1 g ${FIRST} f ${SECOND} f`],
])("left as they are: %s", async (_, texts, drawing) => {
  const sorted = texts.toSorted((a, b) => a[1] - b[1]).map(([text]) => text);
  expect((await shownWith(texts, drawing)).join(" ")).toBe(sorted.join(" "));
});

test("a whole list is left alone if one of its boxes has no label", async () => {
  const lines: [string, number, number][] = [
    ["Kitchen", 32, 100],
    ["Bath", 32, 80],
  ];
  const boxes = "20 98 9 9 re S 20 78 9 9 re S";
  expect(await shownWith(lines, boxes)).toEqual(["[ ] Kitchen", "[ ] Bath"]);
  expect(await shownWith(lines, `${boxes} 20 58 9 9 re S`)).toEqual(["Kitchen", "Bath"]);
});

test("boxes are read on a page that is turned", async () => {
  const turn = (page: PDFPage) => page.pushOperators(PDFOperator.of("0 1 -1 0 300 0 cm" as never));
  const drawing = `${EMPTY} 90 98 m 99 107 l S`;
  expect(await shownWith(LABELS, drawing, turn)).toEqual(["[ ] Female [x] Male"]);
});

test("the square around a real field is no second box", async () => {
  const withField = (page: PDFPage) => {
    const place = { x: 20, y: 98, width: 9, height: 9 };
    page.doc.getForm().createCheckBox("sex").addToPage(page, place);
  };
  expect(await shownWith([LABELS[0]!], `${FIRST} S`, withField)).toEqual(["[ ] Female"]);
});

test("a letter that was typed onto a box stands for it", async () => {
  const withText = ({ doc, node }: PDFPage) => {
    const typed = { Type: "Annot", Subtype: "FreeText", Rect: [89, 95, 99, 109], F: 4 };
    const contents = PDFString.of("X");
    node.addAnnot(doc.context.register(doc.context.obj({ ...typed, Contents: contents })));
  };
  expect(await shownWith(LABELS, EMPTY, withText)).toEqual(["[ ] Female [X] Male"]);
});

test.each([
  ["a tick of a pen", [88, 96, 104, 112], "[ ] Female [x] Male"],
  ["a long stroke of a pen, which may mean something else", [85, 90, 120, 125], "Female Male"],
])("drawn onto the page: %s", async (_, rect, seen) => {
  const withPen = ({ doc, node }: PDFPage) => {
    const stroke = { Type: "Annot", Subtype: "Ink", Rect: rect, InkList: [rect], F: 4 };
    node.addAnnot(doc.context.register(doc.context.obj(stroke)));
  };
  expect(await shownWith(LABELS, EMPTY, withPen)).toEqual([seen]);
});

const withSymbols =
  (name: string) =>
  ({ doc, node }: PDFPage) => {
    const font = doc.context.obj({ Type: "Font", Subtype: "TrueType", BaseFont: name });
    node.setFontDictionary(PDFName.of("Symbols"), doc.context.register(font));
  };

test.each([
  ["Wingdings", "[ ] Female [x] Male", "\\250", "\\376"],
  ["ABCDEF+Wingdings-Regular", "[ ] Female [x] Male", "o", "x"],
  ["Wingdings2", "[ ] Female [x] Male", "\\243", "R"],
  // These may be bullets of a list.
  ["ZapfDingbats", "❏ Female ■ Male", "o", "n"],
])("boxes are read that are letters of %s", async (name, seen, empty, ticked) => {
  const letter = (code: string, x: number) => `BT /Symbols 10 Tf ${x} 100 Td (${code}) Tj ET `;
  const drawing = letter(empty, 20) + letter(ticked, 90);
  expect(await shownWith(LABELS, drawing, withSymbols(name))).toEqual([seen]);
});

test("shaded and filled boxes in one line are boxes to tick", async () => {
  const drawing = "BT /Symbols 10 Tf 20 100 Td (o) Tj 38 0 Td (n) Tj ET";
  const labels: [string, number][] = [
    ["Yes", 32],
    ["No", 70],
  ];
  expect(await shownWith(labels, drawing, withSymbols("ZapfDingbats"))).toEqual(["[ ] Yes [x] No"]);
});
