import type { PDFDocumentProxy, PDFPageProxy } from "pdfjs-dist";
import { pageAt, pagesOf } from "./documents.ts";
import { boxAround, clipToPage, type PageRect, type PdfBox, toPageRect } from "./page-geometry.ts";
import { boxOf, type Run } from "./text-run.ts";
import { typedRuns } from "./typed-text.ts";

/** One occurrence of a text, with a rectangle for each line that it touches. */
export interface TextMatch {
  pageIndex: number;
  rects: PageRect[];
}

/** The text of a page, line by line, with what was typed onto it at the end. */
export async function getPageText(document: PDFDocumentProxy, pageIndex: number): Promise<string> {
  const runs = await runsOf(await pageAt(document, pageIndex));
  return runs.map(({ str, hasEOL }) => (hasEOL ? `${str}\n` : str)).join("");
}

/**
 * Finds the visible occurrences of a text on one page or on all, whatever its letter case, white space
 * and hyphenation.
 */
export async function findText(
  document: PDFDocumentProxy,
  text: string,
  pageIndex?: number,
): Promise<TextMatch[]> {
  const needle = fold(text);
  if (needle === "") throw new Error("The text to find is empty.");
  if (document.isPureXfa) {
    throw new Error("This form is made of XML (XFA). It can be read, but no text can be located.");
  }
  const matches: TextMatch[] = [];
  for await (const page of pagesOf(document, pageIndex)) {
    const { folded, sources } = foldRuns(await runsOf(page));
    for (
      let at = folded.indexOf(needle);
      at >= 0;
      at = folded.indexOf(needle, at + needle.length)
    ) {
      const byRun = Map.groupBy(sources.slice(at, at + needle.length), ({ run }) => run);
      const boxes = [...byRun].map(([run, hits]) => boxOf(run, hits[0]!.start, hits.at(-1)!.end));
      const rects = joinLines(boxes).flatMap((box) => clipToPage(page, toPageRect(page, box)));
      if (rects.length > 0) matches.push({ pageIndex: page.pageNumber - 1, rects });
    }
  }
  return matches;
}

/** What is printed on a page, and then what people have typed there. */
async function runsOf(page: PDFPageProxy): Promise<Run[]> {
  const { items, styles } = await page.getTextContent();
  const printed = items.flatMap((item) =>
    "str" in item ? { ...item, hasEOL: item.hasEOL ?? true, style: styles[item.fontName] } : [],
  );
  const typed = await typedRuns(page);
  const last = printed.pop();
  return [
    ...printed,
    ...(last ? [{ ...last, hasEOL: last.hasEOL || typed.length > 0 }] : []),
    ...typed,
  ];
}

function fold(text: string): string {
  return text
    .normalize("NFKD")
    .toLowerCase()
    .replace(/[\s\u00ad\u2010-\u2015-]/g, "")
    .replace(/[‘’]/g, "'")
    .replace(/[“”]/g, '"')
    .replaceAll("ς", "σ");
}

/** The folded text of a page, and for each of its code units the character that it came from. */
function foldRuns(runs: Run[]) {
  let folded = "";
  const sources: { run: Run; start: number; end: number }[] = [];
  for (const run of runs) {
    let start = 0;
    for (const character of run.str) {
      const source = { run, start, end: start + character.length };
      folded += fold(character);
      while (sources.length < folded.length) sources.push(source);
      start = source.end;
    }
  }
  return { folded, sources };
}

/** Joins neighbouring boxes of one line. */
function joinLines(boxes: PdfBox[]): PdfBox[] {
  const lines: PdfBox[] = [];
  for (const box of boxes) {
    const last = lines.at(-1);
    if (last && continuesLine(last, box)) lines[lines.length - 1] = boxAround([...last, ...box]);
    else lines.push(box);
  }
  return lines;
}

function continuesLine(line: PdfBox, next: PdfBox): boolean {
  const height = Math.min(line[3] - line[1], next[3] - next[1]);
  const sharedHeight = Math.min(line[3], next[3]) - Math.max(line[1], next[1]);
  const gap = Math.max(next[0] - line[2], line[0] - next[2]);
  const isSideways = line[3] - line[1] > 2 * height || next[3] - next[1] > 2 * height;
  return !isSideways && sharedHeight > height / 2 && gap < height && gap > -height / 2;
}
