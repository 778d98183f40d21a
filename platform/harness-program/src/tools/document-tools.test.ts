/*
 * Calls the document tools by name on small folders that each test builds, and checks the text
 * that the agent gets back, or the files afterwards. Calls through one `use` share what was read
 * before, and the tests on writing over a file depend on that order. Results are a heading and
 * then lines with a number or citation, a tab and the words. Long results name the place to go on
 * from, which some tests feed into the next call until none is named.
 */
import { execFileSync } from "node:child_process";
import { chmodSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { PDFDocument, PDFString } from "@cantoo/pdf-lib";
import { findShownLines } from "@kyr/agent-protocol/shown-lines.ts";
import { longPdf, paragraph, samplePdf, withScan } from "@kyr/test-kit/sample-pdf.ts";
import { expect, test } from "vitest";
import { toolsOn } from "../testing/document-tools.ts";

/**
 * Several tests count on these exact words and lines. The hidden file also says "deposit", yet the
 * searches below report 2 documents, because hidden files are left out. The zero byte in data.bin
 * is what makes it no text.
 */
const CONTENTS = {
  "notes/a.md": "# Lease\n\nThe deposit is 900 euros.\nIt is paid back.\n",
  "notes/b.txt": "The deposit is late.",
  "plan.xlsx": "PK",
  // The name says PNG.
  "page.png": new Uint8Array([0xff, 0xd8, 0xff]),
  "data.bin": new Uint8Array([1, 0, 2]),
  ".hidden/c.md": "deposit",
};

test.each([
  [
    "read",
    { path: "notes/a.md" },
    /^notes\/a\.md, lines 1 to 4 of 4\. .*lines=1-4\n1\t# Lease\n2\t\n3\tThe/,
  ],
  [
    "read",
    { path: "notes/a.md", from: 3, to: 3 },
    /line 3 of 4\. .*\n3\tThe deposit is 900 euros\.$/,
  ],
  ["read", { path: "notes%2Fa.md#page=1&lines=3-4" }, /^notes\/a\.md, lines 1 to 4/],
  ["read", { path: "page.png" }, /^page\.png\nimage\/jpeg$/],
  [
    "search_documents",
    { query: "How high is the deposit in euros?" },
    /^2 passages found in 2 documents\. Not searched: plan\.xlsx .*\nnotes\/a\.md#page=1&lines=3-4\t/,
  ],
  [
    "search_documents",
    { query: "deposit", folder: "notes" },
    /^2 passages found in 2 documents\.\n/,
  ],
  ["search_documents", { query: "helicopter" }, /^No passages found in 2 documents\. Not searched/],
  ["grep", { pattern: "\\d+ EUROS" }, /^1 passage found .*\nnotes\/a\.md#page=1&lines=3-4\tThe/],
  ["grep", { pattern: "\\d+ EUROS", matchCase: true }, /^No passages/],
  ["find", { pattern: "*.txt" }, /^notes\/b\.txt$/],
  ["find", { pattern: "**/*" }, /^data\.bin\nnotes\/a\.md\nnotes\/b\.txt\npage\.png\nplan\.xlsx$/],
  ["ls", {}, /^data\.bin\nnotes\/\npage\.png\nplan\.xlsx$/],
  ["ls", { path: "notes" }, /^a\.md\nb\.txt$/],
])("%s %j", async (name, args, result) => {
  expect(await toolsOn(CONTENTS).use(name, args)).toMatch(result);
});

test("a document is copied, but over nothing and to no other kind", async () => {
  const { root, use } = toolsOn({ "letter.docx": "PK", "form.pdf": "%PDF", "a.md": "a" });
  const copy = (path: string, to: string) => use("copy_document", { path, to });
  // Makes the source read-only, to show that the copy doesn't take over its mode.
  chmodSync(join(root, "letter.docx"), 0o400);
  expect(await copy("letter.docx", "to/Braun.docx")).toBe(
    "to/Braun.docx is a copy of letter.docx.",
  );
  expect(readFileSync(join(root, "to/Braun.docx"), "utf8")).toBe("PK");
  // Nobody else may read it, and its owner can fill it in.
  expect(statSync(join(root, "to/Braun.docx")).mode & 0o777).toBe(0o600);
  // The four refusals differ in their cause: a target that exists, a target with another ending
  // than the source, a target outside the folder, and a source of the wrong kind.
  await expect(copy("letter.docx", "to/Braun.docx")).rejects.toThrow("already exists");
  await expect(copy("letter.docx", "form.pdf")).rejects.toThrow("ends in .docx");
  await expect(copy("letter.docx", "../out.docx")).rejects.toThrow("own folder");
  await expect(copy("a.md", "b.md")).rejects.toThrow("no PDF or Word document");
});

// The messages are compared as parts of the real ones. The last case counts 4 because matching
// heeds case: "deposit", "is", "is" and "paid" hold an "i", while the capital of "It" doesn't
// count.
test.each([
  [
    "read",
    { path: "plan.xlsx" },
    "plan.xlsx can't be read: documents of this kind are not supported",
  ],
  ["read", { path: "data.bin" }, "data.bin can't be read: it is no text file"],
  ["read", { path: "notes" }, "notes is no file. See what a folder holds with ls"],
  ["read", { path: "gone.md" }, 'There is no "gone.md" here'],
  ["read", { path: "notes/a.md", from: 9 }, "notes/a.md has 4 lines; there are none from 9"],
  ["grep", { pattern: "deposit", from: 3 }, "There are 2 passages; there are none from 3"],
  ["grep", { pattern: "(" }, "Invalid regular expression"],
  ["grep", { pattern: "(?=a)b" }, "no lookahead"],
  ["write", { path: "plan.xlsx", content: "Hi" }, "would destroy it"],
  ["edit", { path: "notes/a.md", oldText: "x", newText: "y" }, "doesn't stand in notes/a.md"],
  ["edit", { path: "notes/a.md", oldText: "i", newText: "y" }, "stands in notes/a.md 4 times"],
])("%s %j fails: %s", async (name, args, message) => {
  await expect(toolsOn(CONTENTS).use(name, args)).rejects.toThrow(message);
});

test("what the agent was shown of a text is found again by the lines that it cites", async () => {
  const { use } = toolsOn(CONTENTS);
  const findIn = async (tool: string, args: object, name = "notes/a.md") =>
    findShownLines(String(await use(tool, args)), name, { start: 3, end: 4 });
  const text = "The deposit is 900 euros.\nIt is paid back.";
  expect(await findIn("read", { path: "notes/a.md", from: 2 })).toEqual({
    first: 2,
    text: `\n${text}`,
  });
  const joined = { first: 3, text: text.replace("\n", " ") };
  expect(await findIn("grep", { pattern: "900" })).toEqual(joined);
  expect(await findIn("read", { path: "notes/a.md", from: 4 })).toBeUndefined();
  expect(await findIn("read", { path: "notes/a.md" }, "a.md")).toBeUndefined();
});

test("a text of any size and origin is read by its lines", async () => {
  const { use } = toolsOn({
    "log.txt": "a line of a log\n".repeat(300_000),
    "one.txt": "x".repeat(3_000_000),
    "empty.txt": "",
    "windows.txt": Buffer.from("Die K\xFCndigung\r\nkostet \x80 5.\r\n", "latin1"),
    "wide.txt": Buffer.from("\uFEFFDie Kündigung\r\n", "utf16le"),
    "returns.txt": "Rent\rDeposit\r",
    "parted.txt": `${"x".repeat(1024 * 1024 - 1)}\r\nlast`,
  });
  const read = (path: string, range = {}) => use("read", { path, ...range });
  expect(await read("log.txt", { from: 299_999 })).toMatch(
    /lines 299999 to 300000 of 300000\. Cite.*\n299999\ta line of a log\n300000\ta line of a log$/,
  );
  expect(await read("log.txt")).toMatch(/^log\.txt, lines 1 to (\d+) of 300000\. Read on from/);
  // The file is a single line of 3,000,000 characters, so limiting the number of lines would not
  // be enough.
  expect((await read("one.txt")).length).toBeLessThan(45_000);
  // An empty file counts as one empty line, while a line end at the close of a file starts no
  // further line: windows.txt has two line ends and two lines.
  expect(await read("empty.txt")).toMatch(/line 1 of 1\. .*\n1\t$/);
  expect(await read("windows.txt")).toMatch(/of 2\. .*\n1\tDie Kündigung\n2\tkostet € 5\.$/);
  expect(await read("wide.txt")).toMatch(/line 1 of 1\. .*\n1\tDie Kündigung$/);
  expect(await read("returns.txt")).toMatch(/of 2\. .*\n1\tRent\n2\tDeposit$/);
  expect(await read("parted.txt", { from: 2 })).toMatch(/of 2\. .*\n2\tlast$/);
  // The two hits are in windows.txt and wide.txt, so a search decodes files just as reading does.
  expect(await use("grep", { pattern: "^die kündigung" })).toMatch(/^2 passages/);
});

// The same byte can mean different letters: a0 is the Cyrillic "а" in the IBM866 case, but a
// no-break space in the last one. In the damaged UTF-8, only the stray first byte is replaced, and
// the umlauts after it must survive.
test.each([
  ["Windows-1251", "c4eee3eee2eef020e0f0e5ede4fb", "Договор аренды"],
  ["KOI8-R", "e4cfc7cfd7cfd220c1d2c5cec4d9", "Договор аренды"],
  ["IBM866", "84aea3aea2aee020a0e0a5ada4eb", "Договор аренды"],
  ["Shift_JIS", "8c5f96f18f9182cd82b182b182c982a082e882dc82b7", "契約書はここにあります"],
  ["EUC-JP", "b7c0ccf3bdf1a4cfa4b3a4b3a4cba4a2a4eaa4dea4b9", "契約書はここにあります"],
  ["Windows-1252", "6372e9e9652064e96ae020e02063f474e9", "créée déjà à côté"],
  ["damaged UTF-8", "bc204bc3bc6e646967756e672066c3bc7220616c6c65", "\ufffd Kündigung für alle"],
  ["Windows-1252", "4772f6df653aa0a0a0a0a03230206db2", "Größe:\u00a0\u00a0\u00a0\u00a0\u00a020 m²"],
])("a text in %s is read as it was written", async (_, bytes, text) => {
  const { use } = toolsOn({ "old.txt": Buffer.from(bytes, "hex") });
  expect(await use("read", { path: "old.txt" })).toContain(`\n1\t${text}`);
});

test("a search names only the first of many documents that can't be read", async () => {
  // Starting at 100 gives the names equal length, so that they sort by number. Five are named, 100
  // to 104, which leaves 300 - 5 = 295.
  const names = Array.from({ length: 300 }, (_, index) => `minutes ${100 + index}.xlsx`);
  const { use } = toolsOn(Object.fromEntries(names.map((name) => [name, "PK"])));
  expect(await use("grep", { pattern: "x" })).toMatch(
    /Not searched: minutes 100\.xlsx, .*minutes 104\.xlsx, 295 more \(documents of this kind .*\)\.$/,
  );
});

test("no pattern holds up the process", async () => {
  const { use } = toolsOn({ "a.txt": "a".repeat(5000) });
  // Nothing can follow the end of the text, so this never matches. An engine that backtracks would
  // first try every way to split 5000 letters among the nested repeats, which takes practically
  // forever.
  expect(await use("grep", { pattern: "(a+)+$b" })).toMatch(/^No passages/);
});

test("a long PDF is read in pieces that fit together", async () => {
  const { use } = toolsOn({ "long.pdf": await longPdf(40) });
  const pages: string[] = [];
  for (let from: number | undefined = 1; from; ) {
    const result: string = await use("read", { path: "long.pdf", from });
    const [heading = "", ...lines] = result.split("\n");
    // The set drops repeats within one piece, where a page has several blocks, but not between
    // pieces. A page that is shown in two pieces therefore appears twice and fails the comparison
    // below, as does a page left out.
    pages.push(...new Set(lines.map((line) => /#page=(\d+)&block=[0-9a-f]{8}\t/.exec(line)![1]!)));
    // Without a next page this is NaN, which ends the loop.
    from = Number(/Read on from page (\d+)/.exec(heading)?.[1]);
  }
  expect(pages).toEqual(Array.from({ length: 40 }, (_, index) => String(index + 1)));
});

test("a file is never written over unread", async () => {
  const { root, use } = toolsOn({ "a.md": "The person's own words.\n" });
  const write = () => use("write", { path: "a.md", content: "New." });
  await expect(write()).rejects.toThrow("text that you have not read");
  await use("read", { path: "a.md" });
  // Changes the file behind the tools' back, so what was read no longer covers what stands there.
  writeFileSync(join(root, "a.md"), "More words.");
  await expect(write()).rejects.toThrow("text that you have not read");
  await use("read", { path: "a.md" });
  await write();
  // The second write needs no new reading, because the tool itself wrote the text that it
  // replaces.
  await write();
  expect(readFileSync(join(root, "a.md"), "utf8")).toBe("New.");
});

test("a text can be edited any number of times, also when the edits change nothing", async () => {
  const { use } = toolsOn({ "a.md": "one" });
  await use("read", { path: "a.md" });
  // Old and new text are equal on purpose. Neither the repetition nor the lack of change may lose
  // the knowledge of the file, which the write after the loop needs.
  for (let edits = 0; edits < 30; edits++) {
    const edit = { path: "a.md", oldText: "one", newText: "one" };
    expect(await use("edit", edit)).toBe("a.md is changed.");
  }
  expect(await use("write", { path: "a.md", content: "New." })).toBe("a.md is written.");
});

test("a text that is written anew keeps its line ends and its byte-order mark", async () => {
  const { root, use } = toolsOn({ "a.csv": "\uFEFFone\r\ntwo\r\n" });
  await use("read", { path: "a.csv" });
  // Both kinds of line end give the same file: "\n" becomes "\r\n", and an existing "\r\n" gets no
  // second "\r". The byte-order mark stays although the content has none.
  for (const content of ["1\n2\n", "1\r\n2\r\n"]) {
    await use("write", { path: "a.csv", content });
    expect(readFileSync(join(root, "a.csv"), "utf8")).toBe("\uFEFF1\r\n2\r\n");
  }
});

// Plain quotation marks, spaces and line breaks find their typeset forms, and only what differs
// between old and new text is written. In the first case that is 4 to 5, so the curly marks and
// the no-break space stay. In the second, the curly "Bob’s" stays and the added "Ann's" keeps its
// typed apostrophe.
test.each([
  [
    `"Bob's"\ndue is 4 %`,
    `"Bob's"\ndue is 5 %`,
    "The “Bob’s”\r\ndue is 5\u00a0%, says 'Al' – Bob’s.",
  ],
  [
    "Bob's",
    "Bob's and Ann's",
    "The “Bob’s and Ann's”\r\ndue is 4\u00a0%, says 'Al' – Bob’s and Ann's.",
  ],
  ["–", "-", "The “Bob’s”\r\ndue is 4\u00a0%, says 'Al' - Bob’s."],
])("an edit finds %j in a typeset text, and leaves the rest", async (oldText, newText, written) => {
  const text = "The “Bob’s”\r\ndue is 4\u00a0%, says 'Al' – Bob’s.";
  const { root, use } = toolsOn({ "a.md": text });
  await use("edit", { path: "a.md", oldText, newText, replaceAll: true });
  expect(readFileSync(join(root, "a.md"), "utf8")).toBe(written);
});

test("an edit of several spellings changes each of them once", async () => {
  const { root, use } = toolsOn({ "a.md": "Bob’s dog, Bob's cat" });
  // The new text contains the old one. Replacing one spelling after the other in the result would
  // find "Bob's" again and add a second comma.
  await use("edit", { path: "a.md", oldText: "Bob's", newText: "Bob's,", replaceAll: true });
  expect(readFileSync(join(root, "a.md"), "utf8")).toBe("Bob’s, dog, Bob's, cat");
});

test("an edit changes nothing but its text", async () => {
  const { root, use } = toolsOn({
    "a.md": "\uFEFFone\r\ntwo\r\nthree\r\n",
    "mixed.md": "a\nb\nc\r\nd\n",
    "returns.md": "a\rb\rc\r",
    "latin.txt": Buffer.from("Stra\xDFe", "latin1"),
  });
  const path = join(root, "a.md");
  chmodSync(path, 0o600);
  // "$&" and "$1" have a special meaning in the replacement string of JavaScript's `replace`, and
  // must arrive here as plain characters.
  await use("edit", { path: "a.md", oldText: "one\ntwo", newText: "1\n2 $& $1" });
  expect(readFileSync(path, "utf8")).toBe("\uFEFF1\r\n2 $& $1\r\nthree\r\n");
  expect(statSync(path).mode & 0o777).toBe(0o600);
  await use("edit", { path: "a.md", oldText: "three", newText: "3\n4" });
  // The "\n" in the old text has to take away the whole "\r\n" of the file. A "\r" left behind
  // would show in the next check.
  await use("edit", { path: "a.md", oldText: "\n2 $& $1", newText: "" });
  expect(readFileSync(path, "utf8")).toBe("\uFEFF1\r\n3\r\n4\r\n");
  // The break between c and d is "\r\n" and stays so when both lines are replaced. The break that
  // the next edit adds has no predecessor and is written as "\n", like those around it, even
  // though it was given as "\r\n".
  await use("edit", { path: "mixed.md", oldText: "c\nd", newText: "3\n4" });
  await use("edit", { path: "mixed.md", oldText: "a", newText: "0\r\n1" });
  expect(readFileSync(join(root, "mixed.md"), "utf8")).toBe("0\n1\nb\n3\r\n4\n");
  await use("edit", { path: "returns.md", oldText: "a\nb", newText: "1\n2" });
  await use("edit", { path: "returns.md", oldText: "c", newText: "3\n4" });
  expect(readFileSync(join(root, "returns.md"), "utf8")).toBe("1\r2\r3\r4\r");

  // A file in another encoding can be read but not edited.
  await expect(use("edit", { path: "latin.txt", oldText: "Stra", newText: "x" })).rejects.toThrow(
    "not in UTF-8",
  );
  // The folder "new" doesn't exist yet, so writing has to create it.
  expect(await use("write", { path: "new/b.md", content: "Hi" })).toBe("new/b.md is written.");
});

type Use = ReturnType<typeof toolsOn>["use"];

/** Reads on as each result says. Returns the headings, and the texts of all lines. */
async function readThrough(use: Use, path: string) {
  const [headings, texts]: [string[], string[]] = [[], []];
  // An empty object counts as true, so the first round runs and reads from the start.
  for (let place: object | undefined = {}; place; ) {
    const result: string = await use("read", { path, ...place });
    const [heading = "", ...lines] = result.split("\n");
    headings.push(heading);
    texts.push(...lines.map((line) => line.slice(line.indexOf("\t") + 1)));
    const [, from, offset = 0] =
      /Read on from \w+ (\d+)(?: with offset (\d+))?/.exec(heading) ?? [];
    place = from ? { from: Number(from), offset: Number(offset) } : undefined;
  }
  return { headings, texts };
}

test("a very long line is named as such, and all of it can be reached", async () => {
  // Each emoji takes two UTF-16 units, so a cut at an arbitrary offset could split one in half.
  // The line has over a million units and needs many pieces.
  const line = Array.from({ length: 150_000 }, (_, index) => `${index}😀`).join("");
  const { use } = toolsOn({ "a.txt": `first\n${line}\nlast\n` });
  const { headings, texts } = await readThrough(use, "a.txt");
  expect(headings[1]).toMatch(
    /line 2 of 3\. The line is too long .* from line 2 with offset \d+\./,
  );
  // Compares first and expects `true`, so that a failure doesn't print two texts of this size.
  expect(texts.join("") === `first${line}last`).toBe(true);
  expect(texts.every((text) => text.isWellFormed())).toBe(true);
});

test("an overfull page is named as such, and all of it can be reached", async () => {
  const rows = Array.from({ length: 400 }, (_, row) => `${row}. ${"entry ".repeat(30)}end.`);
  // The tiny type packs all rows onto one page. With at least 187 characters each, they come to
  // more than 74,000, too many for one result.
  const full = rows.map((text, row) => ({ text, x: 20, y: 20 + 2 * row, size: 1 }));
  const { use } = toolsOn({ "a.pdf": await samplePdf([full, paragraph(100, "Next page.")]) });
  const { headings, texts } = await readThrough(use, "a.pdf");
  expect(headings[0]).toMatch(/^a\.pdf, page 1 of 2\. The page is too long to be shown at once/);
  expect(texts).toEqual([...rows, "Next page."]);
});

test("the scanned pages among typed ones are named by reading and searching", async () => {
  const pages = ["The rent is due.", "", "Received", "It is paid.", ""];
  const typed = await samplePdf(pages.map((text) => paragraph(100, text)));
  // The indexes count from 0 and the messages from 1, so 1, 2 and 4 are pages 2, 3 and 5. Page 3
  // is reported although "Received" is typed on it: a few words on a scan don't make the page
  // count as read.
  const { use } = toolsOn({ "a.pdf": await withScan(typed, [1, 2, 4]) });
  expect(await use("read", { path: "a.pdf" })).toContain(
    "Not read: pages 2-3, 5 (no text: scanned",
  );
  expect(await use("read", { path: "a.pdf", from: 2, to: 2 })).toContain("Not read: page 2 (");
  expect(await use("read", { path: "a.pdf", from: 4, to: 4 })).not.toContain("Not read");
  const unread =
    "Not searched: pages 2-3, 5 of a.pdf (no text: scanned, drawn or impossible to decode).";
  // Nothing here says "deposit", and just then the agent must learn that some pages were not
  // searched.
  expect(await use("search_documents", { query: "deposit" })).toContain(unread);
  expect(await use("grep", { pattern: "rent" })).toContain(unread);
});

test("a long PDF offers its outline", async () => {
  const pdf = await PDFDocument.load(await longPdf(40));
  // Takes page numbers from 1, while `getPage` counts from 0. `more` links the bookmark to others.
  const bookmark = (title: string, page: number, more = {}) =>
    pdf.context.register(
      pdf.context.obj({
        Title: PDFString.of(title),
        Dest: [pdf.getPage(page - 1).ref, "Fit"],
        ...more,
      }),
    );
  // `First` points to a child, which the outline indents, and `Next` to a sibling at the same
  // level. Linked bookmarks are registered before the one that refers to them, since it needs
  // their references.
  const First = bookmark("Rent", 2, {
    First: bookmark("Arrears", 5),
    Next: bookmark("Notice", 31),
  });
  pdf.catalog.set(pdf.context.obj("Outlines"), pdf.context.register(pdf.context.obj({ First })));
  const { use } = toolsOn({ "a.pdf": await pdf.save(), "plain.pdf": await longPdf(1) });
  expect(await use("read", { path: "a.pdf" })).toMatch(/^.*Read with outline/);
  expect(await use("read", { path: "a.pdf", outline: true })).toBe(
    "a.pdf, outline of pages 1 to 40 of 40.\nRent (page 2)\n  Arrears (page 5)\nNotice (page 31)",
  );
  expect(await use("read", { path: "a.pdf", outline: true, from: 6 })).not.toContain("Rent");
  expect(await use("read", { path: "plain.pdf", outline: true })).toContain("has no outline");
});

test.each([
  ["search_documents", { query: "indemnification" }],
  ["search_documents", { query: "well-known" }],
  ["grep", { pattern: "full indemnification" }],
  ["grep", { pattern: "well-known" }],
])("%s %j finds a word that is broken at a line's end", async (name, args) => {
  // One hyphen only breaks a word and the other belongs to it. The page looks the same in both
  // cases, so a search has to try the text with the hyphen and without.
  const lines = paragraph(
    100,
    "The tenant owes full indemni-",
    "fication for all of the well-",
    "known risks.",
  );
  expect(await toolsOn({ "a.pdf": await samplePdf([lines]) }).use(name, args)).toMatch(
    /^1 passage/,
  );
});

// Pattern and text differ in spelling but mean the same: quotation marks, dashes, split accents,
// soft hyphens, tabs, and amounts with other separators. So "1,663.40" finds "1.663,40" and
// "1663.4", and "1,250 €" finds "1.250,00 €", where the cents are zero.
test.each([
  ["landlord's", "The Landlord’s duty"],
  ['"as[- ]is"', "It is sold “as‑is”."],
  ["kündigung", "Die Kündigung".normalize("NFD")],
  ["kündigung", "Die Kündi\u00adgung"],
  ["[’\u2010-\u2015]", "2020–2024"],
  ["\\d{4}-\\d{4}", "2020–2024"],
  ["tenant's – or", "the tenant’s – or the landlord’s"],
  ["\\b1663\\.40\\b", "Rossi 1,663.40 | Keller 2,663.40"],
  ["1,663.40", "Rossi 1.663,40"],
  ["1,663.40", "Rossi 1663.4"],
  ["(?:EUR|€) 1\\.663,4\\d", "Rossi EUR 1\u202f663,40"],
  ["1663", "Rossi 1’663"],
  ["2026 1 663\\.40", "Rossi 2026 1,663.40"],
  ["Strom 96,00 €", "Strom\t96,00 €"],
  ["£900\\.00 a month", "It costs £900.00 a month."],
  ["1,250 €", "1.250,00 €"],
  ["50+ \\x{20ac}", "500 €"],
  ["12.03.2026|\\d{1,1000}:[1000]{4}", "12/03/2026"],
  ["\\b12.03", "12/03/2026"],
])("grep for %s finds “%s”", async (pattern, text) => {
  expect(await toolsOn({ "a.md": text }).use("grep", { pattern })).toMatch(/^1 passage/);
});

// Freedom in the separators must not loosen the digits. 2,663.40 shares its last five digits with
// 1,663.40, and differs from 663.41 only in the very last.
test.each(["1663\\.40", "1,663\\.40", "663\\.41"])(
  "grep for %s doesn't find another amount",
  async (pattern) => {
    const { use } = toolsOn({ "a.md": "Keller 2,663.40" });
    expect(await use("grep", { pattern })).toMatch(/^No passages/);
  },
);

test("the rows of a table are found below their headings, and across their columns", async () => {
  // Sets the cells 110 apart, so the third column starts at 72 + 2 * 110 = 292 in every row.
  const row = (y: number, ...cells: string[]) =>
    cells.map((text, at) => ({ text, x: 72 + 110 * at, y }));
  const table = [
    ...row(100, "Date", "Description", "Debit", "Credit"),
    ...row(116, "02/03", "Brandt, invoice", "", "2,500.00"),
    ...row(132, "05/03", "Rossi, repair", "1,200.00"),
  ];
  // Empty cells are not drawn, so the page holds just a gap there. The results must still show it
  // as an empty column, or the credit of 2,500.00 would pass for a debit.
  const lines = table.filter(({ text }) => text).concat(paragraph(300, "The repair was paid."));
  const { use } = toolsOn({ "a.pdf": await samplePdf([lines]) });
  const headings = String.raw`\(columns: Date \| Description \| Debit \| Credit\)`;
  // Rows that follow each other share one line of headings, and "(text)" marks where the table
  // ends, so that the sentence isn't taken for another row.
  const found = [
    headings,
    String.raw`\S+\t02/03 \| Brandt, invoice \| \| 2,500\.00`,
    String.raw`\S+\t05/03 \| Rossi, repair \| 1,200\.00 \|`,
    String.raw`\(text\)`,
    String.raw`\S+\tThe repair was paid\.`,
  ];
  expect(await use("grep", { pattern: "00|paid" })).toMatch(new RegExp(found.join("\n")));
  // The empty debit column stands between these two words and must not prevent the match.
  expect(await use("grep", { pattern: "invoice 2,500" })).toMatch(/^1 passage/);
  expect(await use("search_documents", { query: "Rossi" })).toMatch(new RegExp(`\n${headings}\n`));
});

test("a search ends in a document with a letter that has thousands of accents", async () => {
  // Unicode's canonical order puts the second kind of accent before the first. Swapping neighbours
  // until they are in order would take 200,000 * 200,000 steps.
  const accents = "\u0301".repeat(200_000) + "\u0316".repeat(200_000);
  const { use } = toolsOn({ "a.txt": `Rent a${accents}` });
  expect(await use("grep", { pattern: "deposit" })).toMatch(/^No passages/);
  expect(await use("search_documents", { query: "rent" })).toMatch(/^1 passage/);
});

test("matches deep in a long passage are shown, each whole", async () => {
  // The first letter gets longer in lower case, so positions taken from a lower-cased copy would
  // drift with each repeat. The filler has 14,000 characters, and an excerpt starts 500 before its
  // match, hence the 13500 expected below.
  const filler = "İ lorem ipsum ".repeat(1000);
  const quote = `"${"long ".repeat(500)}"`;
  const { use } = toolsOn({
    "a.txt": `${filler}Kestrel 1${filler}Kestrel 2 ${filler}${quote} Kündigung ${filler}`,
  });
  expect(await use("grep", { pattern: "kestrel \\d" })).toMatch(
    /^2 passages.*\n.*\[13500 characters before\].*Kestrel 1.*more characters\]\n.*Kestrel 2/,
  );
  // The quote alone has 2502 characters, more than a passage that is shown in full, and still may
  // not be cut.
  expect(await use("grep", { pattern: '"[^"]*"' })).toContain(quote);
  expect(await use("search_documents", { query: "a kestrel" })).toContain("Kestrel 1");
  expect(await use("search_documents", { query: "Kündigung?" })).toContain("Kündigung");
});

test.each([
  ["search_documents", { query: "deposit" }],
  ["grep", { pattern: "deposit" }],
])("%s counts the hits of each document, and can be continued", async (name, args) => {
  // The blank line makes each repeat a passage of its own. At over 1000 characters each, the 73
  // passages don't fit into one result.
  const text = (count: number) => `The deposit ${"is due ".repeat(150)}\n\n`.repeat(count);
  const { use } = toolsOn({ "a.md": text(70), "b.md": "Nothing.", "c.md": text(3) });
  expect(await use(name, args)).toMatch(/\nPassages by document: a\.md \(70\), c\.md \(3\)\.$/);
  const targets: string[] = [];
  for (let from = 1; from; ) {
    const result = await use(name, { ...args, from });
    // Takes the citation before the tab of each hit. The heading and the counts have no tab after
    // their first word, so they drop out.
    targets.push(...result.match(/^\S+(?=\t)/gm)!);
    from = Number(/Search again with from (\d+)/.exec(result)?.[1]);
  }
  // 70 + 3 hits, and as many different ones: none was skipped or repeated between the results.
  expect([targets.length, new Set(targets).size]).toEqual([73, 73]);
});

test("a file counts as known only when all of it was shown, at once or in parts", async () => {
  const { use } = toolsOn({
    "a.txt": "a line of a log\n".repeat(5000),
    "b.txt": "x".repeat(50_000),
  });
  const write = (path: string) => use("write", { path, content: "New." });
  // Shows the start, the end, and then as much as fits from the start. With 80,000 characters in
  // the file, a gap remains in the middle even when these parts are put together.
  for (const range of [{ to: 3 }, { from: 4990 }, {}]) {
    await use("read", { path: "a.txt", ...range });
    await expect(write("a.txt")).rejects.toThrow("text that you have not read");
  }
  // An edit is allowed without knowing the whole file, but doesn't make it known either.
  await use("edit", { path: "a.txt", oldText: "log", newText: "list", replaceAll: true });
  await expect(write("a.txt")).rejects.toThrow("text that you have not read");
  await use("read", { path: "b.txt" });
  await expect(write("b.txt")).rejects.toThrow("text that you have not read");
  for (const path of ["a.txt", "b.txt"]) {
    // Reading on to the end closes the gaps. For b.txt these are parts of its single line.
    await readThrough(use, path);
    expect(await write(path)).toBe(`${path} is written.`);
  }
});

test.each([
  ["edit", { path: "locked.md" }, '"locked.md" is read-only'],
  ["write", { path: "locked.md" }, '"locked.md" is read-only'],
  ["edit", { path: "pipe.md" }, '"pipe.md" is no regular file'],
  ["write", { path: "pipe.md" }, '"pipe.md" is no regular file'],
  ["read", { path: "pipe.md" }, '"pipe.md" is no regular file'],
  ["edit", { path: "a.md", newText: "y".repeat(1e6), replaceAll: true }, "larger than 5 MB"],
])("%s refuses, and changes nothing: case %#", async (name, args, message) => {
  const contents = { "locked.md": "x", "a.md": "x".repeat(1000) };
  const { root, use } = toolsOn(contents);
  chmodSync(join(root, "locked.md"), 0o444);
  // Opening a pipe that nobody writes to blocks, so a tool that didn't check the kind of file
  // first would hang here.
  execFileSync("mkfifo", [join(root, "pipe.md")]);
  // Makes the text known, so that the refusal to write can only come from the file's mode.
  await use("read", { path: "locked.md" });
  // The case's own arguments come later and win. In the last case, 1000 letters would each become
  // a million.
  const change = { oldText: "x", newText: "y", content: "y" };
  await expect(use(name, { ...change, ...args })).rejects.toThrow(message);
  // The pipe is not among the contents, so it isn't opened here.
  for (const [file, text] of Object.entries(contents)) {
    expect(readFileSync(join(root, file), "utf8")).toBe(text);
  }
});
