import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { DeskListing } from "@kyr/desktop-protocol/results.ts";
import { folderState } from "@kyr/node-kit/folder-state.ts";
import { silenceFolders } from "@kyr/test-kit/silent-folders.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { listDesk } from "./desk.ts";

// Permissions don't stop the superuser, so folders of these names fail as the system would fail them.
vi.mock("node:fs/promises", async (original) => {
  const fs = await original<typeof import("node:fs/promises")>();
  const readdir = (path: string, options: { withFileTypes: true }) => {
    const code = /fails-(\w+)$/.exec(path)?.[1];
    return code
      ? Promise.reject(Object.assign(new Error(code), { code }))
      : fs.readdir(path, options);
  };
  return { ...fs, readdir };
});

/** Makes files, folders ("a/") and links ("a -> b") in a new folder. */
function folderWith(...entries: string[]): string {
  const root = temporaryFolder();
  for (const entry of entries) {
    const [name, target] = entry.split(" -> ");
    const path = join(root, name!);
    mkdirSync(entry.endsWith("/") ? path : dirname(path), { recursive: true });
    if (target) symlinkSync(target, path);
    else if (!entry.endsWith("/")) writeFileSync(path, "");
  }
  return root;
}

const many = (count: number, pattern: string) =>
  Array.from({ length: count }, (_, n) => pattern.replace("#", String(n).padStart(5, "0")));

/** One line for each group: the stack with its count, then the files. */
function shown({ groups }: DeskListing): string[] {
  return groups.map(({ folder, files }) => {
    const count = `${folder?.documentCount}${folder?.countsTruncated ? "+" : ""}`;
    return [folder ? `${folder.path}(${count}):` : "loose:", ...files.map((f) => f.path)].join(" ");
  });
}

test("an empty folder has no groups and complete counts", async () => {
  expect(await listDesk(folderWith())).toEqual({
    groups: [],
    truncated: false,
    summary: { documentCount: 0, folderCount: 0, countsTruncated: false },
  });
});

test("documents come before other files, and stacks show their nearest documents", async () => {
  const root = folderWith(
    ...[
      "a.txt",
      "Z.PDF",
      "b.docx",
      ".hidden.pdf",
      "~$b.docx",
      "node_modules/x.pdf",
      ".git/x.pdf",
      "empty/",
    ],
    ...["deals/a/deep.pdf", "deals/a/more.pdf", "deals/z.pdf", "deals/Y.png", "deals/note.md"],
    ...["linked.pdf -> Z.PDF", "gone.pdf -> nothing", "round.pdf -> round.pdf", "up -> ."],
    "deals/loop -> ..",
  );
  const listing = await listDesk(root);
  expect(shown(listing)).toEqual([
    "loose: b.docx linked.pdf Z.PDF a.txt",
    "deals(4): deals/Y.png deals/z.pdf deals/a/deep.pdf",
    "empty(0):",
  ]);
  expect(listing.summary).toEqual({ documentCount: 7, folderCount: 2, countsTruncated: false });
  expect(listing.groups[1]?.files[0]?.absolutePath).toBe(join(root, "deals/Y.png"));
  expect(shown(await listDesk(root, { directory: "deals" }))).toEqual([
    "loose: deals/Y.png deals/z.pdf deals/note.md",
    "deals/a(2): deals/a/deep.pdf deals/a/more.pdf",
  ]);
});

test("the filter narrows this level's names, but no count", async () => {
  const root = folderWith("Lease.pdf", "memo.pdf", "leases/memo.pdf", "other/lease.pdf");
  const listing = await listDesk(root, { filter: " LEASE " });
  expect(shown(listing)).toEqual(["loose: Lease.pdf", "leases(1): leases/memo.pdf"]);
  expect(listing.summary).toMatchObject({ documentCount: 4, folderCount: 2 });
});

test("the filter finds a name whose accents are stored as characters of their own", async () => {
  const root = folderWith("Köln.pdf".normalize("NFD"), "Kassel.pdf");
  const { groups } = await listDesk(root, { filter: "kö".normalize("NFC") });
  expect(groups[0]?.files.map(({ name }) => name.normalize("NFC"))).toEqual(["Köln.pdf"]);
});

test.each([
  [130, 5, 0, { stacks: 120, documents: 0, others: 0, truncated: true }],
  [100, 30, 0, { stacks: 100, documents: 20, others: 0, truncated: true }],
  [100, 10, 15, { stacks: 100, documents: 10, others: 10, truncated: true }],
  [100, 10, 10, { stacks: 100, documents: 10, others: 10, truncated: false }],
])("%d folders, %d documents and %d other files", async (folders, documents, others, expected) => {
  const { groups, truncated } = await listDesk(
    folderWith(...many(folders, "f#/"), ...many(documents, "z#.pdf"), ...many(others, "a#.txt")),
  );
  const names = groups.flatMap(({ files }) => files.map(({ name }) => name));
  expect({
    stacks: groups.filter(({ folder }) => folder).length,
    documents: names.filter((name) => name.endsWith(".pdf")).length,
    others: names.filter((name) => name.endsWith(".txt")).length,
    truncated,
  }).toEqual(expected);
});

test("a large folder shows its first names in the locale's order, not the system's", async () => {
  const first = many(120, "b#.pdf");
  const root = folderWith(...many(300, "C#.pdf"), ...first, ...many(300, "d#.pdf"));
  expect(shown(await listDesk(root))).toEqual([`loose: ${first.join(" ")}`]);
});

test("the walk stops at 400 folders and marks only the stacks that it did not finish", async () => {
  const listing = await listDesk(folderWith("small/a.pdf", ...many(420, "wide/#/a.pdf")));
  expect(listing.groups.map(({ folder }) => folder)).toEqual([
    { path: "small", documentCount: 1, countsTruncated: false },
    { path: "wide", documentCount: 397, countsTruncated: true },
  ]);
  expect(listing).toMatchObject({ truncated: true, summary: { countsTruncated: true } });
});

test("a stack that can't be read has an incomplete count; other failures are passed on", async () => {
  const listing = await listDesk(folderWith("fails-EACCES/a.pdf", "fails-ENOTCONN/", "ok/a.pdf"));
  expect(shown(listing)).toEqual(["fails-EACCES(0+):", "fails-ENOTCONN(0+):", "ok(1): ok/a.pdf"]);
  await expect(listDesk(folderWith("fails-EIO/"))).rejects.toThrow("EIO");
  await expect(listDesk(join(folderWith(), "vanished"))).rejects.toMatchObject({ code: "ENOENT" });
});

test("folders and links on a drive that is gone don't hold up the listing", async () => {
  const root = folderWith("own.pdf", "Server/a.pdf", "linked.pdf -> Server/a.pdf");
  expect(shown(await listDesk(root))).toContain("loose: linked.pdf own.pdf");
  const places = ["Server", "linked.pdf", "Server/a.pdf"];
  onTestFinished(
    await silenceFolders(
      places.map((name) => join(root, name)),
      folderState,
    ),
  );
  const listing = await listDesk(root, { documents: ["Server/a.pdf"] });
  expect(shown(listing)).toEqual(["loose: own.pdf", "Server(0+):"]);
  expect(listing.workingFiles).toMatchObject([{ path: "Server/a.pdf", missing: true }]);
});

test("names with line breaks and of 255 bytes are listed as they are", async () => {
  const names = [`${"é".repeat(125)}a.pdf`, "two\nlines.pdf"];
  const { groups } = await listDesk(folderWith(...names));
  expect(groups[0]?.files.map(({ name }) => name)).toEqual(names);
});

test.each([
  ["..", "must name a visible directory"],
  ["a/", "must name a visible directory"],
  ["/a", "must name a visible directory"],
  [".git", "must name a visible directory"],
  ["a/node_modules", "must name a visible directory"],
  ["a\\b", "must name a visible directory"],
  ["link/b", "cannot follow a link or a file"],
  ["file.pdf", "cannot follow a link or a file"],
  ["absent", "ENOENT"],
])("the directory %s is refused", async (directory, message) => {
  const root = folderWith("a/b/", ".git/", "file.pdf", "link -> a");
  await expect(listDesk(root, { directory })).rejects.toThrow(message);
});

test("working documents are listed once each, and marked when they are not there", async () => {
  const root = folderWith("a/x.pdf", "link -> a", "folder.pdf/", "notes.md");
  const tooLong = "n".repeat(300);
  const missing = ["gone.pdf", "link/x.pdf", "folder.pdf", `${tooLong}.pdf`, `${tooLong}/x.pdf`];
  const documents = ["a/x.pdf", "notes.md", ...missing, "a/x.pdf"];
  const { workingFiles } = await listDesk(root, { documents, filter: "nothing" });
  expect(workingFiles?.map(({ path, missing }) => [path, missing])).toEqual([
    ["a/x.pdf", undefined],
    ...missing.map((path) => [path, true]),
  ]);
  expect((await listDesk(root, { documents: [] })).workingFiles).toEqual([]);
  await expect(listDesk(root, { documents: ["../x.pdf"] })).rejects.toThrow(
    "deskListing: working document must be within the workspace",
  );
});
