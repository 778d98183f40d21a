/*
 * Checks how a PDF is divided into its saved states, first on files that a PDF library wrote and
 * then on tiny handmade ones. The handmade files come from one builder whose parts a case can
 * override, so that each case departs from a valid file in a single respect. Accepted variants
 * must yield one revision that spans the file; rejected ones must fail alone, yet not hide a good
 * revision appended to them.
 */
import { PDFDocument } from "@cantoo/pdf-lib";
import { expect, test } from "vitest";
import { currentPdfVersion, enumeratePdfRevisions, isPdf, sliceRevision } from "./pdf-revisions.ts";
import { sha256Hex } from "./renditions.ts";

/**
 * One character becomes one byte, so string lengths serve as byte offsets and "\xef" stays a
 * single byte.
 */
const latin1 = (text: string) => Buffer.from(text, "latin1");

/** A file of one revision whose "startxref" points at `target`, which begins with an "xref" table. */
function pdf({
  section = "xref\n0 0\ntrailer\n<<>>",
  operand = (offset: number) => `${offset}`,
  between = "\n",
  before = "",
  end = "\n",
} = {}): string {
  // 29 bytes long, so the default operand is 29. It counts from "%PDF-" and leaves out `before`,
  // as the lister adds the header's position itself.
  const head = "%PDF-1.7\n1 0 obj\n<<>>\nendobj\n";
  return `${before}${head}${section}\nstartxref\n${operand(head.length)}${between}%%EOF${end}`;
}

test("lists each state that a PDF was saved in, and cuts back to it", async () => {
  const document = await PDFDocument.create();
  document.addPage();
  document.setTitle("First");
  let file: Uint8Array = await document.save({ useObjectStreams: false });
  for (const title of ["Second", "Third"]) {
    // Each update starts from the previous result, so the earlier file stays as a prefix of the
    // new one.
    const update = await PDFDocument.load(file, { forIncrementalUpdate: true });
    update.setTitle(title);
    file = await update.commit();
  }
  const revisions = enumeratePdfRevisions(file);
  const states = revisions.map((revision) => sliceRevision(file, revision));
  const loaded = await Promise.all(states.map((state) => PDFDocument.load(state)));
  expect(loaded.map((state) => state.getTitle())).toEqual(["First", "Second", "Third"]);
  // Compares the lister's running hash, copied at each revision, with a fresh hash of every
  // prefix.
  expect(revisions.map(({ hash }) => hash)).toEqual(states.map(sha256Hex));
  expect(revisions.at(-1)!.size).toBe(file.length);
});

test.each([
  { name: "no line end", end: "", kept: 0 },
  { name: "LF", end: "\n", kept: 1 },
  { name: "CR", end: "\rx", kept: 1 },
  { name: "CR LF", end: "\r\n\n", kept: 2 },
  { name: "garbage", end: " more", kept: 0 },
])("a revision ends with its marker and one line end: $name", ({ end, kept }) => {
  const whole = latin1(pdf({ end }));
  const [revision, ...others] = enumeratePdfRevisions(whole);
  expect(others).toEqual([]);
  // For CR LF the file has 72 bytes, of which the last three are `end`; two are kept, so the
  // revision ends at 71 and the second LF stays outside.
  expect(revision!.endOffset).toBe(whole.length - end.length + kept);
  expect(revision!.hash).toBe(sha256Hex(whole.subarray(0, revision!.endOffset)));
});

test.each([
  { name: "a stream whose /Type stands apart", section: "7 0 obj\n<< /Type\n /XRef >>" },
  { name: "an offset in white space", between: " \r\n\t" },
  { name: "an offset 2048 bytes before the marker", between: " ".repeat(2048 - 9 - 1 - 2) },
  { name: "an offset with a comment", between: " % here\n" },
  { name: "white space before the table", section: "\r\n xref\n0 0\ntrailer\n<<>>" },
  { name: "an offset a little too high", operand: (offset: number) => `${offset + 7}` },
  { name: "an offset a little too low", operand: (offset: number) => `${offset - 7}` },
  { name: "a line end before the header", before: "\r\n" },
  { name: "a byte-order mark before the header", before: "\xef\xbb\xbf" },
  {
    name: "a print job's commands before the header",
    before: "\x1b%-12345X@PJL JOB\r\n@PJL ENTER LANGUAGE=PDF\r\n",
  },
])("accepts $name", ({ name: _name, ...parts }) => {
  const whole = latin1(pdf(parts));
  // The size includes whatever precedes the header, such as the 44 bytes of printer commands.
  expect(enumeratePdfRevisions(whole).map(({ size }) => size)).toEqual([whole.length]);
});

test("a file whose last bytes are missing is a revision as a whole", () => {
  const whole = pdf();
  // Losing 2 or 4 bytes leaves "%%EO" or "%%", which is dropped like a comment after the offset;
  // losing 6 or 7 leaves no trace of the marker.
  for (const lost of [2, 4, 6, 7]) {
    const rest = latin1(whole.slice(0, -lost));
    expect(enumeratePdfRevisions(rest).map(({ size }) => size)).toEqual([rest.length]);
  }
});

test("a PDF of which only the objects are left has no known version", () => {
  const whole = pdf();
  expect(currentPdfVersion(latin1(whole))).toBe(1);
  // Cut before the table, the file keeps its signature but has no "startxref"; the next line
  // removes the "%" and with it the signature.
  expect(currentPdfVersion(latin1(whole.slice(0, whole.indexOf("xref"))))).toBeUndefined();
  expect(currentPdfVersion(latin1(whole.slice(1)))).toBeUndefined();
});

test.each([
  { name: "a table without a trailer", section: "xref\n0 0\ntrailers" },
  { name: "a stream of another type", section: "7 0 obj\n<< /Type /XRefs >>" },
  { name: "a stream without an object header", section: "7 obj\n<< /Type /XRef >>" },
  { name: "a type beyond the dictionary", section: `7 0 obj\n${" ".repeat(1024)}/Type /XRef` },
  { name: "an offset behind the marker", operand: () => "72" },
  { name: "an offset beyond the file", operand: () => "9".repeat(400) },
  { name: "an offset that is no number", operand: () => "-3" },
  { name: "an offset far from the table", operand: (offset: number) => `${offset - 33}` },
  { name: "an offset 2049 bytes before the marker", between: " ".repeat(2049 - 9 - 1 - 2) },
])("skips $name", ({ name: _name, ...parts }) => {
  const bad = pdf(parts);
  expect(() => enumeratePdfRevisions(latin1(bad))).toThrow(
    expect.objectContaining({
      code: "malformed_pdf",
      message: "no %PDF- boundary in these bytes validated as a revision",
    }),
  );
  // The appended table starts at `bad.length`, which its own "startxref" names. For the operand
  // 72, the marker is at 64 and this table at 70, so the bad offset points into the later revision
  // and must still be refused.
  const good = `xref\ntrailer\nstartxref\n${bad.length}\n%%EOF`;
  expect(enumeratePdfRevisions(latin1(bad + good))).toHaveLength(1);
});

test("refuses bytes that don't begin as a PDF does", () => {
  const late = latin1(`Notes on ${pdf()}`);
  expect(isPdf(late)).toBe(false);
  expect(() => enumeratePdfRevisions(late)).toThrow(
    expect.objectContaining({
      code: "not_a_pdf",
      message: "bytes do not start with the %PDF- signature",
    }),
  );
});
