import { PDFDocument, type PDFFont, type PDFPage, rgb, StandardFonts } from "@cantoo/pdf-lib";
import { headingSizeOf } from "../edits/styles.ts";
import { flattened, type OutlineBlock, type OutlineParagraph, type Span } from "./outline.ts";

// All lengths are in points.
const PAGE: [number, number] = [612, 792];
const MARGIN = 72;
const TEXT_WIDTH = PAGE[0] - 2 * MARGIN;
const BODY_SIZE = 11;
const LEADING = 1.3;
const PARAGRAPH_GAP = 6;
const LIST_INDENT = 28;
const CELL_PADDING = 4;

/** Regular, bold, italic, and both. */
type Fonts = readonly PDFFont[];

interface Word extends Span {
  font: PDFFont;
  x: number;
  width: number;
}

interface Line {
  words: Word[];
  size: number;
  height: number;
}

/** Writes wrapped text in the standard fonts. Throws when the text has a character that they lack. */
export async function writePdf(outline: readonly OutlineBlock[]): Promise<Uint8Array> {
  const pdf = await PDFDocument.create({ updateMetadata: false });
  const { Helvetica, HelveticaBold, HelveticaOblique, HelveticaBoldOblique } = StandardFonts;
  const fonts = [Helvetica, HelveticaBold, HelveticaOblique, HelveticaBoldOblique].map((name) =>
    pdf.embedStandardFont(name),
  );
  checkCharacters(outline, fonts[0]!);
  let page = pdf.addPage(PAGE);
  let y = PAGE[1] - MARGIN;

  /** Draws columns of lines side by side, going on to new pages as needed. */
  function drawColumns(columns: Line[][], framed: boolean) {
    const width = TEXT_WIDTH / columns.length;
    const padding = framed ? CELL_PADDING : 0;
    while (columns.some((lines) => lines.length > 0)) {
      const bottoms = columns.map((lines, index) =>
        drawLines(page, lines, MARGIN + index * width + padding, y - padding),
      );
      const bottom = Math.min(...bottoms);
      if (framed && bottom < y - padding) {
        for (const index of columns.keys()) {
          page.drawRectangle({
            x: MARGIN + index * width,
            y: bottom,
            width,
            height: y - bottom,
            borderWidth: 0.5,
            borderColor: rgb(0, 0, 0),
          });
        }
      }
      y = bottom;
      if (columns.every((lines) => lines.length === 0)) return;
      page = pdf.addPage(PAGE);
      y = PAGE[1] - MARGIN;
    }
  }

  for (const block of outline) {
    if (block.kind === "paragraph") drawColumns([linesOf(block, TEXT_WIDTH, fonts)], false);
    else {
      for (const cells of block.rows) {
        const width = TEXT_WIDTH / cells.length - 2 * CELL_PADDING;
        drawColumns(
          cells.map((blocks) => flattened(blocks).flatMap((each) => linesOf(each, width, fonts))),
          true,
        );
      }
      y -= PARAGRAPH_GAP;
    }
  }
  return pdf.save();
}

function printable(text: string): string {
  return text.replaceAll("\t", "    ").replaceAll("\u00ad", "").replaceAll("\u2011", "-");
}

function checkCharacters(outline: readonly OutlineBlock[], font: PDFFont): void {
  const known = new Set([10, ...font.getCharacterSet()]);
  for (const { spans, item } of flattened(outline)) {
    const text = printable((item?.label ?? "") + spans.map((span) => span.text).join(""));
    const missing = [...text].find((character) => !known.has(character.codePointAt(0)!));
    if (missing)
      throw new Error(
        `The document can't be exported as PDF: the standard fonts lack the character "${missing}".`,
      );
  }
}

/** Draws and removes the lines that fit on the page, and returns where they end. */
function drawLines(page: PDFPage, lines: Line[], left: number, top: number): number {
  let y = top;
  while (lines[0] && y - lines[0].height >= MARGIN) {
    const { words, size, height } = lines.shift()!;
    const baseline = y - size;
    for (const { text, font, x, width, underline, strikeout } of words) {
      page.drawText(text, { x: left + x, y: baseline, font, size });
      for (const rise of [...(underline ? [-0.12] : []), ...(strikeout ? [0.3] : [])]) {
        const level = baseline + rise * size;
        page.drawLine({
          start: { x: left + x, y: level },
          end: { x: left + x + width, y: level },
          thickness: 0.5,
        });
      }
    }
    y -= height;
  }
  return y;
}

function linesOf({ spans, heading, item }: OutlineParagraph, width: number, fonts: Fonts): Line[] {
  const size = heading ? headingSizeOf(heading) : BODY_SIZE;
  const indent = item ? Math.min(LIST_INDENT * (item.level + 1), width / 2) : 0;
  const lines: Line[] = [{ words: [], size, height: size * LEADING }];
  let x = item ? Math.max(0, indent - LIST_INDENT) : 0;
  const breakLine = () => {
    lines.push({ words: [], size, height: size * LEADING });
    x = indent;
  };

  function place(span: Span, text: string): void {
    const font = fonts[(span.bold || heading ? 1 : 0) + (span.italic ? 2 : 0)]!;
    const visible = font.widthOfTextAtSize(text.trimEnd(), size);
    if (visible > width - indent && text.trimEnd().length > 1) {
      for (const character of text) place(span, character);
      return;
    }
    if (x + visible > width && x > indent) breakLine();
    const advance = font.widthOfTextAtSize(text, size);
    lines.at(-1)!.words.push({ ...span, text, font, x, width: advance });
    x += advance;
  }

  if (item) place({ text: "" }, `${item.label} `);
  x = Math.max(x, indent);
  for (const span of spans) {
    for (const [word] of printable(span.text).matchAll(/\n|[^ \n]+ *| +/g)) {
      if (word === "\n") breakLine();
      else place(span, word);
    }
  }
  lines.at(-1)!.height += PARAGRAPH_GAP;
  return lines;
}
