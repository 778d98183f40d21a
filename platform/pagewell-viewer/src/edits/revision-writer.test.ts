/*
 * Drives a `RevisionWriter` with hand-made snapshots and checks the file that comes out. A
 * highlight is planned against a document, filed under a key of the test's choice and written; the
 * exported bytes are then opened afresh, so the comparison is with what the file itself holds. The
 * tests on file endings and offsets go through an unopened PDF instead and look at the raw bytes.
 */
import { expect, test } from "vitest";
import { leasePdf, open, unopened, versionsAdded } from "../testing/fixtures.ts";
import { planAdditions } from "./annotations.ts";
import { withDocument } from "./documents.ts";
import { RevisionWriter } from "./revision-writer.ts";
import { ANNOTATION_KEY_PREFIX, type Entry } from "./snapshot.ts";

/** The storage entry of a highlight, as an editor would leave it. */
async function highlightEntry(bytes: Uint8Array, top: number): Promise<Entry> {
  const rects = [{ left: 72, top, width: 100, height: 8 }];
  const changes = await withDocument(open, bytes, (document) =>
    planAdditions(document, [{ type: "highlight", pageIndex: 0, rects }]),
  );
  // The plan's own key is dropped, because `snapshotOf` files the entry under a new one.
  return [...changes.values()][0]!;
}

function snapshotOf(entries: Record<string, Entry>) {
  return new Map(
    Object.entries(entries).map(([key, entry]) => [ANNOTATION_KEY_PREFIX + key, entry]),
  );
}

/** Writes and exports each snapshot in turn. Returns the annotations of the last export. */
async function saveAll(bytes: Uint8Array, ...snapshots: Record<string, Entry>[]) {
  const writer = new RevisionWriter(open, bytes);
  for (const entries of snapshots) {
    // Exporting first makes the file so far a version, so the write adds to it instead of blanking
    // its end marker.
    const before = writer.export();
    await writer.write(snapshotOf(entries));
    expect(versionsAdded(before, writer.export())).toBe(1);
  }
  return unopened(writer.export()).listAnnotations();
}

test("without a difference pdf.js is not asked, and the bytes stay", async () => {
  const bytes = await leasePdf();
  // This opener rejects, so the write would fail if it tried to open the file.
  const writer = new RevisionWriter(() => Promise.reject(new Error("opened")), bytes);
  await writer.write(new Map());
  expect(writer.export()).toBe(bytes);
});

test("an annotation that moves to another page leaves none behind", async () => {
  const bytes = await leasePdf();
  const entry = await highlightEntry(bytes, 100);
  // Both snapshots use the key `a`, so the writer knows from the first write which place the
  // annotation leaves.
  const result = await saveAll(bytes, { a: entry }, { a: { ...entry, pageIndex: 2 } });
  expect(result).toMatchObject([{ pageIndex: 2 }]);
});

test("after an original is restored, the other edits are still there and can be changed", async () => {
  const prepared = unopened(await leasePdf());
  const rects = [{ left: 9, top: 9, width: 9, height: 9 }];
  const [id] = await prepared.addAnnotations([{ type: "highlight", pageIndex: 0, rects }]);
  const bytes = prepared.export();
  const own = await highlightEntry(bytes, 100);
  // The second snapshot no longer mentions the original, which makes the writer rewrite everything
  // from the base. The third then relies on the places that this rewrite recorded.
  const result = await saveAll(
    bytes,
    { own, original: { id, deleted: true, pageIndex: 0 } },
    { own },
    { own: { ...own, color: [255, 0, 0] } },
  );
  expect(result).toMatchObject([{ id, rects }, { color: "#ff0000" }]);
});

test("what pdf.js skips is an error, and the next export is as it was", async () => {
  const bytes = await leasePdf();
  const writer = new RevisionWriter(open, bytes);
  const unknownKind = snapshotOf({ a: { annotationType: 1, pageIndex: 0 } });
  await expect(writer.write(unknownKind)).rejects.toThrow("could not be written");
  // The failure comes before any new bytes are adopted, so this is still the very same array.
  expect(writer.export()).toBe(bytes);
});

test.each([
  ["a line end", "%%EOF\n", ""],
  ["its end marker", "%%EOF", ""],
  ["a part of its end marker", "%%E", "\n%%EOF\n"],
  ["the offset of its cross-references", "", "\n%%EOF\n"],
])("a file that ends with %s stays a version of its own", async (_, ending, added) => {
  const lease = Buffer.from(await leasePdf());
  const original = Buffer.concat([
    lease.subarray(0, lease.lastIndexOf("%%EOF")),
    Buffer.from(ending),
  ]);
  const pdf = unopened(original);
  const rects = [{ left: 9, top: 9, width: 9, height: 9 }];
  await pdf.addAnnotations([{ type: "highlight", pageIndex: 0, rects }]);
  const edited = Buffer.from(pdf.export());
  // Latin-1 turns each byte into one character, so the index is a byte offset. A cut-off "%%E"
  // doesn't match, and the search goes on to the added marker.
  const end = /%%EOF\n?/.exec(edited.toString("latin1"))!;
  const first = edited.subarray(0, end.index + end[0].length);
  expect(first.equals(Buffer.concat([original, Buffer.from(added)]))).toBe(true);
  expect(await unopened(edited).listAnnotations()).toMatchObject([{ rects }]);
});

test.each<[string, (pdf: string) => string]>([
  ["a wrong offset", (pdf) => pdf.replace(/(?<=startxref\s+)\d+/, (offset) => `${+offset - 7}`)],
  ["a line end before its header", (pdf) => `\r\n${pdf}`],
])("a revision of a file with %s refers to the objects before it", async (_, damage) => {
  const lease = Buffer.from(await leasePdf()).toString("latin1");
  const original = Buffer.from(damage(lease), "latin1");
  const pdf = unopened(original);
  await pdf.addAnnotations([
    { type: "freeText", pageIndex: 0, rect: { left: 9, top: 9 }, text: "a" },
  ]);
  const edited = Buffer.from(pdf.export());
  expect(versionsAdded(original, edited)).toBe(1);
  const revision = edited.toString("latin1", original.length);
  // Both rows expect the lease's own offset: not the one lowered by 7, and not one raised by 2 for
  // the line end before the header.
  expect(/\/Prev (\d+)/.exec(revision)![1]).toBe(/startxref\s+(\d+)/.exec(lease)![1]);
  const header = edited.indexOf("%PDF-");
  // Offsets count from the header, which the second row has moved by two bytes.
  const section = header + Number(/startxref\s+(\d+)/.exec(revision)![1]);
  // A cross-reference section is either a table, which begins with `xref`, or a stream object.
  expect(edited.toString("latin1", section, section + 20)).toMatch(/^(xref|\d+ 0 obj)/);
});
