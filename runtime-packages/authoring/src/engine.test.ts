/*
 * Opens, edits, saves and creates documents against files in temporary folders, and checks what
 * ends up on disk. Most tests write a fixture file, open it through one shared surface, change its
 * text in memory and then save. The refusal tests also compare the folder before and after, since
 * a refused save must leave nothing behind. Tests that need a special host or a replaced system
 * loader build an engine of their own.
 */
import {
  chmodSync,
  lstatSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { createInkwrightSystem } from "@kyr/inkwright-engine/node.ts";
import { docxOf, paragraph } from "@kyr/inkwright-engine/testing/docx-fixture.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { writeAtomically } from "./document-file.ts";
import { testEngine } from "./testing/engines.ts";
import { opened } from "./testing/opened.ts";

const { surface } = testEngine();
const LEASE = docxOf(paragraph("Rent is due."));

/**
 * The folder is new for each call and holds just this file, so a test that lists it can spot
 * leftovers.
 */
function fileOf(name: string, content: string | Uint8Array = LEASE) {
  const folder = temporaryFolder();
  writeFileSync(join(folder, name), content);
  return { folder, path: join(folder, name) };
}

/**
 * Leaves an unsaved change behind, so that a following save has something to write. The content
 * must contain "due": a replacement that finds nothing changes nothing.
 */
async function edited(path: string) {
  const document = await surface.open(path);
  await document.replaceText("due", "paid");
  return document;
}

describe("saving", () => {
  test("writes a change once, through a link and with the file's permissions", async () => {
    const { folder, path } = fileOf("a.docx");
    const link = join(folder, "link.docx");
    // Set explicitly because the umask limits the mode of a newly written file. With a umask of
    // 022 a fresh file would get 0o644, so a save that lost the permissions would show.
    chmodSync(path, 0o666);
    symlinkSync(path, link);
    const document = await edited(link);
    expect(await document.save()).toMatchObject({ written: true, summary: `saved to ${link}` });
    expect(await document.save()).toMatchObject({ written: false, summary: `${link} unchanged` });
    // The first save altered the bytes on disk. This second round fails if the document mistakes
    // its own write for someone else's change.
    await document.replaceText("Rent", "Tax");
    await document.save();
    expect(await (await surface.open(path)).text()).toBe("Tax is paid.");
    // `lstat` looks at the link itself, which a careless replacement would turn into a regular
    // file; `stat` follows it to the target.
    expect([lstatSync(link).isSymbolicLink(), statSync(path).mode & 0o777]).toEqual([true, 0o666]);
  });

  test("writes nothing after an edit that changed nothing", async () => {
    const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
    // Restores the console even when an expectation below fails.
    onTestFinished(() => warn.mockRestore());
    const document = await surface.open(fileOf("a.docx").path);
    await document.replaceText("absent", "x");
    expect(warn).toHaveBeenCalledWith(expect.stringContaining('edit "replaceCallback" committed'));
    expect(await document.save()).toMatchObject({ written: false });
  });

  // The first column is both the test's title and a part of the expected error. The last column
  // runs between the edit and the save; the macro case needs no such step, because the extension
  // alone rules out saving.
  test.each<[string, string, (path: string) => void]>([
    ["changed on disk since it was opened", "a.docx", (path) => writeFileSync(path, "newer")],
    ["was deleted since it was opened", "a.docx", (path) => rmSync(path)],
    ["is read-only", "a.docx", (path) => chmodSync(path, 0o444)],
    ["would drop its macros", "a.docm", () => {}],
  ])("refuses a file that %s", async (message, name, meddle) => {
    const { folder, path } = fileOf(name);
    const document = await edited(path);
    meddle(path);
    // Reads every file in the folder, so a forgotten temporary file fails the comparison too. For
    // the deleted file both lists are empty.
    const contents = () => readdirSync(folder).map((each) => readFileSync(join(folder, each)));
    const before = contents();
    await expect(document.save()).rejects.toThrow(message);
    // Asked twice because a refusal must not clear the unsaved state or accept the new state of
    // the disk, which would let the second attempt through.
    await expect(document.save()).rejects.toThrow(message);
    expect(contents()).toEqual(before);
  });

  test("a write that is stopped at the last moment leaves the file and nothing else", async () => {
    const { folder, path } = fileOf("a.docx", "old");
    const stop = () => Promise.reject(new Error("changed meanwhile"));
    await expect(writeAtomically(path, LEASE, stop)).rejects.toThrow("changed meanwhile");
    expect([readdirSync(folder), readFileSync(path, "utf8")]).toEqual([["a.docx"], "old"]);
  });

  // Both extensions have a save format, so it is the content that causes the refusal: a colour in
  // one, a fenced code block in the other. The edit itself still succeeds in memory.
  test.each([
    ["a.rtf", "{\\rtf1{\\colortbl;\\red255\\green0\\blue0;}\\cf1 Rent is due.\\par}"],
    ["a.md", "Rent is due.\n\n```js\ncode\n```\n"],
  ])("never flattens %s", async (name, content) => {
    const { path } = fileOf(name, content);
    await expect((await edited(path)).save()).rejects.toThrow();
    expect(readFileSync(path, "utf8")).toBe(content);
  });

  test("leaves an open document to its editor, and has no file for a copy", async () => {
    const open = await opened(paragraph("Rent"), {}, "in the editor");
    await open.replaceText("Rent", "Tax");
    expect(await open.save()).toMatchObject({
      written: false,
      summary: "in the open editor for /open/a.docx, which saves it",
    });
    // A detached document gets no path, so saving has no target and fails even without an edit.
    const copy = await surface.open(fileOf("a.docx").path, { detached: true });
    expect(copy.servedBy).toBe("memory");
    await expect(copy.save()).rejects.toThrow("there is no file to save it to");
  });
});

describe("creating", () => {
  // The upper-case "MD" works because extensions are lowercased before the format is looked up.
  test.each(["new.docx", "new.odt", "new.rtf", "new.MD"])("%s holds its blocks", async (name) => {
    const path = join(temporaryFolder(), name);
    await (await surface.create(path, "# Title\n\nSome **text**.\n- item")).save();
    const outline = await (await surface.open(path)).outline();
    // Exactly three entries: the empty paragraph that a blank document starts with must be gone
    // after the blocks are inserted.
    expect(outline.map(({ text }) => text)).toEqual(["Title", "Some text.", "item"]);
  });

  test("never writes over a file", async () => {
    const { folder, path } = fileOf("a.docx");
    await expect(surface.create(path, "x")).rejects.toThrow("that file already exists");
    // The extension is checked before the disk, so this fails although no such file exists.
    await expect(surface.create(join(folder, "b.txt"), "x")).rejects.toThrow("no editable");
    // Creating writes nothing yet, so another file can still take the name before the save. That
    // save must notice it.
    const document = await surface.create(join(folder, "b.docx"), "");
    writeFileSync(join(folder, "b.docx"), "theirs");
    await expect(document.save()).rejects.toThrow("did not exist when this document was created");
  });
});

describe("opening", () => {
  const content = { container: { document: { body: { elements: [] } } } };
  const envelope = { type: "HTTPS://any.example/inkwright/persistence/x", version: 1 };

  // Each row is refused by the name or the first look at the bytes. A byte order mark and white
  // space before the content don't hide it, and a version of "1" counts as no envelope because it
  // is a string and not a number.
  test.each([
    ["Report.PDF", "x", '("Report.PDF" has a .pdf extension)'],
    ["scan.docx", "%PDF-1.7", "starts with the PDF magic bytes"],
    ["scan.txt", "\ufeff%PDF-1.7", "starts with the PDF magic bytes"],
    ["a.json", `\ufeff\n ${JSON.stringify(content)}`, "no persistence envelope"],
    ["a.json", JSON.stringify({ ...content, ...envelope, version: "1" }), "no persistence"],
    ["a.docx", JSON.stringify({ ...content, ...envelope }), "Name it `.docjson`"],
  ])("refuses %s before the engine is loaded", async (fileName, text, message) => {
    const createSystem = vi.fn();
    const attempt = testEngine({ createSystem }).surface.open(Buffer.from(text), { fileName });
    await expect(attempt).rejects.toThrow(message);
    expect(createSystem).not.toHaveBeenCalled();
  });

  test("takes a saved model, and other JSON as text", async () => {
    const model = JSON.stringify(await (await opened(paragraph("Rent"))).model());
    // Without a file name there is no extension that could contradict the content model. The JSON
    // below has no list of blocks, so it isn't taken for a model and is imported as plain text.
    expect(await (await surface.open(Buffer.from(model))).text()).toBe("Rent");
    const other = await surface.open(Buffer.from('{"document":null}'), { fileName: "a.txt" });
    expect(await other.text()).toBe('{"document":null}');
  });

  test("refuses a document that an editor holds as another kind", async () => {
    const host = { liveDocument: async () => ({ kind: "pdf", sessionId: "s" }), evaluate: vi.fn() };
    // The editor is asked only when both `host` and `canonicalise` are given. The refusal comes
    // before the file is read, so the path needn't exist.
    const engine = testEngine({ host, canonicalise: async (path) => path });
    await expect(engine.surface.open("/a/b.docx")).rejects.toThrow(
      'b.docx is open in the editor as "pdf", not "inkwright"',
    );
  });

  test("shares one system until it is closed, and tries again after a failure", async () => {
    const createSystem = vi.fn(createInkwrightSystem).mockRejectedValueOnce(new Error("not now"));
    const engine = testEngine({ createSystem, appName: "App", assetsBase: "/assets" });
    const open = () => engine.surface.open(LEASE, { fileName: "a.docx" });
    await expect(open()).rejects.toThrow("not now");
    await Promise.all([open(), open()]);
    await engine.close();
    await open();
    // One call that failed, one shared by the two simultaneous opens, and one after closing.
    expect(createSystem).toHaveBeenCalledTimes(3);
    expect(createSystem).toHaveBeenLastCalledWith({ appName: "App", assets: { base: "/assets" } });
  });
});
