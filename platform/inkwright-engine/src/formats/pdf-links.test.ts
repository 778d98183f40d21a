import { withPdf } from "@kyr/pdf-text/open-pdf.ts";
import { expect, test } from "vitest";
import { open } from "../testing/documents.ts";
import { docxOf, field, note, noteReference, paragraph, run } from "../testing/docx-fixture.ts";

/** Where each link of a page leads: an address, or the text at the top of the place. */
async function linksIn(pdf: Uint8Array, number = 1) {
  return withPdf(pdf, async (document) => {
    const annotations = await (await document.getPage(number)).getAnnotations();
    return Promise.all(
      annotations.map(async ({ url, dest, rect }) => {
        const [left, bottom, right, top] = rect;
        expect(right - left).toBeLessThan(200);
        expect(top - bottom).toBeLessThan(20);
        if (url) return url;
        const [page, , , height] = dest;
        const target = await document.getPage((await document.getPageIndex(page)) + 1);
        const { items } = await target.getTextContent();
        return items.flatMap((item) =>
          "str" in item && item.str.trim() && item.transform[5] < height ? item.str : [],
        )[0];
      }),
    );
  });
}

const marked = (name: string) => `<w:bookmarkStart w:id="1" w:name="${name}"/>`;

test("links, references, contents lines and notes of a PDF copy lead to their place", async () => {
  const web = field(' HYPERLINK "https://a.example/list(1)?a=b c" \\l "part" ', [
    run("our ", "<w:b/>"),
    "list",
  ]);
  const pageBreak = '<w:r><w:br w:type="page"/></w:r>';
  const body = [
    paragraph(`<w:hyperlink w:anchor="_toc1">${run("Rent")}<w:r><w:tab/></w:r></w:hyperlink>`),
    paragraph([web, " and clause ", field(" REF _Ref2 \\r \\h ", "2"), " on page "]),
    paragraph(field(" PAGEREF _ref2 \\h ", "1")),
    paragraph(["Due", noteReference(3)]),
    paragraph(field(" REF gone \\h ", "lost")),
    ...["javascript:alert(1)", "file:///etc/passwd", "notes.docx"].map((address) =>
      paragraph(field(` HYPERLINK "${address}" `, "no")),
    ),
    paragraph([pageBreak, marked("_Toc1"), "Rent"]),
    marked("_Ref2"),
    paragraph("Deposit"),
  ];
  const document = await open(docxOf(body, { footnotes: note(3, " In cash.") }));
  expect(await linksIn(await document.export({ format: "pdf" }))).toEqual([
    "Rent",
    "https://a.example/list(1)?a=b%20c#part",
    "Deposit",
    "Deposit",
    "1",
  ]);
});
