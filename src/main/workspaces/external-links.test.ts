/*
 * Checks which documents and links may be opened beyond a workspace, against real files in one
 * temporary folder. That folder is filled once, before the tests, with a workspace called task,
 * files beside it, a folder that may not be read, and symbolic links to all of these. Documents go
 * through the real file broker, while links end in mocks of the system's functions, so that no
 * program starts.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { FsBroker } from "@kyr/agent-runtime/files/fs-broker.ts";
import { fileLinkTarget } from "@kyr/desktop-protocol/external-links.ts";
import { isOutsideWorkspace } from "@kyr/desktop-protocol/ipc-errors.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { beforeAll, expect, test, vi } from "vitest";
import {
  createExternalLinkOpener,
  createOutsideDocuments,
  documentOpenPath,
  isSupportedExternalFileLinkTarget,
  localFileLinkPath,
  OPENABLE_FILE_EXTENSIONS,
  outsideDocumentPath,
} from "./external-links.ts";

/**
 * Expected paths are built from this folder and compared with what realpath returns, so it must
 * itself be a real path.
 */
const disk = temporaryFolder();
const at = (path: string) => join(disk, path);
const workspace = new FsBroker({ isLinkedRoot: () => false, scratchFor: () => undefined });
const outside = createOutsideDocuments(() => [at("keys")]);

beforeAll(() => {
  // A folder named like a document passes the check of the extension, so that only the check for a
  // regular file can refuse it.
  for (const folder of ["task/folder", "keys", "folder.pdf"])
    mkdirSync(at(folder), { recursive: true });
  // The last name is stored decomposed, with its Ü as two code points, while the tests ask for it
  // in the composed form.
  const files = [
    "task/a.pdf",
    "b.pdf",
    "B.PDF",
    "with space.md",
    "data.bin",
    "run.sh",
    "keys/id.txt",
    "task/Übersicht.md".normalize("NFD"),
  ];
  for (const file of files) writeFileSync(at(file), file);
  symlinkSync(at("task"), at("way-to-task"));
  symlinkSync(at("b.pdf"), at("link.pdf"));
  // Both of these links look harmless by name: one leads to a script, the next into the denied
  // folder.
  symlinkSync(at("run.sh"), at("script.pdf"));
  symlinkSync(at("keys/id.txt"), at("id.txt"));
});

test("documents elsewhere are found by their real paths, for viewers or for a picture", async () => {
  expect(await outside.resolve(at("link.pdf"))).toBe(at("b.pdf"));
  // No viewer takes .bin, so resolve refuses this same file in the next test; a picture needs no
  // viewer.
  expect(await outside.resolvePreview(at("data.bin"))).toBe(at("data.bin"));
  const overview = at("task/Übersicht.md");
  expect(await outside.resolve(overview)).toBe(overview.normalize("NFD"));
});

// The cases follow the order of the checks, except that the missing file passes the first two and
// then fails while its path is looked up.
test.each([
  ["b.pdf", "a document outside the workspace needs an absolute path, not b.pdf"],
  [at("data.bin"), `Tessary has no viewer for ${at("data.bin")}.`],
  [at("folder.pdf"), `Could not open ${at("folder.pdf")}: the link does not name a regular file.`],
  [at("gone.pdf"), "ENOENT"],
])("shows no %s", async (path, message) => {
  await expect(outside.resolve(path)).rejects.toThrow(message);
});

// The second name is a link outside the denied folder. It is refused because the real path is
// compared, though the message names the path that was asked for.
test.each(["keys/id.txt", "id.txt"])("keeps %s from the viewers", async (name) => {
  const error = await outside.resolve(at(name)).catch((reason: unknown) => reason);
  expect(error).toMatchObject({
    message: `${at(name)} is in a location Tessary keeps from its viewers and tools.`,
  });
  // Only the refusal of a denied location carries this mark; the other errors of resolvePreview
  // are plain.
  expect(isOutsideWorkspace(error)).toBe(true);
});

// The root here is itself a link. The path through task is not below the root as written, which
// would give ../task/a.pdf, so a.pdf comes from the second comparison, with the real root. A path
// outside keeps the form it was asked in, as ../b.pdf does.
test.each([
  ["a.pdf", "a.pdf", false],
  [at("task/a.pdf"), "a.pdf", false],
  [at("way-to-task/a.pdf"), "a.pdf", false],
  [at("b.pdf"), at("b.pdf"), true],
  ["../b.pdf", "../b.pdf", true],
  ["Übersicht.md", "Übersicht.md".normalize("NFD"), false],
  [at("task/Übersicht.md"), "Übersicht.md".normalize("NFD"), false],
])("opens %s as %s", async (requested, docPath, readOnly) => {
  const root = at("way-to-task");
  expect(await documentOpenPath(workspace, outside, root, requested)).toEqual({
    docPath,
    readOnly,
  });
});

// A missing file makes the broker fail for another reason than lying outside, so the answer is
// undefined. Opening then asks the broker again and tells missing (null) from not a file (false).
test("what is missing in the workspace is not outside it", async () => {
  expect(await outsideDocumentPath(workspace, outside, at("task"), "gone.pdf")).toBeUndefined();
  const open = (path: string) => documentOpenPath(workspace, outside, at("task"), path);
  await expect(open("gone.pdf")).rejects.toThrow("There is no file at gone.pdf.");
  await expect(open("folder")).rejects.toThrow("folder is not a file.");
});

/**
 * The system's openPath reports failure as text and success as an empty string. The arguments of
 * both mocks are joined in one list, so a single expected entry also shows that the other function
 * was not called.
 */
function opener(failure = "") {
  const openExternal = vi.fn(async () => {});
  const openPath = vi.fn(async () => failure);
  const open = createExternalLinkOpener({ openExternal, openPath });
  return { open, opened: () => [...openExternal.mock.calls, ...openPath.mock.calls].flat() };
}

// A local path is read as a file URL: %20 becomes a space and #part is dropped. For link.pdf the
// system gets the real target, not the link.
test.each([
  ["HTTPS://Example.com", "https://example.com/"],
  ["//example.com/a", "https://example.com/a"],
  ["mailto:ann@example.com", "mailto:ann@example.com"],
  ["slack://channel?id=1", "slack://channel?id=1"],
  [`file://localhost${at("b.pdf")}`, at("b.pdf")],
  [at("link.pdf"), at("b.pdf")],
  [at("B.PDF"), at("B.PDF")],
  [at("with%20space.md#part"), at("with space.md")],
])("opens the link %s", async (target, expected) => {
  const { open, opened } = opener();
  await open(target);
  expect(opened()).toEqual([expected]);
});

// These names hold characters that a URL reads differently: # and ? would cut the name short, %20
// would become a space and a backslash a slash. They survive only if fileLinkTarget escapes them.
test.each(["Invoice #123.md", "Why?.md", "Growth 50%.md", "a%20b.md", "a\\b.md"])(
  "opens a file called %s by its path",
  async (name) => {
    writeFileSync(at(name), name);
    const { open, opened } = opener();
    await open(fileLinkTarget(at(name)));
    expect(opened()).toEqual([at(name)]);
  },
);

test.each([
  ["ftp://example.com", "The link uses a scheme that Tessary cannot open externally."],
  ["data:text/html,x", "The link uses a scheme that Tessary cannot open externally."],
  ["notes.md", "The link uses a scheme that Tessary cannot open externally."],
  ["https://", "The link is not an absolute URL or local file path."],
  ["file://server/b.pdf", "Only local file links can be opened from Tessary."],
  ["C:\\b.pdf", "This absolute file path is not local to this operating system."],
  [at("folder.pdf"), `Tessary will not open ${at("folder.pdf")}: it is not a regular file.`],
  [
    at("run.sh"),
    `Tessary will not open ${at("run.sh")}: only document and media files can be opened.`,
  ],
  [
    at("script.pdf"),
    `Tessary will not open ${at("script.pdf")}: only document and media files can be opened.`,
  ],
  [at("gone.pdf"), "ENOENT"],
])("refuses the link %s", async (target, message) => {
  const { open, opened } = opener();
  await expect(open(target)).rejects.toThrow(message);
  expect(opened()).toEqual([]);
});

test("says why the system could not open a file", async () => {
  await expect(opener("no program").open(at("b.pdf"))).rejects.toThrow(
    `Could not open ${at("b.pdf")}: no program`,
  );
  // A change to the list of extensions has to be repeated here, so that none is added unnoticed.
  expect(OPENABLE_FILE_EXTENSIONS.size).toBe(37);
});

test("a link can open in the app when it names a local file with a viewer", () => {
  // Only the text of a link is examined, so these files need not exist. The web address ends in
  // .pdf too, but names no local file.
  const targets = ["/a/b.pdf", "file:///a/b.md", "/a/b.zip", "https://example.com/b.pdf", "b.pdf"];
  expect(targets.map(isSupportedExternalFileLinkTarget)).toEqual([true, true, false, false, false]);
  expect(localFileLinkPath("/a%20b.pdf")).toBe("/a b.pdf");
  expect(() => localFileLinkPath("b.pdf")).toThrow(
    "Only local supported files can open in the Tessary canvas.",
  );
});
