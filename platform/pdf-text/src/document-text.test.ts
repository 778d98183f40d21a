import {
  type PDFArray,
  PDFDocument,
  PDFName,
  PDFNumber,
  type PDFRef,
  PDFString,
} from "@cantoo/pdf-lib";
import { paragraph, samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import { expect, test } from "vitest";
import { pageTexts, readPages } from "./document-text.ts";
import { withPdf } from "./open-pdf.ts";
import { outlineOf } from "./outline.ts";

test("a loop in the page tree loses only the pages behind it", async () => {
  const pdf = await PDFDocument.load(
    await samplePdf([paragraph(100, "First page"), paragraph(100, "Last page")]),
  );
  const tree = pdf.catalog.Pages();
  const loop = pdf.context.nextRef();
  pdf.context.assign(loop, pdf.context.obj({ Type: "Pages", Count: 1, Kids: [loop] }));
  tree.Kids().insert(1, loop);
  tree.set(PDFName.of("Count"), PDFNumber.of(3));
  const pages = await withPdf(await pdf.save(), readPages);
  expect(pages.map(({ blocks }) => blocks.map(({ text }) => text))).toEqual([
    ["First page"],
    [],
    ["Last page"],
  ]);
  expect(pages.map(({ lacksText }) => lacksText)).toEqual([false, true, false]);
});

test("a page whose content is damaged loses no other page", async () => {
  const lines = [paragraph(100, "First page"), paragraph(100, "Last page")];
  const pdf = await PDFDocument.load(await samplePdf(lines));
  const content = (pdf.getPage(0).node.Contents() as PDFArray).get(0) as PDFRef;
  const bytes = Buffer.from(await pdf.save({ useObjectStreams: false }));
  const start = `${content.objectNumber} 0 obj`;
  bytes.fill(" ", bytes.indexOf(start), bytes.indexOf(start) + start.length);
  const pages = await withPdf(bytes, readPages);
  expect(pages.map(({ blocks }) => blocks.map(({ text }) => text))).toEqual([[], ["Last page"]]);
  expect(pages.map(({ lacksText }) => lacksText)).toEqual([true, false]);
});

/** A Type 1 font with the letter "fi" at code 12. Its second half has to be encrypted. */
function ligatureFont(): Buffer {
  const names = "/FontMatrix [0.001 0 0 0.001 0 0] def /Encoding 256 array dup 12 /fi put def";
  const drawing = "\x8b\xf8\x88\x0d\x0e";
  const letters = `/lenIV -1 def /CharStrings 1 dict dup begin /fi 5 RD ${drawing} ND end`;
  let key = 55_665;
  const encrypted = Buffer.from(`0000 ${letters}`, "latin1").map((byte) => {
    const cipher = byte ^ (key >> 8);
    key = ((cipher + key) * 52_845 + 22_719) & 0xffff;
    return cipher;
  });
  return Buffer.concat([
    Buffer.from(`%!PS-AdobeFont-1.0\n${names}\ncurrentfile eexec\n`),
    encrypted,
  ]);
}

test("a letter that the PDF does not explain is read by its name in the font", async () => {
  const pdf = await PDFDocument.create();
  const { context } = pdf;
  const program = ligatureFont();
  const length = program.indexOf("eexec\n") + 6;
  const stream = (content: string | Uint8Array, entries = {}) =>
    context.register(context.stream(content, entries));
  const font = {
    Type: "Font",
    Subtype: "Type1",
    BaseFont: "CMR10",
    FirstChar: 0,
    LastChar: 127,
    Widths: Array.from({ length: 128 }, () => 500),
    ToUnicode: stream(
      "1 begincodespacerange <00> <ff> endcodespacerange 1 beginbfchar <0b> <fb00> endbfchar",
    ),
    FontDescriptor: {
      Type: "FontDescriptor",
      FontName: "CMR10",
      Flags: 4,
      FontBBox: [0, 0, 500, 700],
      ItalicAngle: 0,
      FontFile: stream(program, { Length1: length, Length2: program.length - length }),
    },
  };
  const page = pdf.addPage();
  page.node.set(PDFName.of("Resources"), context.obj({ Font: { F: font } }));
  page.node.set(
    PDFName.of("Contents"),
    stream("BT /F 12 Tf 72 700 Td (They de\\014ne a sta\\013.) Tj ET"),
  );
  const [text] = await withPdf(await pdf.save(), pageTexts);
  expect(text).toBe("They define a staff.\n");
});

test.each([
  {
    name: "the letters of an Arabic ligature are read from the right",
    meanings: "<61> <0645> <62> <06440627> <63> <0633>",
    drawing: "(abc) Tj",
    text: "سلام\n",
  },
  {
    name: "a drawn hyphen is read also where the font calls it a soft one",
    meanings: "<2d> <00ad>",
    drawing: "(-45 in 10-12 inter-) Tj 0 -14 Td (national) Tj",
    text: "-45 in 10-12 inter- national\n",
  },
])("$name", async ({ meanings, drawing, text }) => {
  const pdf = await PDFDocument.create();
  const { context } = pdf;
  const count = meanings.split(" ").length / 2;
  const cmap = `1 begincodespacerange <00> <ff> endcodespacerange ${count} beginbfchar ${meanings} endbfchar`;
  const font = {
    Type: "Font",
    Subtype: "Type1",
    BaseFont: "Helvetica",
    ToUnicode: context.register(context.stream(cmap)),
  };
  const page = pdf.addPage();
  page.node.set(PDFName.of("Resources"), context.obj({ Font: { F: font } }));
  const content = context.stream(`BT /F 12 Tf 72 700 Td ${drawing} ET`);
  page.node.set(PDFName.of("Contents"), context.register(content));
  expect(await withPdf(await pdf.save(), pageTexts)).toEqual([text]);
});

test("an outline of 20,000 levels is left out", async () => {
  const pdf = await PDFDocument.load(await samplePdf([paragraph(100, "Lease")]));
  const { context } = pdf;
  const levels = Array.from({ length: 20_001 }, () => context.nextRef());
  for (const [index, level] of levels.entries()) {
    const [parent, child] = [levels[index - 1], levels[index + 1]];
    const title = { Title: PDFString.of("Level"), Dest: [pdf.getPage(0).ref, "Fit"] };
    const links = {
      ...(parent && { Parent: parent }),
      ...(child && { First: child, Last: child }),
    };
    context.assign(level, context.obj({ ...title, ...links }));
  }
  pdf.catalog.set(PDFName.of("Outlines"), levels[0]!);
  expect(await withPdf(await pdf.save(), outlineOf)).toEqual([]);
});
