/*
 * Checks that edits which are in no file yet survive as copies on disk, and that such a copy goes
 * once its edits are saved or given up. Most tests start from `editingReadOnly`, a host whose
 * viewer `ui` has typed into a document that can't be written, then make the file writable, hang
 * its folder or replace the document to reach the case in question. What is on disk is read
 * through `copies`, after the writing thread has caught up. The recovery test needs no host: it
 * lays out folders as ended runs leave them and starts a new `KeptEdits` on them.
 */
import { spawnSync } from "node:child_process";
import {
  chmodSync,
  existsSync,
  globSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { FsBroker } from "@kyr/agent-runtime/files/fs-broker.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { COPY_THREAD, JOB, startTestHost } from "../testing/live-documents.ts";
import { mounts } from "./held-documents.ts";
import { KeptEdits } from "./kept-edits.ts";
import { editsInHand, keepMount, saveMount } from "./live-document-save.ts";

/** A document that can't be saved, with edits. */
async function editingReadOnly() {
  const folder = temporaryFolder();
  const keptEdits = new KeptEdits(folder, COPY_THREAD);
  const setup = await startTestHost({ "a.md": "old" }, { keptEdits });
  const file = setup.path("a.md");
  // The file stays readable, so it opens as usual and only saving fails. Tests that need a save to
  // get through set 0o644 first.
  chmodSync(file, 0o444);
  await setup.open(setup.ui, "a.md");
  setup.ui.type("mine");
  // A thread writes and removes the copies, and saves don't wait for a removal, so a look at the
  // folder without the flush could still find an old state. The pattern stands for process id,
  // place and `content`.
  const copies = async () => {
    await keptEdits.flush();
    return globSync(join(folder, "*/*/content")).map((path) => readFileSync(path, "utf8"));
  };
  const save = () => setup.api.saveOpenDocument();
  return { ...setup, folder, file, copies, save };
}

test("edits are kept from the save that fails until they are saved", async () => {
  const { file, ui, copies, save, folder } = await editingReadOnly();
  await expect(save()).rejects.toThrow("a.md can't be saved (it is read-only).");
  expect(await copies()).toEqual(["mine"]);
  // From the outside in: the folder of the run, the place of the copy, and its content. The mask
  // drops the file type bits that `mode` also carries.
  const modes = ["*", "*/*", "*/*/content"].map(
    (pattern) => statSync(globSync(join(folder, pattern))[0]!).mode & 0o777,
  );
  expect(modes).toEqual([0o700, 0o700, 0o600]);
  ui.type("more");
  await expect(save()).rejects.toThrow();
  // There is still one copy, since `#keep` reuses the place of the earlier copy for the same
  // document.
  expect(await copies()).toEqual(["more"]);
  chmodSync(file, 0o644);
  await save();
  expect([await copies(), readFileSync(file, "utf8")]).toEqual([[], "more"]);
});

test("edits are kept while their folder hangs, and discarded ones are not written when it is back", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const { file, ui, copies, save, services, api, hostOptions } = await editingReadOnly();
  chmodSync(file, 0o644);
  // Holds back each save at the point where it looks up where to write, as a disk that doesn't
  // respond would, until the test resolves it.
  const folder = Promise.withResolvers<void>();
  const { resolveWritePath } = hostOptions;
  hostOptions.resolveWritePath = async (...path) => {
    await folder.promise;
    return resolveWritePath(...path);
  };
  /** Lets time pass until these copies are there. The thread that writes them needs real time. */
  const untilKept = (expected: string[]) =>
    vi.waitFor(
      async () => {
        // The time limits of the app run on the faked clock, so nothing times out unless it is
        // moved on here.
        await vi.advanceTimersByTimeAsync(5_000);
        expect(await copies()).toEqual(expected);
      },
      { timeout: 10_000 },
    );
  // The expectation is attached before the clock moves. Otherwise the save would reject during
  // `untilKept` with nobody handling it.
  const saving = expect(save()).rejects.toThrow("Saving a.md takes unusually long.");
  await untilKept(["mine"]);
  await saving;
  ui.type("more");
  await untilKept(["more"]);
  services.askAboutUnsavedChanges.mockResolvedValue("discard");
  // Not awaited yet, because `untilKept` has to move the clock on while this is pending.
  const left = api.settleEdits(true);
  await untilKept([]);
  expect(await left).toEqual({ status: "settled", hasDiscarded: true });
  folder.resolve();
  vi.useRealTimers();
  // One save hung, and the next has waited for it.
  await pause(200);
  // Both held saves could write by now, but their edits were given up, so the file must still have
  // its old text.
  expect([readFileSync(file, "utf8"), await copies()]).toEqual(["old", []]);
  // Giving up ends the attempts made before it, not the editor, which still has its text. A new
  // save therefore writes "more".
  await expect(save()).resolves.toMatchObject({ status: "saved" });
  expect(readFileSync(file, "utf8")).toBe("more");
});

test("the next editor gets the edits of one that has crashed, on their old base", async () => {
  const { file, ui, copies, save, api, open } = await editingReadOnly();
  await expect(save()).rejects.toThrow();
  ui.source.announce(null);
  // The person looks at other documents meanwhile.
  for (let count = 0; count < 4; count++) {
    expect(await api.openDocumentBytes(JOB, "a.md")).toMatchObject({
      bytes: Buffer.from("mine"),
      hasUnsavedEdits: true,
    });
  }
  await open(ui, "a.md");
  expect(ui.text).toBe("mine");
  ui.type("mine and more");
  // Now that the file is writable, what stops the save is the other content on disk, not the file
  // mode.
  chmodSync(file, 0o644);
  writeFileSync(file, "theirs");
  expect(await save()).toMatchObject({ status: "conflict" });
  expect(await copies()).toEqual(["mine and more"]);
  await api.settleEdits(true, "a.md");
  await open(ui, "a.md");
  expect([ui.text, await copies()]).toEqual(["theirs", []]);
});

test("a document that has left meanwhile is not kept with the content of the next", async () => {
  const { ui, copies, api, open, path, hostOptions } = await editingReadOnly();
  // This mount is a snapshot with the generation of a.md. The same source holds b.md afterwards,
  // under a later generation.
  const [mount] = mounts(hostOptions);
  writeFileSync(path("b.md"), "other");
  await open(ui, "b.md");
  ui.type("other edits");
  // Asking the source now would yield the text of b.md. Without a check of the generation, "other
  // edits" would be written to a.md or kept as its copy.
  await expect(saveMount(hostOptions, mount!)).rejects.toThrow();
  await keepMount(hostOptions, mount!);
  expect(await copies()).toEqual([]);
  await keepMount(hostOptions, mounts(hostOptions)[0]!);
  expect(await copies()).toEqual(["other edits"]);
  expect(await api.openDocumentBytes(JOB, "a.md")).toMatchObject({ bytes: Buffer.from("old") });
});

test("edits in an agent's page are kept, beside those that its last editor has left", async () => {
  const { ui, copies, api, open } = await editingReadOnly();
  Object.assign(ui.source, { holdsForeignCopy: true });
  await api.keepEdits();
  // The copy of an agent's page has a key made of path, source and generation, while `leftBehind`
  // looks for the bare path. So the page opens with the text on disk.
  await open(ui, "a.md");
  expect(ui.text).toBe("old");
  ui.type("newer");
  await api.keepEdits();
  // Sorted because the places have random names, which leaves the order of the files open.
  expect((await copies()).sort()).toEqual(["mine", "newer"]);
  const asked = vi.fn();
  ui.beforeAnswer = asked;
  await api.keepEdits();
  // The copy already has the current version, so the document's bytes need not be fetched again.
  expect(asked).not.toHaveBeenCalledWith("readBytes");
  await api.settleEdits(true, "a.md");
  expect(await copies()).toEqual(["mine"]);
});

test("a new copy takes no place from one that a run with the same process id has left", async () => {
  const { copies, save, folder, root, file, hostOptions } = await editingReadOnly();
  await expect(save()).rejects.toThrow("read-only");
  // A second instance in this process gets the same folder, named by process id, but knows nothing
  // of the copy in it. Only the random name of the place keeps the two apart.
  const nextRun = new KeptEdits(folder, COPY_THREAD);
  const edits = nextRun.inHand(root, file, mounts(hostOptions)[0]!);
  await edits.keep({ bytes: Buffer.from("newer"), version: 1 }, undefined);
  expect((await copies()).sort()).toEqual(["mine", "newer"]);
});

test("a copy that can't be written leaves nothing behind, and an earlier one in place", async () => {
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  const { ui, copies, save, folder } = await editingReadOnly();
  // A file where the folder of this run belongs makes the first copy fail. The person must still
  // learn why the save failed, not why the copy did.
  writeFileSync(join(folder, String(process.pid)), "in the way");
  await expect(save()).rejects.toThrow("read-only");
  expect(logged).toHaveBeenCalled();
  rmSync(join(folder, String(process.pid)));
  await expect(save()).rejects.toThrow("read-only");
  const [place] = globSync(join(folder, "*/*"));
  // A directory with this name blocks the renewal of the copy, while the finished `content` beside
  // it stays readable.
  mkdirSync(join(place!, "content.tmp"));
  ui.type("more");
  await expect(save()).rejects.toThrow("read-only");
  expect([await copies(), readdirSync(place!).sort()]).toEqual([
    ["mine"],
    ["content", "origin.txt", "workspace.txt"],
  ]);
});

test("a copy that could not be renewed ends when its edits have been saved meanwhile", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { file, ui, copies, save, folder, hostOptions } = await editingReadOnly();
  await expect(save()).rejects.toThrow("read-only");
  mkdirSync(join(globSync(join(folder, "*/*"))[0]!, "content.tmp"));
  chmodSync(file, 0o644);
  ui.type("saved");
  const edits = await editsInHand(hostOptions, mounts(hostOptions)[0]!);
  const keeping = edits.keep({ bytes: Buffer.from("newer"), version: 3 }, undefined);
  // `keep` has already put version 3 in place of the earlier copy, so this call removes nothing.
  // When the write then fails, `#keep` sees that the earlier copy is not newer than version 2 and
  // removes it instead of restoring it.
  edits.noteSaved(2);
  await expect(keeping).rejects.toThrow();
  expect(await copies()).toEqual([]);
});

test("edits that were saved or discarded while a copy of them was made never come back", async () => {
  const { file, ui, copies, save, api, open, hostOptions } = await editingReadOnly();
  chmodSync(file, 0o644);
  const answer = Promise.withResolvers<void>();
  const asked = vi.fn(() => answer.promise);
  // Holds back the first `readBytes` only, which is that of `keepMount`. The save below asks for
  // the bytes too and must get them at once.
  ui.beforeAnswer = (op) => (op === "readBytes" && !asked.mock.calls.length ? asked() : undefined);
  const keeping = keepMount(hostOptions, mounts(hostOptions)[0]!);
  await vi.waitFor(() => expect(asked).toHaveBeenCalled());
  await save();
  // The late answer carries a version that the save has settled meanwhile, so `#keep` turns it
  // down.
  answer.resolve();
  await keeping;
  expect(await copies()).toEqual([]);

  ui.type("discarded");
  writeFileSync(file, "theirs");
  expect(await save()).toMatchObject({ status: "conflict" });
  await api.settleEdits(true, "a.md");
  // The viewer still has the discarded text. `giveUp` has noted the version of the removed copy as
  // settled, so the same version is not kept again.
  await keepMount(hostOptions, mounts(hostOptions)[0]!);
  expect(await copies()).toEqual([]);
  await open(ui, "a.md");
  expect(ui.text).toBe("theirs");
});

test("edits made during a save that succeeds meet no other version after a crash", async () => {
  const { file, ui, copies, save, open, hostOptions, api } = await editingReadOnly();
  chmodSync(file, 0o644);
  const folder = Promise.withResolvers<void>();
  const { resolveWritePath } = hostOptions;
  const writes = vi.fn(async (...path: Parameters<typeof resolveWritePath>) => {
    await folder.promise;
    return resolveWritePath(...path);
  });
  hostOptions.resolveWritePath = writes;
  const saving = save();
  await vi.waitFor(() => expect(writes).toHaveBeenCalled());
  // The save has already taken "mine" when it reaches the held lookup, so this text is a newer
  // version, and its copy outlasts the `noteSaved` of the older one.
  ui.type("mine and more");
  await keepMount(hostOptions, mounts(hostOptions)[0]!);
  folder.resolve();
  await saving;
  expect([readFileSync(file, "utf8"), await copies()]).toEqual(["mine", ["mine and more"]]);
  ui.source.announce(null);
  await open(ui, "a.md");
  expect(ui.text).toBe("mine and more");
  // The base of the copy has moved on to the file with "mine". With "old" as its base, the app's
  // own save would look like a change by someone else.
  expect(await api.observeOpenDocument(JOB, "a.md")).toEqual({ kind: "unchanged" });
});

test("a copy ends when its document is opened with the same content", async () => {
  const { file, ui, copies, save, api, open } = await editingReadOnly();
  await expect(save()).rejects.toThrow();
  ui.source.announce(null);
  chmodSync(file, 0o644);
  writeFileSync(file, "mine");
  await open(ui, "a.md");
  // `leftBehind` found the same bytes in the file and removed the copy. Were it still there, it
  // would hide the "newer" text written next.
  expect(await copies()).toEqual([]);
  writeFileSync(file, "newer");
  expect(await api.openDocumentBytes(JOB, "a.md")).toMatchObject({ bytes: Buffer.from("newer") });
});

test("edits are kept at once when the app has to end while their folder hangs", async () => {
  const folder = temporaryFolder();
  const keptEdits = new KeptEdits(folder, COPY_THREAD);
  const resolveWritePath = () => new Promise<never>(() => {});
  const setup = await startTestHost({ "a.md": "old" }, { keptEdits, resolveWritePath });
  await setup.open(setup.ui, "a.md");
  setup.ui.type("mine");
  // Not awaited, since the lookup of the write path never settles here. The copy has to appear
  // regardless.
  void setup.leaving.saveOrKeep();
  await vi.waitFor(() => expect(globSync(join(folder, "*/*/content"))).toHaveLength(1), 5_000);
});

/** The copies of a run that was killed, one a document. Earlier versions noted no workspace. */
function leaveCopies(folder: string, copies: Record<string, string>, workspace?: string) {
  // `spawnSync` returns after the process has ended, which yields a process id that belongs to no
  // running app.
  const { pid } = spawnSync(process.execPath, ["--version"]);
  for (const [index, [path, content]] of Object.entries(copies).entries()) {
    const place = join(folder, String(pid), `copy${index}`);
    mkdirSync(place, { recursive: true });
    writeFileSync(join(place, "origin.txt"), path);
    writeFileSync(join(place, "content"), content);
    if (workspace) writeFileSync(join(place, "workspace.txt"), workspace);
  }
  return String(pid);
}

test("copies that a killed run has kept are found beside their documents, once", async () => {
  const [folder, documents, picked] = [temporaryFolder(), temporaryFolder(), temporaryFolder()];
  const broker = new FsBroker({
    isLinkedRoot: (root) => root === picked,
    scratchFor: () => undefined,
  });
  // Each call needs a new instance, because `recover` remembers its first list and would return it
  // again.
  const recover = () =>
    new KeptEdits(folder, COPY_THREAD).recover((...path) => broker.resolveForWrite(...path));
  const pathOf = (name: string) => join(documents, name);
  writeFileSync(pathOf("changed.md"), "theirs", { mode: 0o600 });
  writeFileSync(pathOf("changed (unsaved edits).md"), "from an earlier day");
  writeFileSync(pathOf("same.md"), "mine");
  symlinkSync(pathOf("changed.md"), join(picked, "link.md"));
  // One copy differs from its document and goes beside it, under the next free number. One equals
  // its document and is dropped. The folder of the last is missing, so that copy goes to the
  // folder of the copies.
  const pid = leaveCopies(folder, {
    [pathOf("changed.md")]: "mine",
    [pathOf("same.md")]: "mine",
    [pathOf("gone/2024-05-12 Offer.md")]: "mine",
  });
  // The parent process is still running, so its folder counts as that of a running app and must be
  // left alone.
  const running = join(folder, String(process.ppid), "kept");
  mkdirSync(running, { recursive: true });

  const recovered = await recover();
  const found = [
    { path: pathOf("changed.md"), copy: pathOf("changed (unsaved edits 2).md") },
    {
      path: pathOf("gone/2024-05-12 Offer.md"),
      copy: join(folder, "2024-05-12 Offer (unsaved edits).md"),
    },
  ];
  expect(recovered).toEqual(found);
  for (const { copy } of found) {
    expect([readFileSync(copy, "utf8"), statSync(copy).mode & 0o777]).toEqual(["mine", 0o600]);
  }
  expect(readdirSync(folder)).not.toContain(pid);
  expect(existsSync(running)).toBe(true);

  // After a restart of the machine, another program has the id of the run that was killed.
  writeFileSync(join(running, "origin.txt"), pathOf("restart.md"));
  writeFileSync(join(running, "content"), "mine");
  utimesSync(dirname(running), 0, 0);
  expect(await recover()).toEqual([
    { path: pathOf("restart.md"), copy: pathOf("restart (unsaved edits).md") },
  ]);

  // A recovered document with a date in its name is no folder of a run.
  leaveCopies(folder, { [pathOf("late.md")]: "mine" });
  expect(await recover()).toEqual([
    { path: pathOf("late.md"), copy: pathOf("late (unsaved edits).md") },
  ]);

  // A name that leaves no room for the addition loses whole characters.
  const family = "👨‍👩‍👧";
  // Each family takes 18 bytes in UTF-8: three emoji of 4 and two joiners of 3. With 13 of them
  // the name has 243 bytes, and the 16 of the addition would make 259, above the usual limit of
  // 255. With 12 it comes to 241.
  leaveCopies(folder, { [pathOf(`Offer ${family.repeat(13)}.md`)]: "mine" });
  expect((await recover()).map(({ copy }) => basename(copy))).toEqual([
    `Offer ${family.repeat(12)} (unsaved edits).md`,
  ]);

  // The links to picked documents are followed, and no others that lead out of the workspace.
  leaveCopies(folder, { [join(picked, "link.md")]: "mine" }, picked);
  // The link lies in the picked folder, so the result names its target, and the copy goes beside
  // that. The names without a number and with 2 are taken by now.
  expect(await recover()).toEqual([
    { path: pathOf("changed.md"), copy: pathOf("changed (unsaved edits 3).md") },
  ]);
  const workspace = temporaryFolder();
  symlinkSync(pathOf("changed.md"), join(workspace, "file.md"));
  symlinkSync(documents, join(workspace, "folder"));
  // Both paths lead out through a link, one at the file itself and one at its parent folder. This
  // workspace is not a linked root, so the copies stay in the folder of the copies.
  const led = { [join(workspace, "file.md")]: "mine", [join(workspace, "folder/new.md")]: "mine" };
  leaveCopies(folder, led, workspace);
  expect(await recover()).toEqual([
    { path: join(workspace, "file.md"), copy: join(folder, "file (unsaved edits).md") },
    { path: join(workspace, "folder/new.md"), copy: join(folder, "new (unsaved edits).md") },
  ]);
});
