/*
 * Tests how an editor's text gets to disk, and what is left when that fails. Most tests start from
 * `editing`, which opens a file that holds "old" and types "mine" without saving it. A save is
 * started by a socket client, by saveOnScreen, or by saveOpenDocument, which can also agree to an
 * overwrite. To step into a running save, tests replace `beforeAnswer`, which is told the
 * operation that the editor is asked for, or a single call of writeFile. They then compare the
 * file, the folder and the editor's state.
 */
import {
  chmodSync,
  lstatSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { type FileHandle, writeFile } from "node:fs/promises";
import { revisionOf } from "@kyr/agent-protocol/live-document-paths.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { JOB, pdfRevision, startTestHost } from "../testing/live-documents.ts";

// Keeps the real functions but makes them replaceable, so that a test can swap one writeFile and
// leave the others working.
vi.mock("node:fs/promises", { spy: true });

const revision = (text: string) => revisionOf(Buffer.from(text));
const read = (path: string) => readFileSync(path, "utf8");
const FIRST = pdfRevision("first");
/**
 * Built on FIRST, so it extends that file and counts as its version 2.
 */
const SECOND = pdfRevision("second", FIRST);

async function editing(name = "a.md", content = "old") {
  const setup = await startTestHost({ [name]: content });
  // Opening comes before typing, so the save is measured against the content that was on disk
  // then.
  const sessionId = await setup.open(setup.ui, name);
  setup.ui.type("mine");
  const save = (options = {}) => setup.client.call("save", { sessionId, ...options });
  return { ...setup, file: setup.path(name), save };
}

test("a save writes once, and edits made meanwhile stay unsaved", async () => {
  const { ui, services, file, save, onSaved } = await editing();
  // Both saves start at once. One writes and the other finds nothing left to do; the sorting is
  // there because either may be first.
  const outcomes = await Promise.all([services.saveOnScreen(), services.saveOnScreen()]);
  expect(outcomes.map((outcome) => outcome?.status).sort()).toEqual(["saved", "unchanged"]);
  expect(await services.dirtyOnScreen()).toEqual({ docPath: "a.md", dirty: false });

  ui.type("more");
  // Types while the save is asking for the bytes. The file gets "more", and "most" stays an
  // unsaved edit. Both have 4 bytes, so only the file's text tells them apart.
  ui.beforeAnswer = (op) => op === "readBytes" && ui.type("most");
  expect(await save()).toEqual({ path: "a.md", bytes: 4, canonical: file });
  expect([read(file), (await services.dirtyOnScreen())?.dirty]).toEqual(["more", true]);
  expect(onSaved).not.toHaveBeenCalled();
});

test("an agent that only reads a document from which everything was deleted leaves its file alone", async () => {
  const { ui, file, save } = await editing();
  ui.type("");
  // An empty document is refused only when nobody asked for the save. The plain save below does
  // empty the file.
  await expect(save({ isUnasked: true })).rejects.toThrow("a.md is empty.");
  expect(read(file)).toBe("old");
  await save();
  expect(read(file)).toBe("");
});

test("a viewer that hangs leaves no save without an answer", async () => {
  // Only these two timers are faked, so socket and file work goes on in real time.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const { ui, save, file } = await editing();
  async function saveWhileHangingAt(hanging: string) {
    ui.beforeAnswer = (op) => op === hanging && new Promise(() => {});
    const ended = vi.fn();
    // One function takes both outcomes, so its first argument is either the result or the error.
    save().then(ended, ended);
    // The save may not have set its timer yet when the clock is first moved, so the clock is moved
    // again until the save ends.
    await vi.waitFor(async () => {
      await vi.advanceTimersByTimeAsync(200_000);
      expect(ended).toHaveBeenCalled();
    });
    return ended.mock.calls[0]![0];
  }
  const refusal = new Error("a.md can't be saved, because its viewer doesn't answer.");
  // A viewer that hangs before the write fails the save. One that hangs at markSaved, after the
  // write, only adds an error to the result, since the file already holds "mine".
  expect(await saveWhileHangingAt("readBytes")).toEqual(refusal);
  expect(read(file)).toBe("old");
  const markSavedError = "The viewer doesn't answer.";
  expect(await saveWhileHangingAt("markSaved")).toMatchObject({ markSavedError });
  expect(read(file)).toBe("mine");
});

test("a change on disk is overwritten only by naming its revision", async () => {
  const { api, file, save, ui, onOverwritten } = await editing();
  writeFileSync(file, "theirs");
  await expect(save()).rejects.toThrow('"a.md" changed on disk since it was opened');
  const conflict = { status: "conflict", docPath: "a.md", disk: revision("theirs") };
  // "old" is not what the disk holds, so this names the wrong revision. The answer is the conflict
  // with the right one, and nothing is written or marked as saved.
  expect(await api.saveOpenDocument({ overwrite: revision("old") })).toEqual(conflict);
  expect([read(file), ui.savedAt]).toEqual(["theirs", 0]);
  expect(onOverwritten).not.toHaveBeenCalled();
  // Naming the revision from the conflict shows that the person's consent is for exactly this
  // content.
  expect(await api.saveOpenDocument({ overwrite: conflict.disk })).toEqual({
    status: "saved",
    docPath: "a.md",
    bytes: 4,
  });
  expect(onOverwritten.mock.calls).toEqual([[JOB, "a.md"]]);
  expect(await api.observeOpenDocument(JOB, "a.md")).toEqual({ kind: "unchanged" });
});

test("a change on disk to the very text on screen is no conflict for later edits", async () => {
  const { file, save, ui } = await editing();
  // The disk already holds the text on screen. The save has to take it as the new base, or the
  // next one would meet a conflict with the editor's own text.
  writeFileSync(file, "mine");
  await save();
  ui.type("mine and more");
  await save();
  expect(read(file)).toBe("mine and more");
});

test("another holder's opening or saving never hides a change", async () => {
  const { viewer, open, client, file, save, api } = await editing();
  writeFileSync(file, "theirs");
  // The viewer starts from "theirs", but the `ui` editor still starts from "old". If they shared
  // one base, the save below would overwrite a change that its editor never saw.
  const sessionId = await open(viewer, "a.md");
  await expect(save()).rejects.toThrow("changed on disk");
  viewer.type("the viewer's");
  await client.call("save", { sessionId });
  // The viewer's own save doesn't move the other editor's base either.
  await expect(save()).rejects.toThrow("changed on disk");
  expect(await api.observeOpenDocument(JOB, "a.md")).toMatchObject({ kind: "moved" });
});

test("a reload that overtakes a save does not lend it its base", async () => {
  const { ui, api, file, save } = await editing();
  writeFileSync(file, "theirs");
  // Reads the file again in the middle of the save, which records "theirs" as a newer base. The
  // save must keep to the base it began with, or it would write over "theirs".
  ui.beforeAnswer = () => api.openDocumentBytes(JOB, "a.md");
  await expect(save()).rejects.toThrow("changed on disk");
  expect(read(file)).toBe("theirs");
});

test("a copy that was read just before a save was written learns of that save", async () => {
  const { ui, api, save } = await editing();
  // This copy is read while the disk still holds "old", just before "mine" is written, so it has
  // to be reported as outdated afterwards.
  ui.beforeAnswer = (op) => op === "readBytes" && api.openDocumentBytes(JOB, "a.md");
  await save();
  const moved = { kind: "moved", disk: revision("mine") };
  expect(await api.observeOpenDocument(JOB, "a.md")).toEqual(moved);
});

test("a write by another program during the save is a conflict", async () => {
  const { root, file, save } = await editing();
  // Fills the temporary file as usual and then changes the real one, so the change comes after the
  // save has begun to write.
  vi.mocked(writeFile).mockImplementationOnce(async (temporary) => {
    writeFileSync((temporary as FileHandle).fd, "mine");
    writeFileSync(file, "theirs");
  });
  await expect(save()).rejects.toThrow("changed on disk");
  // The folder listing shows that the temporary file was removed.
  expect([read(file), readdirSync(root)]).toEqual(["theirs", ["a.md"]]);
});

test("a full disk leaves the file whole and the document unsaved", async () => {
  const { root, file, save, ui } = await editing();
  vi.mocked(writeFile).mockImplementationOnce(async (temporary) => {
    // Writes half of the text before failing. Only the temporary file is torn, and the real one
    // still holds "old".
    writeFileSync((temporary as FileHandle).fd, "mi");
    throw new Error("ENOSPC: no space left on device");
  });
  await expect(save()).rejects.toThrow("ENOSPC");
  expect([read(file), readdirSync(root), ui.savedAt]).toEqual(["old", ["a.md"], 0]);
  // The replacement applied to one call only, so the second attempt writes normally and needs no
  // reopening.
  await save();
  expect(read(file)).toBe("mine");
});

test("a read-only file is left as it is, and can be saved once it is writable", async () => {
  const { file, save, ui } = await editing();
  chmodSync(file, 0o444);
  await expect(save()).rejects.toThrow('"a.md" is read-only');
  expect([read(file), ui.savedAt]).toEqual(["old", 0]);
  // The refusal must not use up the session: the same handle saves once the mode allows it.
  chmodSync(file, 0o644);
  await save();
  expect(read(file)).toBe("mine");
});

type Editing = Awaited<ReturnType<typeof editing>>;

test.for<[string, (setup: Editing) => unknown, string]>([
  [
    "the page closes the document",
    ({ ui }) => {
      ui.beforeAnswer = () => ui.source.announce(null);
    },
    "no longer open",
  ],
  [
    "the page goes away",
    ({ ui }) => {
      ui.beforeAnswer = () => Promise.reject(new Error("went away"));
    },
    "went away",
  ],
  ["the bytes only look like a PDF", ({ ui }) => ui.type("%PDF-1.7 torn"), "no %PDF- boundary"],
  ["the editor exports DOCX", ({ ui }) => ui.type("PK\x03\x04"), "is not a .docx file"],
])("nothing is written when %s", async ([, arrange, message]) => {
  // Named .rtf so that bytes starting with "PK\x03\x04", the ZIP signature that a DOCX begins
  // with, don't fit the name. The row's change is applied after "mine" was typed, so it takes
  // effect during the save.
  const setup = await editing("a.rtf");
  arrange(setup);
  await expect(setup.save()).rejects.toThrow(message);
  expect(read(setup.file)).toBe("old");
});

test("a deleted file is not made again, and a file that was never opened is not written", async () => {
  const { file, save, root, ui, services, path } = await editing();
  rmSync(file);
  await expect(save()).rejects.toThrow("ENOENT");
  expect(readdirSync(root)).toEqual([]);
  writeFileSync(path("b.md"), "unseen");
  // Announces b.md without having its bytes read first, so there is no base to compare the disk
  // with, and the save is refused.
  ui.source.announce({ ...ui.source.announcement()!, docPath: "b.md" });
  await expect(services.saveOnScreen()).rejects.toThrow('no revision of "b.md" was recorded');
});

test("a linked document is saved at its real path, with its mode", async () => {
  const { ui, open, services, path, file } = await editing("a.docx");
  // An unusual mode, so that a file newly made with the default mode would be noticed.
  chmodSync(file, 0o640);
  symlinkSync(file, path("link.docx"));
  await open(ui, "link.docx");
  ui.type("PK\x03\x04");
  await services.saveOnScreen();
  // The link must still be a link. Writing to its own path could have put an ordinary file in its
  // place.
  expect(lstatSync(path("link.docx")).isSymbolicLink()).toBe(true);
  expect([read(file), statSync(file).mode & 0o777]).toEqual(["PK\x03\x04", 0o640]);
});

test("a save counts as done when the steps after it fail", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const fail = (message: string) => () => Promise.reject(new Error(message));
  const { ui, open, client, path } = await startTestHost(
    { "a.pdf": FIRST },
    { bundleService: fail("no store"), onSaved: fail("no window") },
  );
  const sessionId = await open(ui, "a.pdf");
  ui.type(SECOND);
  // Fails only at the last step, when the file is already written.
  ui.beforeAnswer = (op) => op === "markSaved" && fail("no page")();
  // The failures appear beside the version in a successful result, because the new content is on
  // disk.
  expect(await client.call("save", { sessionId })).toMatchObject({
    version: 2,
    storeRefreshError: "no store",
    markSavedError: "no page",
  });
  expect(read(path("a.pdf"))).toBe(SECOND);
});

test("a PDF that came from elsewhere is saved when it extends the file, or when the person agrees", async () => {
  const { api, ui, save, file, onSaved } = await editing("a.pdf", SECOND);
  // Marks the editor's copy as coming from elsewhere, so what counts is whether its bytes extend
  // the file on disk.
  Object.assign(ui.source, { holdsForeignCopy: true });
  // Extends FIRST while the disk holds SECOND, so saving it would drop the second revision.
  ui.type(pdfRevision("on an old copy", FIRST));
  await expect(save()).rejects.toThrow("changed on disk");
  expect(read(file)).toBe(SECOND);
  ui.type(pdfRevision("third", SECOND));
  await save();
  expect(onSaved).toHaveBeenCalledExactlyOnceWith(JOB, "a.pdf", 3);
  // Taken before the next typing, while the editor's text is still what the disk holds.
  const third = revision(ui.text);
  ui.type(pdfRevision("on an old copy", FIRST));
  await api.saveOpenDocument({ overwrite: third });
  expect(read(file)).toBe(ui.text);
});

test("of several documents in a canvas page, those with edits are named and saved one by one", async () => {
  const { ui, viewer, services, open, path } = await startTestHost({
    "a.docx": "a",
    "b.docx": "b",
  });
  for (const [editor, name] of [
    [ui, "a.docx"],
    [viewer, "b.docx"],
  ] as const) {
    Object.assign(editor.source, { holdsForeignCopy: true });
    await open(editor, name);
  }
  viewer.type("new b");
  // The viewer is named although `ui` has a document open too, because only the viewer has edits.
  expect(await services.dirtyOnScreen()).toEqual({ docPath: "b.docx", dirty: true });
  ui.type("new a");
  expect(await services.dirtyOnScreen()).toEqual({ docPath: "a.docx", dirty: true });
  // Naming the document saves the second one and leaves the edits of the first alone.
  await services.saveOnScreen({ docPath: "b.docx" });
  expect([read(path("a.docx")), read(path("b.docx"))]).toEqual(["a", "new b"]);
  expect(await services.dirtyOnScreen()).toEqual({ docPath: "a.docx", dirty: true });
});

test("a PDF that is not open is edited through a snapshot", async () => {
  const { client, path, viewer, open, onSaved } = await startTestHost({ "a.pdf": FIRST, b: "no" });
  const snapshot = (name: string) => client.callAsJob("pdfSnapshot", { path: name });
  // The hash names the file that the edit was made from, and the bytes are the whole new file.
  const edit = { path: "a.pdf", hash: revision(FIRST), bytes: [...Buffer.from(SECOND)] };
  const save = (change = {}) => client.callAsJob("pdfSave", { ...edit, ...change });
  expect(await snapshot("a.pdf")).toEqual({
    snapshot: { path: path("a.pdf"), hash: edit.hash, bytes: [...Buffer.from(FIRST)] },
  });
  await expect(snapshot("b")).rejects.toThrow("require a PDF file");
  // Stretches the file to 70,000,000 bytes. The error is now about the size and no longer about
  // the format, so the size is checked first.
  truncateSync(path("b"), 70_000_000);
  await expect(snapshot("b")).rejects.toThrow("can only be changed while it is open");
  await expect(snapshot(".")).rejects.toThrow("confined to the caller's workspace");
  await expect(save({ hash: edit.hash.toUpperCase() })).rejects.toThrow("requires its source hash");
  await expect(save({ bytes: [...edit.bytes, 256] })).rejects.toThrow("integers from 0 to 255");
  await expect(save({ bytes: [1] })).rejects.toThrow("must contain PDF bytes");

  expect(await save()).toMatchObject({ version: 2, hash: revision(SECOND) });
  expect(onSaved).toHaveBeenCalledWith(JOB, path("a.pdf"), 2);
  // The same edit again still names FIRST as its source, but the disk now holds SECOND.
  await expect(save()).rejects.toThrow("The PDF changed on disk.");

  const sessionId = await open(viewer, "a.pdf", { capabilities: ["operate-in-place"] });
  // Once the PDF is open, the snapshot gives the record of its holder instead of bytes, and
  // pdfSave refuses even the right hash.
  expect(await snapshot("a.pdf")).toMatchObject({ record: { sessionId } });
  await expect(save({ hash: revision(SECOND) })).rejects.toThrow("now open in the UI;");
});

test("a failed save of an editor that doesn't say whether it has edits holds up no other work", async () => {
  const { ui, file, services, api } = await editing();
  chmodSync(file, 0o444);
  // Only the question about edits hangs; the other operations are answered, so the save gets as
  // far as the read-only file.
  ui.beforeAnswer = (op) => (op === "dirty" ? new Promise(() => {}) : undefined);
  await expect(services.saveOnScreen()).rejects.toThrow("read-only");
  // This has to be answered although the editor still owes its reply, so the failed save can't
  // keep the file to itself while it waits.
  expect(await api.observeOpenDocument(JOB, "a.md")).toEqual({ kind: "unchanged" });
});
