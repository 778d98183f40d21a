/*
 * Each row builds a small document, opens its bytes as an import, and compares the formats for
 * which `copyGapsOf` gives a warning with those expected. The helpers make the content that
 * matters to it: headers, drawings, fields, headings and formulas. The words of a warning aren't
 * compared, just whether there is one.
 */
import { expect, test } from "vitest";
import { storeOf } from "../document/document.ts";
import { open } from "../testing/documents.ts";
import { docxOf, field, paragraph, picture, run } from "../testing/docx-fixture.ts";
import { copyGapsOf } from "./copy-gaps.ts";

/**
 * The results are filtered from this list and compared in its order, so "pdf" has to stand before
 * the others in each expectation.
 */
const FORMATS = ["docx", "pdf", "odt", "rtf", "markdown"] as const;
const WITHOUT_PAGES = ["odt", "rtf", "markdown"];

/**
 * Without a second argument the header has an empty paragraph, which mustn't count as a
 * letterhead.
 */
const letter = (content: string, header = "") =>
  docxOf(paragraph(["See: ", content]), { header: paragraph(header) });
/**
 * The `uri` decides: one that names a chart counts as a gap, one that names a shape doesn't.
 */
const drawing = (kind: string) =>
  `<w:r><w:drawing><wp:inline><a:graphic><a:graphicData uri="${kind}"/></a:graphic></wp:inline></w:drawing></w:r>`;
/** A picture with another one, which this relationship leads to. */
const groupWith = (id: string) =>
  picture().replace(
    /<pic:pic>.*<\/pic:pic>/s,
    (each) => `<wpg:wgp>${each}${each.replace('"picture"', `"${id}"`)}</wpg:wgp>`,
  );
/**
 * The entry links to the bookmark that `listed` has around its text. A heading "Pets" has no entry
 * here, so the list lacks it.
 */
const contents = field(
  "TOC \\o",
  `<w:hyperlink w:anchor="_Toc1">${run("Rent")}<w:r><w:tab/></w:r>${run("2")}</w:hyperlink>`,
);
const heading = (...content: string[]) => paragraph(content, '<w:outlineLvl w:val="0"/>');
const listed = heading(
  '<w:bookmarkStart w:id="1" w:name="_Toc1"/>',
  run("Rent"),
  '<w:bookmarkEnd w:id="1"/>',
);
/**
 * Its characters alone read "ab", which loses the division, unlike "E=m", which is the same in one
 * line.
 */
const FRACTION =
  "<m:oMath><m:f><m:num><m:r><m:t>a</m:t></m:r></m:num><m:den><m:r><m:t>b</m:t></m:r></m:den></m:f></m:oMath>";
/**
 * What such an import lost is missing from each copy, so even DOCX is expected to warn.
 */
const rtf = new TextEncoder().encode("{\\rtf1{\\header Our Lettings\\par}Dear tenant\\par}");

test.each([
  ["plain text", letter(""), []],
  ["a letterhead", letter("", "Our Lettings"), WITHOUT_PAGES],
  ["a letterhead in an RTF file", rtf, FORMATS],
  ["a photo", letter(picture()), WITHOUT_PAGES],
  [
    "a picture of an unknown format",
    letter(picture().replace('r:embed="picture"', 'r:embed="styles"')),
    ["pdf", ...WITHOUT_PAGES],
  ],
  ["a group of pictures", letter(groupWith("picture")), WITHOUT_PAGES],
  ["a group with one of an unknown format", letter(groupWith("styles")), ["pdf", ...WITHOUT_PAGES]],
  [
    "an arrow",
    letter(drawing("http://schemas.microsoft.com/office/word/2010/wordprocessingShape")),
    [],
  ],
  [
    "a chart",
    letter(drawing("http://schemas.openxmlformats.org/drawingml/2006/chart")),
    ["pdf", ...WITHOUT_PAGES],
  ],
  ["an embedded table", letter("<w:r><w:object/></w:r>"), ["pdf", ...WITHOUT_PAGES]],
  ["an equation as it was set", letter(FRACTION), ["pdf", ...WITHOUT_PAGES]],
  ["an equation that is one line", letter("<m:oMath><m:r><m:t>E=m</m:t></m:r></m:oMath>"), []],
  ["a number within a sentence", letter(field("LISTNUM \\l 4", [])), ["pdf"]],
  ["numbered lines", docxOf(paragraph("1", "<w:sectPr><w:lnNumType/></w:sectPr>")), ["pdf"]],
  ["the right pages of contents", letter(field("TOC \\o", "Rent 2")), []],
  ["no heading in their contents", docxOf(paragraph(contents) + listed + heading("")), []],
  [
    "a new heading in their contents",
    docxOf(paragraph(contents) + listed + heading("Pets")),
    ["pdf"],
  ],
  ["the right pages of authorities", letter(field("TOA", "Coldman v Hill 4, 6")), ["pdf"]],
])("copies that lack %s are known", async (_, bytes, expected) => {
  const store = storeOf(await open(bytes, ""));
  expect(FORMATS.filter((format) => copyGapsOf(store, format))).toEqual(expected);
});
