/*
 * Tests how documents become passages and a stored index, from whole reads through
 * `DocumentLibrary` down to the functions that choose files and split text. Many tests write a
 * real file, read it in real reader threads, and then check both the passages returned and the
 * JSON on disk. Where timing matters, a stub takes the place of the readers, and promises that the
 * test resolves decide when a read ends. A second library over the same store stands for another
 * job, since the two share nothing but the disk.
 */
import { randomBytes } from "node:crypto";
import { symlinkSync, truncateSync, writeFileSync } from "node:fs";
import { readdir, readFile, rename, stat, utimes, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { Readable } from "node:stream";
import { setTimeout as sleep } from "node:timers/promises";
import { canonicalBundleDir } from "@kyr/agent-protocol/bundle-paths.ts";
import {
  type DocumentIndexReport,
  DocumentIndexReportSchema,
} from "@kyr/agent-protocol/live-document.ts";
import { stagedRuntime } from "@kyr/authoring/testing/engines.ts";
import * as word from "@kyr/inkwright-engine/testing/docx-fixture.ts";
import { THREAD_COUNT } from "@kyr/node-kit/limited-threads.ts";
import { longPdf, paragraph, samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { folderOf } from "@kyr/test-kit/write-files.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { confinedFiles } from "../testing/document-tools.ts";
import { fillDisk } from "../testing/full-disk.ts";
import type { BlockContext } from "./block-context.ts";
import { blockId } from "./block-index.ts";
import type { DocumentReaders, ReaderRequest } from "./document-reader.ts";
import { documentThreads } from "./document-threads.ts";
import { documentsAmong } from "./folder-documents.ts";
import { DocumentLibrary } from "./library.ts";
import { paragraphsOf } from "./text-document.ts";
import { READER_MODULE } from "./thread-modules.ts";

const NOTICE = "Either party may end this lease with ninety days' notice in writing.";

/**
 * Writes one document and returns what a test needs to read it. Each call of `open` makes a new
 * library with readers of its own over the same folder and store, so calling it twice shows what
 * outlives a library, and keeping its result shows what a library remembers. Word files need a
 * `runtimeDir`, which holds the engine.
 */
async function folderWith(name: string, content: Uint8Array | string) {
  const folder = temporaryFolder();
  const docbundlesRoot = temporaryFolder();
  const path = join(folder, name);
  await writeFile(path, content);
  const open = (runtimeDir?: string) => {
    const readers: DocumentReaders = documentThreads(READER_MODULE, runtimeDir);
    return new DocumentLibrary({ workdir: folder, docbundlesRoot, readers });
  };
  // The file name is spelled out, so tests that read the index fail once it is stored under
  // another name.
  const indexFile = join(canonicalBundleDir(docbundlesRoot, path), "content/irlite@a5c681e6.json");
  return { path, open, docbundlesRoot, indexFile };
}

test("a PDF is read into blocks that the app finds by their ids, on their page, at their place", async () => {
  const bytes = await samplePdf([
    [{ text: "Lease", x: 72, y: 72, size: 20 }, ...paragraph(100, "Of a house.")],
    [
      ...paragraph(120, NOTICE.slice(0, 36), NOTICE.slice(37)),
      ...paragraph(200, "Of a house."),
      { text: "Rent", x: 72, y: 300 },
      { text: "900 a month", x: 300, y: 300 },
      { text: "Deposit", x: 72, y: 314 },
      { text: "1800", x: 300, y: 314 },
    ],
  ]);
  const { path, open, indexFile } = await folderWith("lease.pdf", bytes);
  const { pageCount, passages } = await open().read({ path });

  expect(pageCount).toBe(2);
  expect(passages.map(({ pageIndex, text }) => [pageIndex, text])).toEqual([
    [0, "Lease"],
    [0, "Of a house."],
    [1, NOTICE],
    [1, "Of a house."],
    [1, "Rent 900 a month"],
    [1, "Deposit 1800"],
  ]);
  // The link counts pages from 1 while `pageIndex` counts from 0, and it carries just the first 8
  // characters of the block's id.
  expect(passages[2]!.target("lease.pdf")).toBe(
    `lease.pdf#page=2&block=${blockId(NOTICE, 0).slice(0, 8)}`,
  );

  const { elements } = JSON.parse(await readFile(indexFile, "utf8"));
  expect(elements[2]).toMatchObject({ id: blockId(NOTICE, 0), page: { pageIndex: 1 } });
  // Equal texts need different ids, so the second argument counts earlier blocks with the same
  // text. "Of a house." is on the first page too, so this one has number 1.
  expect(elements[3].id).toBe(blockId("Of a house.", 1));
  const { x, y, width, height } = elements[2].bounds;
  expect(x).toBeCloseTo(72, 0);
  // Two lines whose letters stand on 120 and 134 points from the top.
  expect(y).toBeGreaterThan(108);
  // The lower edge lies 2.4 points below the last line's baseline: 134 + 2.4 = 136.4.
  expect(y + height).toBeCloseTo(136.4, 1);
  expect(width).toBeGreaterThan(150);
});

test("places are those of the page as it is shown, also when it is turned", async () => {
  const bytes = await samplePdf([paragraph(100, "Turned")], { turnedBy: 90 });
  const { path, open, indexFile } = await folderWith("scan.pdf", bytes);
  await open().read({ path });
  const { elements } = JSON.parse(await readFile(indexFile, "utf8"));
  const { x, y, width, height } = elements[0].bounds;
  // The top edge is now the right one: the text runs down, 100 points from it.
  expect(x).toBeCloseTo(842 - 100 - 2.4, 0);
  // The distance from the left edge, 72, has become the distance from the top. Across the page,
  // the text's left side is at 842 - 100 - 2.4 = 739.6.
  expect(y).toBeCloseTo(72, 0);
  expect(height).toBeGreaterThan(width);
});

test("a document is read once, and again when it has changed", async () => {
  const { path, open, indexFile } = await folderWith(
    "a.pdf",
    await samplePdf([paragraph(100, "First")]),
  );
  const library = open();
  const first = await library.read({ path });
  // `toBe` asks for the very same object: an unchanged file is answered from memory.
  expect(await library.read({ path })).toBe(first);

  // Another job reads what is stored, not the PDF.
  const { ino } = await stat(indexFile);
  expect((await open().read({ path })).passages[0]!.text).toBe("First");
  // The inode would differ if the index had been replaced by a new file, even one with equal
  // content.
  expect((await stat(indexFile)).ino).toBe(ino);

  await writeFile(`${path}.new`, await samplePdf([paragraph(100, "Second")]));
  await rename(`${path}.new`, path);
  // Moves the modification time 5 seconds ahead, so that the change shows even if both files were
  // written within one tick of the file system's clock.
  await utimes(path, new Date(), new Date(Date.now() + 5000));
  expect((await library.read({ path })).passages[0]!.text).toBe("Second");
});

test("the person learns of documents that take a while, and of those that can't be read", async () => {
  const folder = temporaryFolder();
  const file = async (name: string, content: Uint8Array | string) => {
    await writeFile(join(folder, name), content);
    return { name, path: join(folder, name) };
  };
  const reports: DocumentIndexReport[] = [];
  const threads: DocumentReaders = documentThreads(READER_MODULE);
  let goOn = Promise.withResolvers<void>();
  // Holds back each read until the test lets it go on. `goOn` is looked up at the time of the
  // call, so the new promise assigned further down holds back the later reads.
  const run = (request: ReaderRequest) => goOn.promise.then(() => threads.run(request));
  const library = new DocumentLibrary({
    workdir: folder,
    docbundlesRoot: temporaryFolder(),
    readers: { run } as DocumentReaders,
    reportProgress: (report) => reports.push(report),
    patienceMs: 600_000,
  });
  const { signal } = new AbortController();
  const slow = await file("slow.pdf", await longPdf(1));
  await library.readAll(Readable.from([await file("a.md", "quick")]), signal);
  // A short text file is done without any report, so the person isn't bothered with it.
  expect(reports).toEqual([]);

  const broken = await file("broken.pdf", "%PDF-1.7");
  const reading = library.readAll(Readable.from([slow, broken]), signal);
  await expect
    .poll(() => reports)
    .toMatchObject([{ preparing: expect.toSatisfy((count) => count > 0), ready: 0 }]);
  goOn.resolve();
  const { documents, unread } = await reading;
  expect([documents.length, unread.length]).toEqual([1, 1]);
  // One PDF was read and one failed, and both have left the counts of work to do. The broken file
  // doesn't make the whole reading fail.
  expect(reports.at(-1)).toMatchObject({ preparing: 0, queued: 0, ready: 1, failed: 1 });
  expect(DocumentIndexReportSchema.parse(reports.at(-1))).toEqual(reports.at(-1));

  // The next reading corrects what is no longer so.
  const mended = await file("broken.pdf", await longPdf(1));
  await library.readAll(Readable.from([mended]), signal);
  // The counts are those of the latest reading: `slow.pdf` was ready before, yet `ready` is 1 and
  // not 2, and the earlier failure is gone.
  expect(reports.at(-1)).toMatchObject({ preparing: 0, queued: 0, ready: 1, failed: 0 });

  // Stopped in the middle, it leaves nothing that seems to go on.
  goOn = Promise.withResolvers();
  const others = await Promise.all([2, 3].map(async (n) => file(`${n}.pdf`, await longPdf(n))));
  const stop = new AbortController();
  const before = reports.length;
  // `goOn` is never resolved from here on, so this reading can end only by being aborted. The test
  // waits for a new report first, so that there is progress to take back.
  const stopped = library.readAll(Readable.from(others), stop.signal);
  await expect.poll(() => reports.length).toBeGreaterThan(before);
  stop.abort();
  await expect(stopped).rejects.toThrow("aborted");
  expect(reports.at(-1)).toMatchObject({ preparing: 0, queued: 0 });
});

test("a search is answered from what is ready, and a document that was still being read follows", async () => {
  const folder = temporaryFolder();
  const file = (name: string, content: string) => {
    writeFileSync(join(folder, name), content);
    return { name, path: join(folder, name) };
  };
  // As many slow files as there are threads, so that together they take every place and `z.pdf`
  // has to wait behind them.
  const slowNames = Array.from({ length: THREAD_COUNT }, (_, index) => `slow ${index}.pdf`);
  const files = [
    ...slowNames.map((name) => file(name, `%PDF-1.7 ${name}`)),
    file("z.pdf", "%PDF-1.7"),
    file("notes.md", "b"),
  ];
  const block = { id: "0123456789abcdef", page: { pageIndex: 0 }, text: NOTICE };
  const index = Buffer.from(JSON.stringify({ elements: [block], pagesWithoutText: [] }));
  const slow = Promise.withResolvers<Uint8Array>();
  // "%PDF-1.7" has exactly 8 bytes, so `z.pdf` is answered at once when its turn comes. The slow
  // files have their name after it, are longer, and wait for `slow`.
  const run = vi.fn(async ({ bytes }: ReaderRequest) => (bytes.length > 8 ? slow.promise : index));
  const readers = { run, close: async () => {} } as unknown as DocumentReaders;
  const library = new DocumentLibrary({
    workdir: folder,
    docbundlesRoot: temporaryFolder(),
    readers,
    patienceMs: 1,
  });
  const { signal } = new AbortController();
  const search = async () => {
    const { documents, unread } = await library.readAll(Readable.from(files), signal);
    return [documents.map(({ file: { name } }) => name), unread.map(({ name }) => name)];
  };
  // Not awaited, because it can't finish before `slow` is resolved. The searches run beside it,
  // over the same files.
  void library.prepare(Readable.from(files));
  await expect.poll(search).toEqual([["notes.md"], [...slowNames, "z.pdf"]]);
  slow.resolve(index);
  await expect.poll(search).toEqual([[...slowNames, "z.pdf", "notes.md"], []]);
  // One call for each PDF, although `prepare` and a number of polled searches asked for them:
  // later callers join a read that is under way or use its result. `notes.md` needs no reader
  // thread.
  expect(run).toHaveBeenCalledTimes(THREAD_COUNT + 1);
});

test("unasked, documents are read one at a time, and large ones not at all", async () => {
  const folder = temporaryFolder();
  const files = ["a.pdf", "b.pdf", "c.pdf", "large.pdf"].map((name) => {
    writeFileSync(join(folder, name), `%PDF-1.7 ${name}`);
    return { name, path: join(folder, name) };
  });
  // Lengthens the file to 21 MB with zero bytes, without having to write them.
  truncateSync(files[3]!.path, 21_000_000);
  let running = 0;
  const widths: number[] = [];
  const run = async () => {
    // Notes how many reads are running as each one starts. The pause that follows keeps a read
    // open long enough for an overlap to show as a 2.
    widths.push(++running);
    await sleep(20);
    running--;
    return Buffer.from(JSON.stringify({ elements: [] }));
  };
  const readers = { run, close: async () => {} } as unknown as DocumentReaders;
  const library = new DocumentLibrary({
    workdir: folder,
    docbundlesRoot: temporaryFolder(),
    readers,
  });
  await library.prepare(Readable.from(files));
  // Three starts, each alone. A fourth entry would mean that `large.pdf` was read as well.
  expect(widths).toEqual([1, 1, 1]);
});

// The second and third cases differ in the header: "hello" lacks "%PDF-", while the other has it
// and fails later, when it is parsed. The last is a valid PDF whose one page has no text. Its
// bytes are awaited while the tests are being collected.
test.each([
  ["an empty one", "", "it is empty"],
  ["no PDF", "hello", "it is no PDF file"],
  ["a broken one", "%PDF-1.7\nhello", "it is no readable PDF"],
  ["one without text", await samplePdf([[]]), "only pictures"],
])("says why a document can't be read: %s", async (_, content, reason) => {
  const { path, open } = await folderWith("x.pdf", content);
  await expect(open().read({ path })).rejects.toThrow(reason);
});

test("each task whose folder holds an unreadable document reports it as it prepares", async () => {
  const { path, docbundlesRoot } = await folderWith("x.pdf", "%PDF-1.7\nhello");
  const file = { name: "x.pdf", path };
  // Both rounds use the same folder and store, so the second library meets whatever the first one
  // left there. It must still count the failure, or the person would hear of it in the first task
  // alone.
  for (const _ of [1, 2]) {
    const reports: DocumentIndexReport[] = [];
    const library = new DocumentLibrary({
      workdir: dirname(path),
      docbundlesRoot,
      reportProgress: (report) => void reports.push(report),
    });
    await library.prepare(Readable.from([file]));
    await library.close();
    expect(reports.at(-1)).toMatchObject({ ready: 0, failed: 1 });
  }
});

test("documents that the system doesn't let be read share one plain reason", async () => {
  const { path, open } = await folderWith("a.pdf", "");
  // Neither file exists. One is a PDF and the other plain text, and both must end with the same
  // words, without a path or an error code in them, so that equal reasons can be shown together.
  const gone = ["b.pdf", "c.md"].map((name) => ({ name, path: join(dirname(path), name) }));
  const { unread } = await open().readAll(Readable.from(gone), new AbortController().signal);
  expect(unread).toEqual(gone.map(({ name }) => ({ name, reason: "no such file or directory" })));
});

test("a damaged document is read once, until it changes", async () => {
  // A zip file ends with the record that leads to its list of entries. Cutting off the last 40
  // bytes removes that record, so the file still starts like a Word file but can't be unpacked.
  const damagedDocx = word.docxOf(word.paragraph(NOTICE)).slice(0, -40);
  for (const [name, damaged] of [
    ["a.pdf", Buffer.from("%PDF-1.7")],
    ["a.docx", damagedDocx],
    ["a.odt", damagedDocx],
  ] as const) {
    const { path, docbundlesRoot } = await folderWith(name, damaged);
    const readers: DocumentReaders = documentThreads(READER_MODULE, stagedRuntime());
    const run = vi.spyOn(readers, "run");
    const library = new DocumentLibrary({ workdir: dirname(path), docbundlesRoot, readers });
    for (const _ of [1, 2]) await expect(library.read({ path })).rejects.toThrow(/^it is /);
    // The second attempt fails with the remembered reason and starts no thread.
    expect(run).toHaveBeenCalledTimes(1);
    // The new content is just as unreadable, and for two of the names it is of the wrong kind, so
    // the test expects some error and not a certain one. What counts is the second call of `run`.
    await writeFile(path, "%PDF-1.7 changed");
    await expect(library.read({ path })).rejects.toThrow();
    expect(run).toHaveBeenCalledTimes(2);
  }
});

test("a Word file that the engine refuses is read as soon as a later engine can", async () => {
  const { path, open } = await folderWith("a.docx", word.docxOf(word.paragraph(NOTICE)));
  const refusing = `
    const refusal = { name: "DocumentImportError", cause: "it is too new" };
    const refuse = async () => { throw Object.assign(new Error(), refusal); };
    export const createInkwrightSystem = async () => ({ import: refuse });
  `;
  await expect(open(stagedRuntime(refusing)).read({ path })).rejects.toThrow("it is too new");
  // Same file and same store, but another engine. A refusal that was stored for good, like an
  // index, would make this read fail too.
  expect((await open(stagedRuntime()).read({ path })).passages).toMatchObject([{ text: NOTICE }]);
});

test("a Word file that begins with a thumbnail is indexed for the app, also by two jobs at once", async () => {
  const parts = word.partsOf(word.docxOf(word.paragraph(NOTICE)));
  // The thumbnail is put before the Word parts, and random bytes hardly compress, so the parts
  // that show the file's type start some 8,000 bytes in. A check of the first few bytes can't find
  // them.
  const bytes = word.zipOf({ "docProps/thumbnail.jpeg": randomBytes(8000), ...parts });
  const { path, open, indexFile } = await folderWith("lease.docx", bytes);
  // Two libraries write the same index at the same time. The JSON read below must be whole, with
  // the paragraph in it once.
  await Promise.all([open(stagedRuntime()).read({ path }), open(stagedRuntime()).read({ path })]);

  const { elements } = JSON.parse(await readFile(indexFile, "utf8"));
  expect(elements).toMatchObject([{ text: NOTICE, pointer: expect.any(String) }]);
});

test("a letter with an automatic date is read anew on another day, and any other isn't", async () => {
  // Only `Date` is faked. The timers stay real, because reading in threads depends on them.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  for (const [code, isReadAnew] of [
    ["DATE", true],
    ["SAVEDATE", false],
  ] as const) {
    const letter = word.docxOf(word.paragraph(word.field(code, "12 March 2025")));
    const { path, open, indexFile } = await folderWith("letter.docx", letter);
    const library = open(stagedRuntime());
    const first = await library.read({ path });
    // A DATE field shows the current day, so its stored text "12 March 2025" is replaced. SAVEDATE
    // keeps the stored text, which doesn't depend on the day of reading.
    expect(first.passages[0]!.text === "12 March 2025").toBe(!isReadAnew);
    const { ino } = await stat(indexFile);
    expect(await library.read({ path })).toBe(first);
    vi.setSystemTime(Date.now() + 24 * 3_600_000);
    await library.read({ path });
    // A new inode means that the index was written again. On the same day, just above, even the
    // DATE letter came from memory.
    expect((await stat(indexFile)).ino !== ino).toBe(isReadAnew);
  }
});

test("a list's items and the text below a colon are indexed with what they complete", async () => {
  const [late, sold, burns] = [
    "4. If the rent is late:",
    "If the house is sold:",
    "4.2 If it burns:",
  ];
  // Each item takes the nearest opening above its own level. "(a)" completes "4. If the rent is
  // late:", the bullet completes "(a)", "(b)" goes back to "4.", and "5." stands beside "4." and
  // so completes nothing.
  const texts = [
    late,
    "(a) the tenant pays interest:",
    "• 5 percent.",
    "(b) he leaves.",
    "5. It ends.",
  ];
  const pdf = await samplePdf([texts.flatMap((text, index) => paragraph(100 + 40 * index, text))]);
  const docx = word.docxOf(
    [
      word.paragraph(sold),
      word.listItem("The tenant may leave.", 2),
      word.listItem("The tenant is told.", 2),
      word.paragraph("The parties agree as follows:"),
      word.listItem("The rent is due."),
      word.listItem("If he is late:", 1, 1),
      word.listItem("The tenant leaves.", 2),
      word.paragraph(burns),
      word.listItem("The tenant leaves", 2),
      word.listItem("if he can.", 2, 1),
    ],
    { numbering: word.NUMBERING },
  );
  const letters = word.docxOf([word.paragraph(burns), word.listItem("He leaves.")], {
    numbering: word.NUMBERING.replaceAll("decimal", "lowerLetter"),
  });
  const wrote = "Miller wrote on 4 May:";
  // Only the paragraph right after "Miller wrote on 4 May:" belongs to it, so "It rains." has no
  // opening. "Next meeting:" gives none to the text below it either.
  const minutes = [wrote, "The roof is tight.", "It rains.", "Next meeting:", "It is in June."];
  // The rows are placed from the bottom up: "Lamp" at 600, "Chair" at 582 and "Table" at 564
  // points. They are rows of a table, so the sentence with the colon above them is not their
  // opening.
  const priced = [
    ...paragraph(100, "These are the prices for 2027:"),
    ...["Lamp", "Chair", "Table"].flatMap((name, at) => [
      { text: name, x: 72, y: 600 - 18 * at },
      { text: `${at + 4}.50`, x: 300, y: 600 - 18 * at },
      { text: `${at + 5}.50`, x: 400, y: 600 - 18 * at },
    ]),
  ];
  // A heading without a colon still counts when it negates what follows: "The roof is flat." would
  // otherwise read as a plain statement. The opening is stored with a colon added. "Accepted
  // proposals" turns nothing around and is not passed on.
  const rejected = [
    ...["Proposals that were not accepted", "The roof is flat.", "1. It is green."],
    ...["Accepted proposals", "The roof is tight."],
  ];
  const excluded = ["The price does not include:", "1. A crane is hired.", "2. It is cleaned."];
  // The line at the foot of each page contains "not", but it is no heading. The first block of
  // page 2 comes right after the foot of page 1 and must not get it as its opening.
  const footers = [1, 2].map((page) => [
    ...paragraph(100, "The roof is flat."),
    ...paragraph(740, `Draft, not for construction, page ${page}`),
  ]);
  const none = undefined;
  // One entry for each of the ten paragraphs of `docx`. "The parties agree as follows:" is passed
  // on to neither item below it, while "If he is late:", itself an item, opens the one after it.
  const wordOpenings = [none, sold, sold, none, none, none, "If he is late:", none, burns, burns];
  for (const [name, bytes, openings, unfinished] of [
    ["lease.pdf", pdf, [none, late, texts[1], late, none], []],
    ["lease.docx", docx, wordOpenings, ["The tenant leaves"]],
    ["letters.docx", letters, [none, burns], []],
    ["draft.pdf", await samplePdf(footers), [none, none, none, none], []],
    [
      "excluded.docx",
      word.docxOf(excluded.map((text) => word.paragraph(text))),
      [none, excluded[0], excluded[0]],
      [],
    ],
    [
      "rejected.docx",
      word.docxOf(rejected.map((text) => word.paragraph(text))),
      [none, `${rejected[0]}:`, none, none, none],
      [],
    ],
    ["prices.pdf", await samplePdf([priced]), [none, none, none, none], []],
    [
      "minutes.docx",
      word.docxOf(minutes.map((text) => word.paragraph(text))),
      [none, wrote, none, none, none],
      [],
    ],
  ] as const) {
    const { path, open, indexFile } = await folderWith(name, bytes);
    await open(stagedRuntime()).read({ path });
    const { elements } = JSON.parse(await readFile(indexFile, "utf8"));
    // A block without an opening has no such key in the JSON, which reads as `undefined` and so
    // equals `none`.
    expect(elements.map((element: BlockContext) => element.opening)).toEqual(openings);
    // `continues` marks a block whose sentence runs on in the next one: "The tenant leaves" has no
    // full stop and goes on with "if he can."
    const parts = elements.filter((element: BlockContext) => element.continues);
    expect(parts.map(({ text }: { text: string }) => text)).toEqual(unfinished);
  }
});

test("documents are read on a full disk again and again, and take none of its last room", async () => {
  const pdf = await folderWith("lease.pdf", await samplePdf([paragraph(100, NOTICE)]));
  const docx = await folderWith("lease.docx", word.docxOf(word.paragraph(NOTICE)));
  const runtime = stagedRuntime();
  // Comes after the fixtures and the runtime, which need room on the disk themselves.
  fillDisk();
  // Each document comes twice, each time with a new library. Nothing could be stored the first
  // time, so the second read has to start from the document again.
  for (const { path, open, docbundlesRoot } of [pdf, docx, pdf, docx]) {
    expect((await open(runtime).read({ path })).passages[0]?.text).toBe(NOTICE);
    const stored = await readdir(docbundlesRoot, { recursive: true, withFileTypes: true });
    // Empty folders may stay behind, but no file, not even a half-written one.
    expect(stored.filter((entry) => entry.isFile())).toEqual([]);
  }
});

test("a document is read and indexed once the right file replaces a wrongly named one", async () => {
  const pdf = await samplePdf([paragraph(100, NOTICE)]);
  const docx = word.docxOf(word.paragraph(NOTICE));
  const thumbnail = { "docProps/thumbnail.jpeg": randomBytes(8000) };
  // The right file of the third case has its Word parts behind 8,000 bytes of thumbnail, so it
  // must be recognised even though its beginning doesn't show them.
  const late = word.zipOf({ ...thumbnail, ...word.partsOf(docx) });
  for (const [name, wrong, right] of [
    ["lease.pdf", docx, pdf],
    ["lease.docx", pdf, docx],
    ["lease.docx", pdf, late],
  ] as const) {
    const { path, open, indexFile } = await folderWith(name, wrong);
    const library = open(stagedRuntime());
    await expect(library.read({ path })).rejects.toThrow("whatever its name says");
    await writeFile(path, right);
    // The same library that just refused this path must read it now, so the refusal holds for the
    // old content and not for the name.
    expect((await library.read({ path })).passages[0]?.text).toBe(NOTICE);
    expect(JSON.parse(await readFile(indexFile, "utf8")).elements).toHaveLength(1);
  }
});

test("among too many documents, PDFs, Word files and notes come before source code", async () => {
  // With the three documents below, 10,503 names compete for 10,000 places, and the code comes
  // first in the list. Without ranking, the three would be among the 503 left out. No such files
  // exist on disk: the choice is made by name.
  const code = Array.from({ length: 10_500 }, (_, index) => `app/${index}.js`);
  const files = [...code, "notes.md", "z.pdf", "z.docx"].map((name) => ({ name, path: name }));
  const { found, unread } = await documentsAmong(
    Readable.from(files),
    new AbortController().signal,
  );
  expect(found).toHaveLength(10_000);
  const names = found.slice(0, 4).map(({ file }) => file.name);
  // The PDF and the Word file share a rank and keep the order in which they came. The notes
  // follow, although they were listed before both.
  expect(names).toEqual(["z.pdf", "z.docx", "notes.md", "app/0.js"]);
  // All files left out share a single entry, not one each.
  expect(unread).toMatchObject([{ reason: expect.stringContaining("more than 10000 documents") }]);
});

test("a folder's own notes and data are read before the thousands of PDFs that a link leads to", async () => {
  const folder = folderOf({ "notes.md": "", "table.csv": "" });
  // Together with the two files of the folder itself, these 10,000 exceed the limit by two. PDFs
  // usually come before notes, so ranking by kind alone would put the archive first.
  const archive = Array.from({ length: 10_000 }, (_, index) => [`${index}.pdf`, ""]);
  symlinkSync(folderOf(Object.fromEntries(archive)), join(folder, "Archive"));
  const files = confinedFiles(folder);
  const { signal } = new AbortController();
  const { found } = await documentsAmong(files.walk(await files.toRead(".")), signal);
  const names = found.slice(0, 3).map(({ file }) => file.name);
  expect(names).toEqual(["notes.md", "table.csv", "Archive/0.pdf"]);
});

test("text is cited by the lines of its paragraphs", () => {
  const passages = paragraphsOf(`# Title\r\n\r\none\n two\n## More\n\n${"line\n".repeat(13)}`);
  expect(passages.map(({ text, target }) => `${target("n.md")} ${text.slice(0, 7)}`)).toEqual([
    "n.md#page=1&lines=1-1 # Title",
    "n.md#page=1&lines=3-4 one two",
    "n.md#page=1&lines=5-5 ## More",
    "n.md#page=1&lines=7-18 line li",
    "n.md#page=1&lines=19-19 line",
  ]);
});

test("each row of a Markdown table is cited by its line, and has the headings of its columns", () => {
  const table =
    "Marks:\n| Name | Mark |\n|:---|---:|\n| Emma Clark | 9 |\n| Ben Day | |\n\nThe end.";
  const passages = paragraphsOf(table).map(({ text, columns, target }) => [
    target(""),
    text,
    columns,
  ]);
  const at = (line: number) => `#page=1&lines=${line}-${line}`;
  expect(passages).toEqual([
    [at(1), "Marks:", undefined],
    [at(2), "Name | Mark", ""],
    [at(4), "Emma Clark | 9", "Name | Mark"],
    [at(5), "Ben Day |", "Name | Mark"],
    [at(7), "The end.", undefined],
  ]);
});
