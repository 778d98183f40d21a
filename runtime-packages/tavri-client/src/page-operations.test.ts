/*
 * Runs the client's page operations against local services and checks the PDFs, texts, usage
 * counters and errors that come back. Page results are opened again and reduced to a short text
 * with one entry per page, so a table row shows the expected order at a glance. Each test calls
 * `start` for its own client, while the five-page sample is made once and shared. The later tables
 * cover requests that must fail, either for a bad page range or for work the local services don't
 * do.
 */
import { inflateSync } from "node:zlib";
import {
  PDFDict,
  PDFDocument,
  type PDFHexString,
  PDFName,
  PDFString,
  type PDFTextField,
} from "@cantoo/pdf-lib";
import { startTestServices } from "@kyr/local-services/testing/services.ts";
import { tokensOf } from "@kyr/local-services/testing/visitor.ts";
import { pageTexts } from "@kyr/pdf-text/document-text.ts";
import { withPdf } from "@kyr/pdf-text/open-pdf.ts";
import { paragraph, samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import { expect, test } from "vitest";
import { VeltraneClient } from "./client.ts";
import type { BufferOutput } from "./workflow-results.ts";

/**
 * Makes one page per text, each holding that text as its only paragraph.
 */
const pdfOf = (...texts: string[]) => samplePdf(texts.map((text) => paragraph(100, text)));
/**
 * Five pages, so the valid indices run from 0 to 4 and from -5 to -1. The expected texts and error
 * messages below depend on this count.
 */
const PDF = await pdfOf("a", "b", "c", "d", "e");

/**
 * A call that still waits for its client, so a table can list it before any service is started.
 */
type Operation<Result = unknown> = (client: VeltraneClient) => Promise<Result>;

/** A client of the local services. `usage` returns the account's counters as a text. */
async function start() {
  // The key is a token from the same local service, so the service has to run before the client
  // can be made.
  const { origin: baseUrl } = await startTestServices();
  const client = new VeltraneClient({ baseUrl, apiKey: (await tokensOf(baseUrl)).access_token });
  // Both counters go into one text because `toBe` compares texts by content, but arrays by
  // identity.
  const usage = async () =>
    JSON.stringify([await client.getUsage("processor"), await client.getUsage("data_extraction")]);
  return { client, usage };
}

/** The pages as their texts, with "_" for a blank one and "@90" for a rotation. */
function pagesOf({ buffer }: BufferOutput): Promise<string> {
  return withPdf(buffer, async (pdf) => {
    const pages = (await pageTexts(pdf)).map(async (text, index) => {
      // `getPage` counts pages from 1, the list of texts from 0.
      const { rotate } = await pdf.getPage(index + 1);
      return (text.trim() || "_") + (rotate ? `@${rotate}` : "");
    });
    // The pages are read concurrently, but `Promise.all` keeps their order.
    return (await Promise.all(pages)).join(" ");
  });
}

// Ranges include both ends and count from either side: `{ start: -2 }` runs to the last page and
// gives "d e". In the last row -3 means page 2, so pages 2 and 3 go and "a b e" stays.
test.each<[string, Operation<BufferOutput | BufferOutput[]>]>([
  ["a b c d e x", async (c) => c.merge([PDF, await pdfOf("x")])],
  ["a b | d e", (c) => c.split(PDF, [{ end: 1 }, { start: -2 }])],
  ["a@270 b@270 c@270 d@270 e@270", (c) => c.rotate(PDF, -90)],
  ["a b@90 c@90 d e", (c) => c.rotate(PDF, 90, { start: 1, end: 2 })],
  ["a b c d@180 e@180", (c) => c.rotate(PDF, 180, { start: 3, end: 4 })],
  ["a@90 b@90 c d e", (c) => c.rotate(PDF, 90, { start: -5, end: -4 })],
  ["a b c d e _", (c) => c.addPage(PDF)],
  ["_ a b c d e", (c) => c.addPage(PDF, 1, 0)],
  ["a b _ _ c d e", (c) => c.addPage(PDF, 2, 2)],
  ["a b c d e _ _", (c) => c.addPage(PDF, 2, 5)],
  ["a b c _ d e", (c) => c.insertBlankPages(PDF, 1, -2)],
  ["e a b", (c) => c.keepPages(PDF, [{ start: -1 }, { end: 1 }])],
  ["b b e", (c) => c.duplicatePages(PDF, [1, 1, -1])],
  ["a c d", (c) => c.deletePages(PDF, [4, 1])],
  ["a b d", (c) => c.deletePages(PDF, [-3, -1])],
  ["a b e", (c) => c.deletePages(PDF, [3, -3])],
])("a page operation gives %s", async (expected, operation) => {
  // `flat` lets a single output and the list from `split` take the same path. Texts of separate
  // documents are joined with " | ".
  const results = [await operation((await start()).client)].flat();
  expect((await Promise.all(results.map(pagesOf))).join(" | ")).toBe(expected);
});

// All three inputs use the same field names. The first copy keeps `costs`, later ones get a number
// on that topmost name, and each sum script must name the renamed field, or it would add up the
// rent of another copy.
test("each copy of a form keeps its own values and sums when they are merged", async () => {
  const formOf = async (rent: string) => {
    const pdf = await PDFDocument.create();
    for (const _ of ["first", "second"]) pdf.addPage();
    const fields = ["costs.rent", "costs.sum"].map((name) => pdf.getForm().createTextField(name));
    // Each field is placed on both pages, so it has two widgets but is still one field in
    // `getFields`.
    for (const page of pdf.getPages()) for (const field of fields) field.addToPage(page);
    fields[0]!.setText(rent);
    const JS = PDFString.of('AFSimple_Calculate("SUM", new Array("costs.rent"));');
    const calculation = pdf.context.obj({ C: { S: "JavaScript", JS } });
    // `AA` holds a field's additional actions, and `C` in it is the script that recalculates the
    // value.
    fields[1]!.acroField.dict.set(PDFName.of("AA"), calculation);
    return pdf.save();
  };
  const [low, high] = [await formOf("900"), await formOf("1200")];
  // The third input is the very same bytes as the first, so copies can't be told apart by their
  // content.
  const { buffer } = await (await start()).client.merge([low, high, low]);
  const merged = (await PDFDocument.load(buffer)).getForm().getFields();
  const shown = merged.map((field) => {
    // Only the sum fields have this entry. For a rent field the lookup gives undefined, and its
    // text is shown instead.
    const events = field.acroField.dict.lookupMaybe(PDFName.of("AA"), PDFDict);
    const script = events?.lookup(PDFName.of("C"), PDFDict).lookup(PDFName.of("JS"));
    // Takes the quoted field name out of the script: `new Array("costs.rent")` gives `costs.rent`.
    const sum = script && /"(costs.*)"/.exec((script as PDFHexString).decodeText())?.[1];
    return `${field.getName()} = ${sum ?? (field as PDFTextField).getText()}`;
  });
  expect(shown).toEqual([
    "costs.rent = 900",
    "costs.sum = costs.rent",
    "costs (2).rent = 1200",
    "costs (2).sum = costs (2).rent",
    "costs (3).rent = 900",
    "costs (3).sum = costs (3).rent",
  ]);
});

/** Each page draws a form that draws another one with the text. All share one list of resources. */
async function pdfOfSharedForms(...texts: string[]): Promise<Uint8Array> {
  const pdf = await PDFDocument.create();
  const { context } = pdf;
  const forms = context.obj({});
  const Font = { F: { Type: "Font", Subtype: "Type1", BaseFont: "Helvetica" } };
  // `forms` is registered while still empty. The loop below fills the same object, which is
  // written out at `save`.
  const Resources = context.register(context.obj({ Font, XObject: context.register(forms) }));
  const stream = (content: string, members = {}) =>
    context.register(context.flateStream(content, members));
  // Every form refers to the shared resources, so a kept page can still reach the forms of a
  // deleted one by name.
  const form = { Subtype: "Form", BBox: [0, 0, 500, 500], Resources };
  for (const [index, text] of texts.entries()) {
    // Page 0 draws `Outer0`, which draws `Inner0`, which holds the text. The page's own content
    // never names the inner form, so finding what a page uses means following both steps.
    forms.set(PDFName.of(`Inner${index}`), stream(`BT /F 12 Tf 50 50 Td (${text}) Tj ET`, form));
    forms.set(PDFName.of(`Outer${index}`), stream(`/Inner${index} Do`, form));
    const { node } = pdf.addPage();
    node.set(PDFName.of("Resources"), Resources);
    node.set(PDFName.of("Contents"), stream(`/Outer${index} Do`));
  }
  return pdf.save();
}

// The text must be gone from the bytes of the file, not only from the pages a reader shows.
test.each([
  ["its own content", pdfOf],
  ["shared resources", pdfOfSharedForms],
])("no text that a deleted page has in %s stays in the file", async (_, makePdf) => {
  const { client } = await start();
  const original = await makePdf("kept", "secret");
  /** Every stream of the file, unpacked, with the hexadecimal texts in it decoded. */
  const contentOf = (bytes: Uint8Array) =>
    [
      ...Buffer.from(bytes)
        .toString("latin1")
        .matchAll(/\bstream\r?\n(.*?)endstream/gs),
    ]
      .map(([, data]) => Buffer.from(data!, "latin1"))
      .map((data) => (data[0] === 0x78 ? inflateSync(data) : data).toString("latin1"))
      .join()
      .replace(/<([0-9A-F]+)>/gi, (_, hex) => Buffer.from(hex, "hex").toString());
  // Proves that `contentOf` can find the text at all, since the last check would otherwise pass
  // for any file. Streams that begin with 0x78, the usual first byte of zlib data, are inflated
  // and others are read as they are.
  expect(contentOf(original)).toContain("secret");
  const result = await client.deletePages(original, [1]);
  expect(await pagesOf(result)).toBe("kept");
  const content = contentOf(result.buffer);
  // Shows that the streams of the result can be read too, so the absence of "secret" means
  // something.
  expect(content).toContain("kept");
  expect(content).not.toContain("secret");
});

test("text is extracted by page and as Markdown, and paid for", async () => {
  const { client, usage } = await start();
  const before = await usage();
  // The last page comes back with the index 0: the result numbers the pages of the extracted
  // range, not those of the source.
  expect((await client.extractText(PDF, { start: -1 })).data).toEqual({
    pages: [{ pageIndex: 0, plainText: "e\n" }],
  });
  expect(await client.convert(PDF, "markdown")).toMatchObject({ content: "a\n\nb\n\nc\n\nd\n\ne" });
  expect(await client.parseToMarkdown(PDF, "text")).toBe("a\n\nb\n\nc\n\nd\n\ne");
  expect(await client.workflow().addFilePart(PDF).dryRun()).toMatchObject({ success: true });
  // Compares the counters once after all the calls, so it shows that something was charged, not
  // which call.
  expect(await usage()).not.toBe(before);
});

// The first row and the last two get their message from the client, after a failed first attempt
// has told it the page count. In the second row the service's own message passes through. The
// split has two bad ranges and must report the earlier one.
test.each<[string, Operation]>([
  [
    'Page range {"start":1,"end":5} is not within a document of 5 pages',
    (c) => c.rotate(PDF, 90, { start: 1, end: 5 }),
  ],
  ["out of range in document with 5 pages", (c) => c.addPage(PDF, 1, 7)],
  ["Pages 3 to 1 are out of range", (c) => c.split(PDF, [{}, { start: 3, end: 1 }, { start: 9 }])],
  ["Page index 5 is out of range in a document with 5 pages", (c) => c.deletePages(PDF, [5])],
  ["You cannot delete all pages from a document", (c) => c.deletePages(PDF, [0, 1, 2, -2, -1])],
])("a bad range is refused: %s", async (message, operation) => {
  await expect(operation((await start()).client)).rejects.toThrow(message);
});

test.each<[string, Operation]>([
  ['"ocr" in parts.0.actions.0.type', (c) => c.ocr(PDF, "english")],
  ["a URL in parts.0.file", (c) => c.rotate("https://files.example/a.pdf", 90)],
  ["user_password in output", (c) => c.passwordProtect(PDF, "secret", "")],
  ["this format in output.type", (c) => c.convert(PDF, "docx")],
  ["in output.plainText", (c) => c.extractTable(PDF)],
  ["this file: it is no readable PDF", (c) => c.rotate(Buffer.from("text"), 90)],
  ["signing", (c) => c.sign(PDF)],
  ["redaction", (c) => c.createRedactionsAI(PDF, "names")],
  ['"agentic" in mode', (c) => c.parse(PDF)],
  ["a file without text", async (c) => c.parseToMarkdown(await samplePdf([[]]), "text")],
  ["field extraction", (c) => c.extractFields(PDF, { schema: {} })],
])(
  "what can't be done on this machine is refused free of charge: %s",
  async (reason, operation) => {
    const { client, usage } = await start();
    const before = await usage();
    // `toMatchObject` would compare a plain text in full, and the rows give only a part of the
    // message.
    const message = expect.stringContaining(reason);
    await expect(operation(client)).rejects.toMatchObject({ statusCode: 501, message });
    // A refusal has to leave both counters exactly as they were.
    expect(await usage()).toBe(before);
  },
);
