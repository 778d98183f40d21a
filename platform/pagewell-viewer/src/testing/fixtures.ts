import { PDFDocument, PDFName, PDFString } from "@cantoo/pdf-lib";
import { paragraph, samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import { nodePdfOpener } from "../edits/open-in-node.ts";
import { editUnopenedPdf } from "../edits/unopened-pdf.ts";

export const open = nodePdfOpener();

/** The script operations on a file, to read what was saved in it or to prepare it. */
export function unopened(bytes: Uint8Array) {
  return editUnopenedPdf(open, bytes);
}

/** A lease whose every page has the same two paragraphs below a heading with its number. */
export function leasePdf(pageCount = 3, turnedBy = 0): Promise<Uint8Array> {
  const pages = Array.from({ length: pageCount }, (_, index) => [
    ...paragraph(100, `Section ${index + 1}`),
    ...paragraph(
      150,
      "The notice period is ninety days, counted from the end of the cal-",
      "endar month.",
    ),
    ...paragraph(250, "The deposit is paid back in full."),
  ]);
  return samplePdf(pages, { turnedBy });
}

/** The lease, altered with pdf-lib. */
export async function alteredLease(alter: (pdf: PDFDocument) => unknown): Promise<Uint8Array> {
  const pdf = await PDFDocument.load(await leasePdf());
  await alter(pdf);
  return pdf.save();
}

/** Gives the first page a text field, a checkbox, a radio group with "yearly" chosen, and a choice. */
export function addForm(pdf: PDFDocument): void {
  const [form, page] = [pdf.getForm(), pdf.getPage(0)];
  const box = (y: number, width = 14) => ({ x: 72, y, width, height: 14 });
  const surname = form.createTextField("surname");
  surname.setMaxLength(12);
  surname.addToPage(page, box(540, 150));
  form.createCheckBox("agree").addToPage(page, box(510));
  const plan = form.createRadioGroup("plan");
  plan.addOptionToPage("monthly", page, box(480));
  plan.addOptionToPage("yearly", page, box(460));
  plan.select("yearly");
  const city = form.createDropdown("city");
  city.addOptions(["Graz", "Linz"]);
  city.addToPage(page, box(430, 150));
}

/** Puts an annotation with these dictionary entries on the first page. */
export function addAnnotation(pdf: PDFDocument, entries: Record<string, unknown>): void {
  const dictionary = pdf.context.obj({ Type: "Annot", ...entries } as never);
  pdf.getPage(0).node.addAnnot(pdf.context.register(dictionary));
}

export function addStickyNote(pdf: PDFDocument): void {
  addAnnotation(pdf, {
    Subtype: "Text",
    Rect: [400, 700, 420, 720],
    Name: PDFName.of("Comment"),
    Contents: PDFString.of("Ask the landlord"),
    T: PDFString.of("Ben"),
  });
}

/** Puts the first page's dictionary into the page tree itself, where no later revision can replace it. */
export function inlineFirstPage(pdf: PDFDocument): void {
  pdf.catalog.Pages().Kids().set(0, pdf.getPage(0).node);
}

/** The lease, encrypted. Without a user password it opens, with only the given permissions. */
export function encryptedLease(options: Parameters<PDFDocument["encrypt"]>[0]) {
  return alteredLease((pdf) => {
    addForm(pdf);
    pdf.encrypt({ ownerPassword: "owner", ...options });
  });
}

/** The bytes followed by a revision whose cross-reference offset points nowhere. */
export function withDamagedRevision(bytes: Uint8Array): Uint8Array {
  return new Uint8Array(Buffer.concat([bytes, Buffer.from("\nstartxref\n20\n%%EOF\n")]));
}

/** How many versions `after` adds to `before`. Throws unless it begins with exactly those bytes. */
export function versionsAdded(before: Uint8Array, after: Uint8Array): number {
  if (Buffer.compare(before, after.subarray(0, before.length)) !== 0) {
    throw new Error("The earlier bytes were changed.");
  }
  return Buffer.from(after.subarray(before.length)).toString("latin1").split("%%EOF").length - 1;
}
