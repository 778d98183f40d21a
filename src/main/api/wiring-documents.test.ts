/*
 * Exercises the document methods on a test host with real files: reading, opening, observing,
 * listing versions and restoring them. Most tests change the file on disk behind the host's back
 * and check what the next call reports. Some hold the queue that serializes work on a path, to fix
 * the order in which a save, a restore and an observation meet. The last test checks the choice of
 * engine and needs no host.
 */
import { chmodSync, lstatSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { revisionOf } from "@kyr/agent-protocol/live-document-paths.ts";
import { isOutsideWorkspace } from "@kyr/desktop-protocol/ipc-errors.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test, vi } from "vitest";
import { JOB, pdfRevision, startTestHost } from "../testing/live-documents.ts";
import { assertEngineBytes, engineFor } from "./document-reader.ts";

const FIRST = pdfRevision("first");
/**
 * Built on FIRST, so a file with this content has two versions, and version 1 reads back as FIRST.
 */
const SECOND = pdfRevision("second", FIRST);
const revision = (text: string) => revisionOf(Buffer.from(text));

test("a document outside the workspace is read, but never written", async () => {
  const { api } = await startTestHost({ "a.md": "text" });
  const outside = join(temporaryFolder(), "b.pdf");
  // A file that is absent is reported without readOnly; that appears once the file exists outside
  // the workspace.
  expect(await api.fsExists(JOB, outside)).toEqual({ exists: false });
  writeFileSync(outside, SECOND);
  expect(await api.fsExists(JOB, outside)).toEqual({ exists: true, kind: "file", readOnly: true });
  expect(await api.readDocumentBytes(JOB, outside)).toMatchObject({ version: 2, readOnly: true });
  // The strict comparison also rules out version and readOnly keys that are present but undefined.
  expect(await api.readDocumentBytes(JOB, "a.md")).toStrictEqual({ bytes: Buffer.from("text") });
  await expect(api.readFileBytes(JOB, outside)).rejects.toSatisfy(isOutsideWorkspace);
  await expect(api.restoreDocumentVersion(JOB, outside, 1, revision(FIRST), 2)).rejects.toSatisfy(
    isOutsideWorkspace,
  );
});

test("a document is found as people type its name, and opened as the disk spells it", async () => {
  // In this form the Ü is two code points, a U and a combining mark, so the name on disk can
  // differ from the typed one although they look the same.
  const path = "Übersicht.md".normalize("NFD");
  const { api } = await startTestHost({ [path]: "text" });
  const found = { exists: true, kind: "file" };
  // The path is added only when the disk spells the name differently from the request; the exact
  // name below gets none.
  expect(await api.fsExists(JOB, "Übersicht.md")).toEqual({ ...found, path });
  expect(await api.fsExists(JOB, path)).toEqual(found);
});

test("an opened document is followed on disk", async () => {
  const { api, path } = await startTestHost({ "a.md": "text" });
  const observe = () => api.observeOpenDocument(JOB, "a.md");
  // Reading alone does not make a document open, so there is nothing to compare the disk with yet.
  await api.readDocumentBytes(JOB, "a.md");
  expect(await observe()).toEqual({ kind: "not-open" });
  expect(await api.openDocumentBytes(JOB, "a.md")).toStrictEqual({
    bytes: Buffer.from("text"),
    revision: revision("text"),
  });
  expect(await observe()).toEqual({ kind: "unchanged" });
  writeFileSync(path("a.md"), "new");
  expect(await observe()).toEqual({ kind: "moved", disk: revision("new") });
  rmSync(path("a.md"));
  expect(await observe()).toEqual({ kind: "missing" });
});

test("the copy on screen is observed, not one that an earlier holder left", async () => {
  const { api, path, viewer, open } = await startTestHost({ "a.pdf": FIRST });
  await api.openDocumentBytes(JOB, "a.pdf");
  writeFileSync(path("a.pdf"), SECOND);
  // The viewer now holds SECOND, which is also on disk. Compared with FIRST, which the earlier
  // call opened, the answer would be "moved".
  await open(viewer, "a.pdf");
  expect(await api.observeOpenDocument(JOB, "a.pdf")).toEqual({ kind: "unchanged" });
});

test("a version is restored through a link, also when the agent can't be informed", async () => {
  const { api, path, events, root, services } = await startTestHost({ "real.pdf": SECOND });
  symlinkSync(path("real.pdf"), path("a.pdf"));
  // Fails the notice to the agent once. The restore must still succeed and report the failure as
  // agentNoticeError.
  services.agentManager.postNotice.mockRejectedValueOnce(new Error("no session"));
  const first = { version: 1, hash: revision(FIRST), size: FIRST.length };
  expect(await api.listDocumentVersions(JOB, "a.pdf")).toMatchObject([
    { ...first, isCurrent: false },
    { version: 2, isCurrent: true },
  ]);
  expect(await api.readDocumentVersion(JOB, "a.pdf", 1)).toEqual(Buffer.from(FIRST));

  expect(await api.restoreDocumentVersion(JOB, "a.pdf", 1, first.hash, 2)).toEqual({
    ...first,
    isCurrent: true,
    agentNoticeError: "no session",
  });
  // The content has to land in the target while a.pdf stays a link; replacing the link with a file
  // would leave real.pdf unchanged.
  expect(readFileSync(path("real.pdf"), "utf8")).toBe(FIRST);
  expect(lstatSync(path("a.pdf")).isSymbolicLink()).toBe(true);
  const change = { docPath: "a.pdf", version: 1, origin: "restore" };
  // Exactly one event is sent, and it names the link that the caller used, not its target.
  expect(events).toEqual([{ type: "fs-changed", agentId: JOB, root, change }]);
});

test("a restore from an outdated list, of a read-only file or under the main page's copy, writes nothing", async () => {
  const { api, path, ui, open } = await startTestHost({ "a.pdf": SECOND });
  // The content and the count are what the caller believes: the text of that version and the
  // number of versions listed. Each of the first three calls gets just one argument wrong, so its
  // message shows which check refused it.
  const restore = (version: number, content: string, count: number) =>
    api.restoreDocumentVersion(JOB, "a.pdf", version, revision(content), count);
  await expect(restore(1, FIRST, 3)).rejects.toThrow("now has 2 revision(s)");
  await expect(restore(0, FIRST, 2)).rejects.toThrow("version 0 does not exist");
  await expect(restore(1, "other", 2)).rejects.toThrow("no longer has the expected content");
  chmodSync(path("a.pdf"), 0o444);
  await expect(restore(1, FIRST, 2)).rejects.toThrow("is read-only");
  // The file is still read-only, yet the message is now about the viewer, so that check comes
  // first. The "./" shows that another spelling counts as the same document.
  await open(ui, "./a.pdf");
  await expect(restore(1, FIRST, 2)).rejects.toThrow("is open in the viewer");
  expect(readFileSync(path("a.pdf"), "utf8")).toBe(SECOND);
});

test("a restore waits for a save that is under way, and then sees it", async () => {
  const { api, path, services } = await startTestHost({ "a.pdf": SECOND });
  const saving = Promise.withResolvers<void>();
  // Occupies the queue for this path until saving is resolved.
  void services.diskRevisions.serialize(path("a.pdf"), () => saving.promise);
  // Set after the call above, so it sees only the restore joining the queue.
  const queued = vi.spyOn(services.diskRevisions, "serialize");
  const restored = api.restoreDocumentVersion(JOB, "a.pdf", 1, revision(FIRST), 2);
  // The third revision may be written only once the restore is queued. The count of 3 in the error
  // then shows that the file was read after the wait, not before.
  await eventually(() => expect(queued).toHaveBeenCalled());
  writeFileSync(path("a.pdf"), pdfRevision("third", SECOND));
  saving.resolve();
  await expect(restored).rejects.toThrow("now has 3 revision(s)");
});

test("a save with nothing on screen does nothing", async () => {
  const { api } = await startTestHost();
  expect(await api.saveOpenDocument()).toBeNull();
});

test("however often a document is looked at, a save waits for two looks at most", async () => {
  const { api, services, path } = await startTestHost({ "a.md": "text" });
  await api.openDocumentBytes(JOB, "a.md");
  // Set after the document was opened, so the read for opening is not counted.
  const read = vi.spyOn(services.fsBroker, "readFileBytes");
  const earlier = Promise.withResolvers<void>();
  // Holds the queue, so that all twenty looks are asked for before any work queued behind it can
  // run.
  void services.diskRevisions.serialize(path("a.md"), () => earlier.promise);
  const looks = Array.from({ length: 20 }, () => api.observeOpenDocument(JOB, "a.md"));
  writeFileSync(path("a.md"), "new");
  earlier.resolve();
  expect(await Promise.all(looks)).toEqual(
    looks.map(() => ({ kind: "moved", disk: revision("new") })),
  );
  // Twenty looks share two reads, and every one of them still reports the new content.
  expect(read).toHaveBeenCalledTimes(2);
});

test("an engine gets only documents of its own format", () => {
  // Returns a function, because toThrow has to make the call itself to catch the error.
  const check =
    (name: string, bytes = Buffer.from("text")) =>
    () =>
      assertEngineBytes(name, engineFor("mount", name), bytes);
  expect(check("a.md")).toThrow('mount: "a.md" gets no engine');
  // "text" is the default content, hence the 4 bytes in this message and the next.
  expect(check("a.pdf")).toThrow("the %PDF- signature (4 bytes)");
  expect(check("a.docx")).toThrow("the ZIP signature (4 bytes)");
  // These leading bytes get the message about a password instead of the one about the ZIP
  // signature.
  expect(check("a.docx", Buffer.from("d048f4bd4db907b6", "hex"))).toThrow("by a password");
  expect(check("a.rtf")).not.toThrow();
});
