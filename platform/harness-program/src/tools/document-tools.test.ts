import { chmodSync, mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { longPdf } from "@kyr/test-kit/sample-pdf.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { OpenDocuments } from "../app/open-documents.ts";
import { DocumentLibrary } from "../documents/library.ts";
import { TaskFiles } from "../documents/task-files.ts";
import { KnownTexts } from "./known-texts.ts";
import { readTool } from "./read-tool.ts";
import { searchTools } from "./search-tools.ts";
import { writeTools } from "./write-tools.ts";

/** The tools of a job whose folder holds these files. Each gives its result as text. */
function toolsOn(contents: Record<string, string | Uint8Array>) {
  const root = temporaryFolder();
  for (const [name, content] of Object.entries(contents)) {
    mkdirSync(dirname(join(root, name)), { recursive: true });
    writeFileSync(join(root, name), content);
  }
  const files = new TaskFiles({
    root,
    hasLinksOnly: false,
    isUnconfined: false,
    deniedReads: [],
    deniedWrites: [],
  });
  const library = new DocumentLibrary({ workdir: root, docbundlesRoot: temporaryFolder() });
  const openDocuments = new OpenDocuments(undefined);
  const knownTexts = new KnownTexts();
  const tools = [
    readTool(files, library, openDocuments, knownTexts),
    ...searchTools(files, library),
    ...writeTools(files, openDocuments, knownTexts),
  ];
  const use = async (name: string, args: object): Promise<string> => {
    const { content } = await tools.find((tool) => tool.name === name)!.execute("call-1", args);
    return content.map((part) => (part.type === "text" ? part.text : part.mimeType)).join("\n");
  };
  return { root, use };
}

const CONTENTS = {
  "notes/a.md": "# Lease\n\nThe deposit is 900 euros.\nIt is paid back.\n",
  "notes/b.txt": "The deposit is late.",
  "plan.xlsx": "PK",
  "page.png": "png",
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
  ["read", { path: "page.png" }, /^page\.png\nimage\/png$/],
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
  ["grep", { pattern: "(" }, "Invalid regular expression"],
  ["grep", { pattern: "(?=a)b" }, "linear time"],
  ["write", { path: "plan.xlsx", content: "Hi" }, "would destroy it"],
  ["edit", { path: "notes/a.md", oldText: "x", newText: "y" }, "doesn't stand in notes/a.md"],
  ["edit", { path: "notes/a.md", oldText: "i", newText: "y" }, "stands in notes/a.md 4 times"],
])("%s %j fails: %s", async (name, args, message) => {
  await expect(toolsOn(CONTENTS).use(name, args)).rejects.toThrow(message);
});

test("a text of any size and origin is read by its lines", async () => {
  const { use } = toolsOn({
    "log.txt": "a line of a log\n".repeat(300_000),
    "one.txt": "x".repeat(3_000_000),
    "empty.txt": "",
    "windows.txt": Buffer.from("Die K\xFCndigung\r\nkostet \x80 5.\r\n", "latin1"),
    "wide.txt": Buffer.from("\uFEFFDie Kündigung\r\n", "utf16le"),
  });
  const read = (path: string, range = {}) => use("read", { path, ...range });
  expect(await read("log.txt", { from: 299_999 })).toMatch(
    /lines 299999 to 300000 of 300000\. Cite.*\n299999\ta line of a log\n300000\ta line of a log$/,
  );
  expect(await read("log.txt")).toMatch(/^log\.txt, lines 1 to (\d+) of 300000\. Read on from/);
  expect((await read("one.txt")).length).toBeLessThan(45_000);
  expect(await read("empty.txt")).toMatch(/line 1 of 1\. .*\n1\t$/);
  expect(await read("windows.txt")).toMatch(/of 2\. .*\n1\tDie Kündigung\n2\tkostet € 5\.$/);
  expect(await read("wide.txt")).toMatch(/line 1 of 1\. .*\n1\tDie Kündigung$/);
  expect(await use("grep", { pattern: "^die kündigung" })).toMatch(/^2 passages/);
});

test("a search names only the first of many documents that can't be read", async () => {
  const names = Array.from({ length: 300 }, (_, index) => `minutes ${100 + index}.xlsx`);
  const { use } = toolsOn(Object.fromEntries(names.map((name) => [name, "PK"])));
  expect(await use("grep", { pattern: "x" })).toMatch(
    /Not searched: minutes 100\.xlsx, .*minutes 104\.xlsx, 295 more \(documents of this kind .*\)\.$/,
  );
});

test("no pattern holds up the process", async () => {
  const { use } = toolsOn({ "a.txt": "a".repeat(5000) });
  expect(await use("grep", { pattern: "(a+)+$b" })).toMatch(/^No passages/);
});

test("a long PDF is read in pieces that fit together", async () => {
  const { use } = toolsOn({ "long.pdf": await longPdf(40) });
  const pages: string[] = [];
  for (let from: number | undefined = 1; from; ) {
    const result: string = await use("read", { path: "long.pdf", from });
    const [heading = "", ...lines] = result.split("\n");
    pages.push(...new Set(lines.map((line) => /#page=(\d+)&block=[0-9a-f]{8}\t/.exec(line)![1]!)));
    from = Number(/Read on from page (\d+)/.exec(heading)?.[1]);
  }
  expect(pages).toEqual(Array.from({ length: 40 }, (_, index) => String(index + 1)));
});

test("a file is never written over unread", async () => {
  const { root, use } = toolsOn({ "a.md": "The person's own words.\n" });
  const write = () => use("write", { path: "a.md", content: "New." });
  await expect(write()).rejects.toThrow("text that you have not read");
  await use("read", { path: "a.md" });
  writeFileSync(join(root, "a.md"), "More words.");
  await expect(write()).rejects.toThrow("text that you have not read");
  await use("read", { path: "a.md" });
  await write();
  await write();
  expect(readFileSync(join(root, "a.md"), "utf8")).toBe("New.");
});

test("an edit changes nothing but its text", async () => {
  const { root, use } = toolsOn({
    "a.md": "\uFEFFone\r\ntwo\r\nthree\r\n",
    "latin.txt": Buffer.from("Stra\xDFe", "latin1"),
  });
  const path = join(root, "a.md");
  chmodSync(path, 0o600);
  await use("edit", { path: "a.md", oldText: "one\ntwo", newText: "1\n2 $& $1" });
  expect(readFileSync(path, "utf8")).toBe("\uFEFF1\r\n2 $& $1\r\nthree\r\n");
  expect(statSync(path).mode & 0o777).toBe(0o600);
  await use("edit", { path: "a.md", oldText: "\n", newText: "", replaceAll: true });
  expect(readFileSync(path, "utf8")).toBe("\uFEFF1\r2 $& $1\rthree\r");

  await expect(use("edit", { path: "latin.txt", oldText: "Stra", newText: "x" })).rejects.toThrow(
    "not in UTF-8",
  );
  expect(await use("write", { path: "new/b.md", content: "Hi" })).toBe("new/b.md is written.");
});
