import { PDFDocument, PDFName, PDFNumber, PDFString } from "@cantoo/pdf-lib";
import { paragraph, samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import { expect, test } from "vitest";
import { readPages } from "./document-text.ts";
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
