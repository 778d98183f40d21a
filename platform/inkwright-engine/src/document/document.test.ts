import { expect, test } from "vitest";
import type { Draft } from "../draft/types.ts";
import {
  edit,
  markupOf,
  open,
  openFixture,
  paragraphAt,
  read,
  textsOf,
} from "../testing/documents.ts";
import { docxOf, paragraph, partsOf, zipOf } from "../testing/docx-fixture.ts";
import { mixedDocument } from "../testing/mixed-document.ts";
import { createDocumentSystem } from "./system.ts";

const append = (text: string) => (draft: Draft) =>
  void paragraphAt(draft, 0).asTextView().addInlineText(text);

test("an unedited document exports as the same bytes, also after edits that cancel out", async () => {
  const document = await open(mixedDocument());
  await read(document, append("never"));
  await edit(document, (draft) => {
    const view = paragraphAt(draft, 0).asTextView();
    view.setText("", view.addInlineText("x"));
  });
  expect(await document.export({ format: "docx" })).toEqual(mixedDocument());
});

test("a document whose content type is that of all its XML is saved as the same bytes", async () => {
  const files = partsOf(docxOf(paragraph("text")));
  const types = files["[Content_Types].xml"]!.replace(
    'Override PartName="/word/document.xml"',
    'Default Extension="XML"',
  );
  const bytes = zipOf({ ...files, "[Content_Types].xml": types });
  expect(await (await open(bytes)).export({ format: "docx" })).toEqual(bytes);
});

test("an edit leaves other parts and other blocks as they were", async () => {
  const document = await open(mixedDocument());
  await edit(document, append("!"));
  const { "word/document.xml": after, ...others } = partsOf(
    await document.export({ format: "docx" }),
  );
  const { "word/document.xml": before, ...original } = partsOf(mixedDocument());
  expect(others).toEqual(original);
  expect(
    after!
      .replace(/^<\?.*\?>\s*/, "")
      .replace("Agreement!", "Agreement")
      .replaceAll("<w:p/>", "<w:p></w:p>"),
  ).toBe(before);
});

test("revision ids and the JSON string survive saving and loading", async () => {
  const document = await open(mixedDocument());
  await edit(document, append("!"), "Bob");
  const system = createDocumentSystem();
  const json = await document.saveDocumentJSONString();
  const ids = (draft: Draft) =>
    draft
      .revisions()
      .all()
      .map(({ id }) => id);
  for (const copy of [
    await system.loadDocument(JSON.parse(json)),
    await open(new TextEncoder().encode(json), "copy.docjson"),
  ]) {
    expect(await copy.saveDocumentJSONString()).toBe(json);
    expect(await read(copy, ids)).toEqual(["91"]);
  }
});

test("a failing callback changes nothing, handles can't be cloned, and an ended draft refuses changes", async () => {
  const document = await openFixture(paragraph("a"));
  const cloning = edit(document, (draft) => [
    append("b")(draft),
    structuredClone(paragraphAt(draft, 0)),
  ]);
  await expect(cloning).rejects.toThrow("could not be cloned");
  const ended = await read(document, (draft) => draft);
  expect(() => append("c")(ended)).toThrow("has ended");
  expect(await textsOf(document)).toEqual(["a"]);
});

test("transactions queue; one that hangs stops blocking, and can't commit over a later change", async () => {
  const document = await openFixture(paragraph("a"));
  const release = Promise.withResolvers<void>();
  const slow = document.transaction(async ({ draft }) => {
    append("slow")(draft);
    await release.promise;
    return { commit: true, result: null };
  });
  await Promise.all([edit(document, append("b")), edit(document, append("c"))]);
  release.resolve();
  await expect(slow).rejects.toThrow("changed while the transaction ran");
  expect(await textsOf(document)).toEqual(["abc"]);
});

const FILES = partsOf(docxOf(paragraph("text")));
const withMain = (change: (markup: string) => string) =>
  zipOf({ ...FILES, "word/document.xml": change(FILES["word/document.xml"]!) });

test("names are read by namespace, and the strict format stays strict in new parts", async () => {
  const strict = "http://purl.oclc.org/ooxml/wordprocessingml/main";
  const markup = `\ufeff<x:document xmlns:x="${strict}" xmlns:w="urn:other">\n <x:body>\n <x:p w:a="1"><x:r><x:t>text</x:t></x:r></x:p></x:body></x:document>`;
  const document = await open(withMain(() => markup));
  await edit(document, (draft) =>
    paragraphAt(draft, 0).setParagraphProperties({ styleId: "Title" }),
  );
  const bytes = await document.export({ format: "docx" });
  expect(await textsOf(await open(bytes))).toEqual(["text"]);
  expect(partsOf(bytes)["word/styles.xml"]).toContain(strict);
  expect(await markupOf(document)).toContain('w_:a="1"');
});

/** Changes a field of the directory's entry for the main part. */
function lying(fieldOffset: number, value: number): Uint8Array {
  const bytes = docxOf(paragraph("text"));
  const entry = Buffer.from(bytes).lastIndexOf("word/document.xml") - 46;
  new DataView(bytes.buffer).setUint32(entry + fieldOffset, value, true);
  return bytes;
}

test.each([
  ["encrypted", Uint8Array.fromHex("d0cf11e0a1b11ae1"), "protected by a password"],
  ["empty", new Uint8Array(), "it is empty"],
  ["truncated", mixedDocument().subarray(0, 900), "not a whole ZIP package"],
  ["of a wrong checksum", lying(16, 1), "word/document.xml is damaged"],
  ["larger than it claims", lying(24, 10), "word/document.xml is damaged"],
  ["a bomb", lying(24, 600_000_000), "more than 500 MB"],
  ["pointing outside itself", lying(42, 9_000_000), "not a whole ZIP package"],
  [
    "with a DOCTYPE",
    withMain((markup) => `<!DOCTYPE a [<!ENTITY b SYSTEM "file:///x">]>${markup}`),
    "DOCTYPE",
  ],
  ["malformed", withMain((markup) => markup.slice(0, -5)), "is not valid"],
  ["nested without end", withMain(() => "<a>".repeat(5000)), "nested too deeply"],
  ["a spreadsheet", withMain(() => "<workbook/>"), "not a word-processing document"],
  ["another archive", zipOf({ "a.txt": "a" }), "no main document part"],
])("a package that is %s is refused in one sentence", async (_, bytes, reason) => {
  const error = await open(bytes, "bad.docx").catch((caught) => caught);
  expect(error).toMatchObject({
    name: "DocumentImportError",
    message: expect.stringMatching(/^"bad.docx" can't be opened: [^\n]+\.$/),
  });
  expect(error.message).toContain(reason);
});
