import { degrees, type PDFDict, PDFDocument, PDFName, StandardFonts } from "@cantoo/pdf-lib";

export interface SampleLine {
  text: string;
  /** From the left and the top edge of the page, in points. */
  x: number;
  y: number;
  size?: number;
  isBold?: boolean;
}

const PAGE_SIZE: [width: number, height: number] = [595, 842];

/** A PDF with these lines on its pages. A page can be turned, as scanners do. */
export async function samplePdf(
  pages: readonly (readonly SampleLine[])[],
  { turnedBy = 0 } = {},
): Promise<Uint8Array> {
  const pdf = await PDFDocument.create();
  const plain = await pdf.embedFont(StandardFonts.TimesRoman);
  const bold = await pdf.embedFont(StandardFonts.TimesRomanBold);
  for (const lines of pages) {
    const page = pdf.addPage(PAGE_SIZE);
    if (turnedBy) page.setRotation(degrees(turnedBy));
    for (const { text, x, y, size = 11, isBold } of lines) {
      page.drawText(text, { x, y: PAGE_SIZE[1] - y, size, font: isBold ? bold : plain });
    }
  }
  return pdf.save();
}

/** Lines of text under each other, as a paragraph has them. */
export function paragraph(y: number, ...lines: string[]): SampleLine[] {
  return lines.map((text, index) => ({ text, x: 72, y: y + 14 * index }));
}

const WORDS =
  "the tenant shall pay rent on first day of each month and landlord agrees to keep premises in good repair subject to reasonable wear notice termination party agreement written consent".split(
    " ",
  );

/** A contract of many pages that looks like one: headings, paragraphs, page numbers. */
export function longPdf(pageCount: number): Promise<Uint8Array> {
  let seed = 1;
  const word = () => {
    seed = (seed * 48_271) % 2_147_483_647;
    return WORDS[seed % WORDS.length]!;
  };
  const line = () => Array.from({ length: 15 }, word).join(" ");
  const page = (_: unknown, index: number) => [
    { text: `${index + 1}. Section ${index + 1}`, x: 72, y: 80, size: 14 },
    ...[110, 200, 290, 380, 470, 560, 650].flatMap((y) =>
      paragraph(y, line(), line(), line(), line(), line()),
    ),
    { text: String(index + 1), x: 290, y: 800, size: 9 },
  ];
  return samplePdf(Array.from({ length: pageCount }, page));
}

/** A small PDF that has, or draws on its only page, the same thing ten thousand million times. */
export async function endlessPdf(repeated: "page" | "drawing"): Promise<Uint8Array> {
  const pdf = await PDFDocument.create();
  const page = pdf.addPage(PAGE_SIZE);
  const { context } = pdf;
  let pages = page.ref;
  const formOf = (content: string, Resources: PDFDict) =>
    context.register(context.stream(content, { Subtype: "Form", BBox: [0, 0, 9, 9], Resources }));
  const font = { Subtype: "Type1", BaseFont: "Helvetica" };
  let drawing = formOf("BT /A 9 Tf (again) Tj ET", context.obj({ Font: { A: font } }));
  for (let level = 1; level <= 10; level++) {
    const kids = Array(10).fill(pages);
    pages = context.register(context.obj({ Type: "Pages", Count: 10 ** level, Kids: kids }));
    drawing = formOf("/F Do ".repeat(10), context.obj({ XObject: { F: drawing } }));
  }
  if (repeated === "page") pdf.catalog.set(PDFName.of("Pages"), pages);
  page.node.setXObject(PDFName.of("F"), drawing);
  page.node.set(PDFName.of("Contents"), context.register(context.stream("/F Do")));
  return pdf.save({ addDefaultPage: false });
}

/** A grey PNG image of one pixel. */
const PICTURE =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAAAAAA6fptVAAAACklEQVR4nGNoAAAAggCBd81ytgAAAABJRU5ErkJggg==";

/** The PDF with a picture over the whole of each of these pages, counted from 0. */
export async function withScan(
  bytes: Uint8Array,
  pageIndexes: readonly number[],
): Promise<Uint8Array> {
  const pdf = await PDFDocument.load(bytes);
  const picture = await pdf.embedPng(PICTURE);
  const [width, height] = PAGE_SIZE;
  for (const index of pageIndexes) pdf.getPage(index).drawImage(picture, { width, height });
  return pdf.save();
}
