/*
 * Checks how edits in open documents are settled before these leave the screen. Most tests start
 * from editing(), which opens a file holding "old", types "mine" and scripts the person's answers.
 * They then disturb the file, folder or page and leave. A test compares the returned status, the
 * problems put to the person and what the disk holds afterwards. The answers are a shared queue,
 * so the order of questions matters, and a question too many fails the test.
 */
import { chmodSync, existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { revisionOf } from "@kyr/agent-protocol/live-document-paths.ts";
import type { UnsavedChangesAnswer } from "@kyr/desktop-protocol/results.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { COPY_THREAD, startTestHost } from "../testing/live-documents.ts";
import { KeptEdits } from "./kept-edits.ts";

/** An edited document, in front of a person who gives these answers. */
async function editing(...answers: UnsavedChangesAnswer[]) {
  const setup = await startTestHost({ "a.md": "old" });
  await setup.open(setup.ui, "a.md");
  setup.ui.type("mine");
  const { askAboutUnsavedChanges } = setup.services;
  askAboutUnsavedChanges.mockImplementation(async () => {
    const answer = answers.shift();
    // The question is put outside the try block of settleMount, so this error makes leave()
    // reject. A test that passes no answers thereby proves that nobody was asked.
    if (!answer) throw new Error("The person was asked once too often.");
    return answer;
  });
  const file = setup.path("a.md");
  return {
    ...setup,
    file,
    // With mayAsk set and returnsConflicts left out, a changed file leads to a question here and
    // not to a "conflict" status.
    leave: async () => (await setup.leaving.settle({ mayAsk: true })).status,
    // Yields one entry per question, in order. The host's folder is cut out of the text, so that
    // GONE can name the path as plain a.md. An entry is undefined when the person was asked before
    // a save had failed.
    problems: () =>
      askAboutUnsavedChanges.mock.calls.map(([, problem]) => problem?.replace(setup.path("/"), "")),
    read: () => readFileSync(file, "utf8"),
  };
}

const CHANGED = "a.md has changed on disk. Saving replaces that version.";
const GONE = "a.md was deleted or moved. Saving writes it anew as a.md.";
const LOST = "a.md can't be saved (it was deleted or moved).";
const PROTECTED =
  "a.md can't be saved (it is read-only). Saving puts a copy with your edits beside it.";
const EMPTIED = 'a.md is empty. "Save" empties its file too, "Discard" keeps what the file has.';
const change = (file: string) => writeFileSync(file, "theirs");
const remove = (file: string) => rmSync(file);
const protect = (file: string) => chmodSync(file, 0o444);

// Columns are the label, what happens to the file after typing, the answers, the expected
// problems, the status and the file's final content. For example, "theirs" on disk makes the
// unasked save report a conflict; "save" then overwrites that version with "mine", while "cancel"
// returns "kept" and leaves "theirs".
test.for<[string, (file: string) => void, UnsavedChangesAnswer[], string[], string, string]>([
  ["a file that can be saved", () => {}, [], [], "settled", "mine"],
  ["a changed file, saved", change, ["save"], [CHANGED], "settled", "mine"],
  ["a changed file, given up", change, ["discard"], [CHANGED], "settled", "theirs"],
  ["a changed file, kept on screen", change, ["cancel"], [CHANGED], "kept", "theirs"],
  ["a deleted file, saved", remove, ["save"], [GONE], "settled", "mine"],
  ["a read-only file, given up", protect, ["discard"], [PROTECTED], "settled", "old"],
])("%s", async ([, prepare, answers, problems, status, content]) => {
  const app = await editing(...answers);
  prepare(app.file);
  expect(await app.leave()).toBe(status);
  expect(app.problems()).toEqual(problems);
  expect(app.read()).toBe(content);
});

test.for<[UnsavedChangesAnswer, string, string]>([
  ["save", "settled", ""],
  ["discard", "settled", "old"],
  ["cancel", "kept", "old"],
])(
  "whose text was all deleted is asked before the file loses it too: %s",
  async ([answer, status, content]) => {
    const app = await editing(answer);
    app.ui.type("");
    // Neither unasked attempt may empty the file. In settle, the refusal counts as a need for
    // consent and is not thrown, even though mayAsk is false, hence "needs-consent".
    expect(await app.services.saveOnScreen({ isUnasked: true })).toBeNull();
    expect(await app.leaving.settle({ mayAsk: false })).toEqual({ status: "needs-consent" });
    expect(app.read()).toBe("old");
    expect(await app.leave()).toBe(status);
    expect([app.problems(), app.read()]).toEqual([[EMPTIED], content]);
  },
);

test("nobody is asked about deleted text when the file has none either", async () => {
  const app = await editing();
  writeFileSync(app.file, "\n");
  // Opened again so that the edit starts from the new content "\n". Otherwise the save would find
  // a changed file and ask.
  await app.open(app.ui, "a.md");
  app.ui.type("");
  expect(await app.leave()).toBe("settled");
  expect(app.read()).toBe("");
});

const COPIED_HOME = " Saving puts a copy with your edits into your home folder.";

test("edits of a read-only file are saved in a copy beside it", async () => {
  const app = await editing("save");
  protect(app.file);
  // A written copy ends like a discard: the edits in the open document are given up, which lets
  // leaving settle although the file itself still holds "old".
  expect(await app.leave()).toBe("settled");
  const copy = readFileSync(app.path("a (unsaved edits).md"), "utf8");
  expect([app.problems(), app.read(), copy]).toEqual([[PROTECTED], "old", "mine"]);
});

test.for<[string, string, string, string]>([
  ["read-only", "EROFS", PROTECTED, "a.md can't be saved (it is read-only)."],
  ["gone, as when a stick is pulled out", "ENOENT", GONE, LOST],
])(
  "edits are saved in the home folder when the document's is %s",
  async ([, code, first, second]) => {
    const app = await editing("save", "save");
    // Fails the ordinary save and also the first remedy, a copy beside the file or writing it
    // anew. The second "save" gets through because a copy for the home folder has its path already
    // and doesn't resolve one.
    vi.spyOn(app.services.fsBroker, "resolveForWrite").mockRejectedValue(
      Object.assign(new Error(code), { code }),
    );
    expect(await app.leave()).toBe("settled");
    expect(app.problems()).toEqual([first, second + COPIED_HOME]);
    const copy = readFileSync(join(app.homeFolder, "a (unsaved edits).md"), "utf8");
    expect([app.read(), copy]).toEqual(["old", "mine"]);
  },
);

test("the view of a document that was written anew has that version, and so notices an older one", async () => {
  const app = await editing("save");
  // Fetched before leaving, and read again afterwards without a new lookup: the revision has to
  // advance in this same object, which the view compares the file with later.
  const base = app.services.diskRevisions.latest(app.ui.source.id)!;
  remove(app.file);
  expect(await app.leave()).toBe("settled");
  expect(base.revision).toBe(revisionOf(Buffer.from("mine")));
});

test("a deleted file that is back before the answer is saved like any other", async () => {
  const app = await editing("save");
  remove(app.file);
  // Answers the first question in place of the queue. The file is back by the time it would be
  // created, so creating it fails with EEXIST and an ordinary save follows. That one finds
  // "theirs" and asks again, which uses up the queued "save".
  app.services.askAboutUnsavedChanges.mockImplementationOnce(async () => {
    writeFileSync(app.file, "theirs");
    return "save";
  });
  expect(await app.leave()).toBe("settled");
  expect([app.problems(), app.read()]).toEqual([[GONE, CHANGED], "mine"]);
});

test("discarded edits of a deleted file are not written when its folder answers again", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const app = await editing("save", "discard");
  remove(app.file);
  const folder = Promise.withResolvers<string>();
  const { fsBroker } = app.services;
  // The first lookup of the folder hangs until the test resolves it, so a save is still under way
  // when the person discards.
  const resolving = vi.spyOn(fsBroker, "resolveForWrite").mockReturnValueOnce(folder.promise);
  const status = app.leave();
  await vi.waitFor(() => expect(resolving).toHaveBeenCalled());
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await status).toBe("settled");
  vi.useRealTimers();
  folder.resolve(app.file);
  // Gives the resumed save real time to write. It must notice that its edits were given up while
  // it waited.
  await pause(200);
  expect(existsSync(app.file)).toBe(false);
});

test("a page gets the question about a changed file back, and may forbid every other", async () => {
  const { api, file, ui, read } = await editing();
  writeFileSync(file, "theirs");
  expect(await api.settleEdits(true)).toMatchObject({ status: "conflict", docPath: "a.md" });
  // Puts back the content that the document was opened with, so that the next save fails for the
  // protection and not for a conflict. It has to come before protect(), which would refuse the
  // write.
  writeFileSync(file, "old");
  protect(file);
  await expect(api.settleEdits(false)).rejects.toThrow("read-only");
  // A foreign copy is not saved unasked, so consent is demanded before any save is tried, and the
  // read-only error doesn't come up.
  Object.assign(ui.source, { holdsForeignCopy: true });
  expect(await api.settleEdits(false)).toEqual({ status: "needs-consent" });
  expect(read()).toBe("old");
});

test("giving up the edits in one document settles those in the others", async () => {
  const { ui, viewer, open, services, api, path } = await startTestHost({ a: "old a", b: "old b" });
  await open(ui, "a");
  await open(viewer, "b");
  for (const editor of [ui, viewer]) {
    Object.assign(editor.source, { holdsForeignCopy: true });
    editor.type("mine");
  }
  services.askAboutUnsavedChanges.mockResolvedValueOnce("save");
  expect(await api.settleEdits(true, "a")).toEqual({ status: "settled", hasDiscarded: true });
  // Nothing is asked about "a", which the caller names as given up. The problem for "b" is
  // undefined because a foreign copy is asked about before its first save.
  expect(services.askAboutUnsavedChanges.mock.calls).toEqual([["b", undefined]]);
  expect([readFileSync(path("a"), "utf8"), readFileSync(path("b"), "utf8")]).toEqual([
    "old a",
    "mine",
  ]);
});

test("who leaves twice is asked once", async () => {
  const app = await editing("discard");
  app.ui.source.announce({ ...app.ui.source.announcement()! });
  protect(app.file);
  // The second call waits for the first and takes over its "settled". Were it to ask for itself,
  // the single answer would be used up.
  expect(await Promise.all([app.leave(), app.leave()])).toEqual(["settled", "settled"]);
});

test("a page can't bring the question back by announcing its document anew", async () => {
  const { ui, services, leave } = await editing();
  Object.assign(ui.source, { holdsForeignCopy: true });
  services.askAboutUnsavedChanges.mockImplementationOnce(async () => {
    // Announces the document anew while the question is open. Foreign copies are compared by agent
    // and normalised path, so the discard covers the new announcement too.
    ui.source.announce({ ...ui.source.announcement()! });
    return "discard";
  });
  expect(await leave()).toBe("settled");
});

test("a page can't bring the question back by other spellings of its document's name", async () => {
  const folder = temporaryFolder();
  const keptEdits = new KeptEdits(folder, COPY_THREAD);
  const { ui, viewer, open, api, services } = await startTestHost({ "a.md": "old" }, { keptEdits });
  for (const editor of [ui, viewer]) {
    await open(editor, "a.md");
    Object.assign(editor.source, { holdsForeignCopy: true });
    editor.type("mine");
  }
  // Normalises to "a.md", so one discard has to give up the edits in both viewers, along with the
  // copies kept of them.
  viewer.source.announce({ ...viewer.source.announcement()!, docPath: "./a.md" });
  await api.keepEdits();
  services.askAboutUnsavedChanges.mockResolvedValueOnce("discard");
  expect(await api.settleEdits(true)).toMatchObject({ status: "settled" });
  await keptEdits.flush();
  // A copy would be put beside the document by the next start.
  expect(
    readdirSync(folder, { recursive: true }).filter((name) => /content$/.test(`${name}`)),
  ).toEqual([]);
});

test("a document whose task is gone can be left", async () => {
  const app = await editing("discard");
  // Saving needs the workspace root, but giving up must work without it, or the document could not
  // be left.
  app.context.workspaceRootByAgent.clear();
  expect([await app.leave(), app.read()]).toEqual(["settled", "old"]);
});

test("a viewer that never counts as saved can be left", async () => {
  const app = await editing("discard");
  // The file gets written, yet the viewer goes on reporting edits. After three unasked saves the
  // fourth round asks, with no problem to name, and the discard ends the loop. The file keeps
  // "mine" from those saves.
  app.ui.beforeAnswer = (op) => op === "markSaved" && Promise.reject(new Error("late"));
  expect(await app.leave()).toBe("settled");
  expect([app.problems(), app.read()]).toEqual([[undefined], "mine"]);
});

test("a slow save goes on while the person is asked, and is not given up", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const app = await editing("save");
  const disk = Promise.withResolvers<void>();
  app.ui.beforeAnswer = (op) => op === "readBytes" && disk.promise;
  const decision = app.leave();
  await vi.waitFor(async () => {
    // Moves the fake clock on by five seconds per try until the save's patience runs out and the
    // question appears. The page still holds back its bytes, so "mine" can reach the disk only
    // after the release below.
    await vi.advanceTimersByTimeAsync(5_000);
    expect(app.problems()).toEqual(["Saving a.md takes unusually long."]);
  });
  disk.resolve();
  expect([await decision, app.read()]).toEqual(["settled", "mine"]);
});

test("a save that a full disk refuses names the document", async () => {
  // The code is what gets explained: the person reads the document's name and "the disk is full"
  // in place of the raw message.
  const full = Object.assign(new Error("ENOSPC: no space left on device"), { code: "ENOSPC" });
  const setup = await startTestHost(
    { "a.md": "" },
    { resolveWritePath: () => Promise.reject(full) },
  );
  await setup.open(setup.ui, "a.md");
  setup.ui.type("mine");
  await expect(setup.api.saveOpenDocument()).rejects.toThrow(
    "a.md can't be saved (the disk is full).",
  );
});
