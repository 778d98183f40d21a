import { PDFDocument, PDFHexString, PDFName, PDFString } from "@cantoo/pdf-lib";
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

/** Gives the first page a locked field whose value a script of the form would work out. */
export function addTotal(pdf: PDFDocument): void {
  const [form, page] = [pdf.getForm(), pdf.getPage(0)];
  const total = form.createTextField("total");
  total.setText("500");
  total.enableReadOnly();
  total.addToPage(page, { x: 72, y: 400, width: 150, height: 14 });
  const C = { S: "JavaScript", JS: PDFString.of("event.value = 1") };
  total.acroField.dict.set(PDFName.of("AA"), pdf.context.obj({ C }));
  form.acroForm.dict.set(PDFName.of("CO"), pdf.context.obj([total.ref]));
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

/**
 * The lease with a form, signed. With a level, it is certified so that 1: nothing, 2: its form or 3: its
 * comments, too, may be changed. As some programs do, it has the level in an object of its own.
 */
export async function certifiedLease(level?: 1 | 2 | 3): Promise<Uint8Array> {
  const pdf = await PDFDocument.load(await leasePdf());
  addForm(pdf);
  const { context, catalog } = pdf;
  const unknown = 1_000_000_000;
  const params = context.register(context.obj({ P: level, V: "1.2" }));
  const reference = context.obj({ TransformMethod: "DocMDP", TransformParams: params });
  const signature = context.register(
    context.obj({
      Type: "Sig",
      Filter: "Adobe.PPKLite",
      SubFilter: "adbe.pkcs7.detached",
      ByteRange: [0, unknown, unknown, unknown],
      Contents: PDFHexString.of("00".repeat(64)),
      ...(level && { Reference: context.register(context.obj([reference])) }),
    }),
  );
  const field = { FT: "Sig", T: PDFString.of("author"), V: signature };
  pdf.getForm().acroForm.addField(context.register(context.obj(field)));
  pdf.getForm().acroForm.dict.set(PDFName.of("SigFlags"), context.obj(3));
  if (level) catalog.set(PDFName.of("Perms"), context.obj({ DocMDP: signature }));
  const file = Buffer.from(await pdf.save({ useObjectStreams: false }));
  const start = file.indexOf("<0000");
  const end = file.indexOf(">", start) + 1;
  let place = file.indexOf("/ByteRange");
  for (const offset of [start, end, file.length - end]) {
    place = file.indexOf(String(unknown), place);
    file.write(String(offset).padEnd(10), place);
  }
  return new Uint8Array(file);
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

const XFA_TEMPLATE = `<template xmlns="http://www.xfa.org/schema/xfa-template/3.3/">
<subform name="form" layout="tb"><pageSet><pageArea name="Page" id="Page">
<contentArea x="10mm" y="10mm" w="190mm" h="270mm"/><medium stock="a4" short="210mm" long="297mm"/>
</pageArea></pageSet><subform layout="position" w="190mm" h="200mm">
<draw x="5mm" y="5mm" w="150mm" h="10mm"><value><text>Application for a permit</text></value></draw>
<field name="surname" x="5mm" y="20mm" w="100mm" h="9mm"><ui><textEdit/></ui>
<caption reserve="30mm"><value><text>Surname</text></value></caption></field>
</subform></subform></template>`;

const XFA_DATA = `<xfa:datasets xmlns:xfa="http://www.xfa.org/schema/xfa-data/1.0/">
<xfa:data><form><surname>Okafor</surname></form></xfa:data></xfa:datasets>`;

/** A form whose page is drawn from XML; viewers that can't do so show only "Please wait". */
export async function xfaForm(): Promise<Uint8Array> {
  return withXfa(await samplePdf([paragraph(100, "Please wait")]), { NeedsRendering: true });
}

/** The document with a form in XML, which stands beside its ordinary form if it has one. */
export async function withXfa(bytes: Uint8Array, catalogEntries = {}): Promise<Uint8Array> {
  const pdf = await PDFDocument.load(bytes);
  const form = `<xdp:xdp xmlns:xdp="http://ns.adobe.com/xdp/">${XFA_TEMPLATE}${XFA_DATA}</xdp:xdp>`;
  const reference = pdf.context.register(pdf.context.stream(form));
  pdf.catalog.getOrCreateAcroForm().dict.set(PDFName.of("XFA"), reference);
  for (const [key, value] of Object.entries(catalogEntries)) {
    pdf.catalog.set(PDFName.of(key), pdf.context.obj(value as never));
  }
  return pdf.save();
}
