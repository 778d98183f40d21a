/*
 * Mounts documents against a scripted desktop and checks what the canvas then shows, records and
 * tells the agent or the main process. `viewing` opens the given paths as tabs with the last one
 * on top, and returns the desktop whose mocks hold the calls. `mountTop` then plays the viewport
 * for the native viewer, while `handleViewerReady` plays an in-page viewer that has loaded.
 * Effects that go on in the background, such as disk checks and page polls, are awaited with
 * `expect.poll`.
 */
import { EditorState } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { job } from "@kyr/agent-ui/testing/records.ts";
import type { DesktopScript } from "@kyr/agent-ui/testing/scripted-desktop.ts";
import type { MountReport } from "@kyr/agent-ui/viewer/shared/mounted.ts";
import { leaveText, leftText } from "@kyr/agent-ui/viewer/text/left-texts.ts";
import type { MountedDocument as NativeMount } from "@kyr/desktop-protocol/results.ts";
import { expect, test, vi } from "vitest";
import { authStatus } from "../shared/account-status.ts";
import { toasts } from "../shared/app-toasts.ts";
import { agents } from "../shared/jobs.ts";
import { canvasWindow, JOB, tabIdAt } from "../testing/canvas-window.ts";
import {
  closeTab,
  recordFileChange,
  removeCanvas,
  selectTab,
  selectVersion,
} from "./canvas-operations.ts";
import { documentTabs, panelError, topDocument, topMountKey } from "./canvas-store.ts";
import { announcedContext, paneSize } from "./context-announcer.ts";
import { reloadKeepingPlace } from "./disk-reload.ts";
import { listVersions } from "./document-reads.ts";
import { loadedDocument } from "./on-screen.ts";
import {
  handleViewerReady,
  mountInViewer,
  setViewerCovered,
  showCitationOnceLoaded,
} from "./viewer-mount.ts";

const place = (pageIndex: number) => ({ pageIndex, rects: [] });
/**
 * The target that `mountTop` offers as the active citation, so a call with it means that no other
 * citation was waiting.
 */
const ACTIVE = place(1);
/**
 * `mountInViewer` adds `keepsPlace` when a document comes back, with a start page or a `resumed`
 * result, and no citation is waiting.
 */
const MARKS_ONLY = { ...ACTIVE, keepsPlace: true };

function viewing(docPaths: string[], script: DesktopScript = {}) {
  return canvasWindow(docPaths, {
    // A mount of the current file reports version 4; one of a historical version reports that
    // version.
    mountViewerDocument: (_slot, _job, _path, _key, version = 4) => ({ known: true, version }),
    // Each mount of a current file is followed by a disk check, which must find nothing new unless
    // a test scripts a move.
    observeOpenDocument: () => ({ kind: "unchanged" }),
    openDocumentDirty: () => ({ docPath: "a.pdf", dirty: false }),
    showViewerCitation: () => true,
    releaseViewerDocument: () => true,
    viewerPage: () => ({ pageIndex: 7, pageCount: 9 }),
    ...script,
  }).desktop;
}

/** Changes the file of the document on top, which its viewer then takes in as the result says. */
function rewriteOnDisk(desktop: ReturnType<typeof viewing>, result: NativeMount): void {
  // Both answers must be queued before the event, whose handler observes the file and then mounts
  // it again. They serve once, so the check after that finds the file unchanged.
  desktop.mountViewerDocument.mockResolvedValueOnce(result);
  desktop.observeOpenDocument.mockResolvedValueOnce({ kind: "moved", disk: "1".repeat(64) });
  desktop.emit({ type: "fs-changed", agentId: JOB, root: "/work" });
}

/** Mounts the document on top, as the viewport does. */
function mountTop(slot = 0) {
  const { docPath, version } = topDocument.get()!;
  // The key has to match the one on top, or `mountInViewer` would treat the mount as belonging to
  // no document on screen.
  return mountInViewer(
    { slot, docPath, version, mountKey: topMountKey.get()! },
    async () => ACTIVE,
  );
}

// With tab 0 the citation is set while other.pdf is on top, so it goes with that document and
// a.pdf opens at its active one. With tab 1 it is a.pdf's own and is shown.
test.each([
  [0, ACTIVE],
  [1, place(5)],
])("a citation that waits for the viewer of tab %d: a.pdf opens at %j", async (tab, shown) => {
  const desktop = viewing(["other.pdf", "a.pdf"]);
  selectTab(tabIdAt(tab));
  await expect.poll(() => topDocument.get()?.docPath).toBe(["other.pdf", "a.pdf"][tab]);
  showCitationOnceLoaded(place(5));
  selectTab(tabIdAt(1));
  await expect.poll(topMountKey.get).toBe("job a.pdf");
  await mountTop();
  // The first mount has used up any waiting citation, so this one turns to the active citation in
  // both cases.
  await mountTop();
  expect(desktop.showViewerCitation.mock.calls).toEqual([[shown], [ACTIVE]]);
});

test("the agent learns the page as it turns, and that the document can be edited", async () => {
  const desktop = viewing(["a.pdf"]);
  await mountTop();
  paneSize.set({ width: 600, height: 400 });
  await expect
    .poll(() => announcedContext(JOB))
    .toMatchObject({ pageIndex: 7, pageCount: 9, editable: true });
  // No event tells of this turn: `followNativePage` asks again every 500 ms and announces what it
  // gets.
  desktop.viewerPage.mockResolvedValue({ pageIndex: 8, pageCount: 9 });
  await expect.poll(() => announcedContext(JOB)).toMatchObject({ pageIndex: 8 });
  // A recorded change raises the known version from 4 to 5 without another mount.
  recordFileChange(JOB, { docPath: "a.pdf", version: 5 });
  expect(topDocument.get()?.mount).toEqual({ known: true, version: 5 });
});

test("the agent learns that a document which could not be opened can't be edited", async () => {
  viewing(["a.pdf"], { mountViewerDocument: () => Promise.reject(new Error("damaged")) });
  await expect(mountTop()).rejects.toThrow("damaged");
  // No poll is needed, because the failed mount announces this before it passes the error on.
  expect(announcedContext(JOB)).toMatchObject({ editable: false });
});

test("a historical version is not followed on disk, cited, resumed or called editable", async () => {
  const desktop = viewing(["a.pdf"]);
  await mountTop();
  selectVersion(3);
  await expect.poll(topMountKey.get).toBe("job a.pdf@v3");
  // The mount of the current version has already shown the active citation, which would hide
  // whether the historical one shows any.
  desktop.showViewerCitation.mockClear();
  await mountTop();
  // There are exactly five arguments: a start page would be a sixth.
  expect(desktop.mountViewerDocument.mock.lastCall).toEqual([0, JOB, "a.pdf", "job a.pdf@v3", 3]);
  expect(topDocument.get()?.mount).toEqual({ known: true, version: 3 });
  // Disk checks and saves go by `loadedDocument`, so a historical version that counted as loaded
  // would be compared with the current file.
  expect(loadedDocument()).toBeUndefined();
  expect(desktop.showViewerCitation).not.toHaveBeenCalled();
  expect(announcedContext(JOB)).not.toHaveProperty("editable");
});

test("a PDF that others have changed stays where it is, and its new version and marks are known", async () => {
  const desktop = viewing(["a.pdf"]);
  await mountTop();
  // Without `resumed`, the new version is recorded but no citation is shown again, so the first
  // mount's call stays the only one.
  rewriteOnDisk(desktop, { known: true, version: 5 });
  await expect.poll(() => topDocument.get()?.mount).toEqual({ known: true, version: 5 });
  expect(desktop.showViewerCitation.mock.calls).toEqual([[ACTIVE]]);
  // With `resumed`, the marks are shown again without turning the page. The reported version is
  // taken as it is, even when it falls from 5 to 1, and the key stays the same because the viewer
  // isn't loaded anew.
  rewriteOnDisk(desktop, { known: true, version: 1, resumed: "page" });
  await expect.poll(() => desktop.showViewerCitation.mock.calls).toEqual([[ACTIVE], [MARKS_ONLY]]);
  expect(topDocument.get()?.mount).toEqual({ known: true, version: 1 });
  expect(topMountKey.get()).toBe("job a.pdf");
});

test("a PDF that is loaded anew opens at its page, once", async () => {
  const desktop = viewing(["a.pdf"]);
  await mountTop();
  await reloadKeepingPlace(loadedDocument());
  // This mount gets page 7, where the viewer stood, as its sixth argument. The start page is
  // cleared when the mount ends, so the next one gets none and turns to the active citation again.
  await mountTop();
  await mountTop();
  expect(desktop.mountViewerDocument.mock.calls.map((call) => call[5])).toEqual([
    undefined,
    7,
    undefined,
  ]);
  expect(desktop.showViewerCitation.mock.calls).toEqual([[ACTIVE], [MARKS_ONLY], [ACTIVE]]);
});

test("a document that comes back is where the person left it, with the marks that have come since", async () => {
  const desktop = viewing(["b.pdf", "a.pdf"], {
    mountViewerDocument: () => ({ known: false, resumed: "view" }),
    setDocumentTabs: () => {},
  });
  agents.set([job(JOB)]);
  await mountTop();
  // A waiting citation wins over the resumed place: it was asked for, so it is shown without
  // `keepsPlace`.
  showCitationOnceLoaded(place(5));
  await mountTop();
  desktop.mountViewerDocument.mockResolvedValue({ known: false, resumed: "page" });
  await mountTop();
  expect(desktop.showViewerCitation.mock.calls).toEqual([[MARKS_ONLY], [place(5)], [MARKS_ONLY]]);
  selectVersion(3);
  closeTab(tabIdAt(0));
  await expect.poll(() => documentTabs.get().length).toBe(1);
  const documents = [
    [JOB, "b.pdf"],
    [JOB, "a.pdf"],
  ];
  // Both documents are still listed, although b.pdf's tab is closed and a.pdf shows version 3. The
  // list is empty only once the job and its canvas are gone.
  expect(desktop.setDocumentTabs.mock.lastCall).toEqual([documents]);
  agents.set([]);
  removeCanvas(JOB);
  expect(desktop.setDocumentTabs.mock.lastCall).toEqual([[]]);
});

test("a text is as its person has left it when they sign in again, but not for the next one", () => {
  viewing(["a.md"]);
  const signIn = (email?: string) =>
    authStatus.set({ signedIn: email !== undefined, required: true, identity: { email } });
  signIn("anna@example.com");
  const scroll = EditorView.scrollIntoView(0);
  const left = { state: EditorState.create(), scroll, hasHistory: false };
  signIn();
  // The text is left after the sign-out, when nobody is signed in. It must last until it is known
  // who comes next: Anna finds the same object, Ben finds nothing.
  leaveText("job a.md", left);
  signIn("anna@example.com");
  expect(leftText("job a.md")).toBe(left);
  signIn();
  signIn("ben@example.com");
  expect(leftText("job a.md")).toBeUndefined();
});

test("a document that has lost its cited page is shown all the same, and says so", async () => {
  const message = "This citation names page 2, but the document has 1 pages.";
  viewing(["a.pdf"], { showViewerCitation: () => Promise.reject(new Error(message)) });
  // The mount resolves although the citation is refused: that error goes to the panel, as the
  // document itself is loaded.
  await mountTop();
  await expect.poll(panelError.get).toBe(message);
});

test("a mount that ends late leaves the next document and its citation alone", async () => {
  const slow = Promise.withResolvers<MountReport>();
  viewing(["b.md", "a.pdf"], { mountViewerDocument: () => slow.promise });
  const mounting = mountTop();
  selectTab(tabIdAt(0));
  await expect.poll(topMountKey.get).toBe("job b.md");
  showCitationOnceLoaded(place(0));
  // By now b.md is on top, so the late mount must stop before it takes the waiting citation or
  // marks anything as loaded.
  slow.resolve({ known: true, version: 4 });
  await mounting;
  expect([loadedDocument(), topDocument.get()?.mount]).toEqual([undefined, { known: false }]);

  const showCitation = vi.fn(async () => {});
  // The citation is still there for the viewer of b.md, which shows that the late mount didn't use
  // it up.
  handleViewerReady({ showCitation, destroy() {} });
  expect(showCitation).toHaveBeenCalledWith(place(0));
});

test("a text is announced as the live document for as long as it is on top", async () => {
  const desktop = viewing(["a.md", "b.txt"]);
  const live = { isDirty: vi.fn(), readBytes: vi.fn(), markSaved: vi.fn(), noteUnsaved: vi.fn() };
  handleViewerReady({ live, showCitation: vi.fn(), destroy() {} });
  expect(desktop.setLiveDocument.mock.lastCall).toMatchObject([{ docPath: "b.txt", agentId: JOB }]);
  // The change of screen withdraws the announcement, so the main process doesn't go on asking for
  // a text that has left the screen.
  selectTab(tabIdAt(0));
  await expect.poll(() => desktop.setLiveDocument.mock.lastCall).toEqual([null]);
});

test("the person learns when the main process can't save what is on top", async () => {
  viewing(["a.md"], { setLiveDocument: () => Promise.reject(new Error("no source")) });
  const live = { isDirty: vi.fn(), readBytes: vi.fn(), markSaved: vi.fn(), noteUnsaved: vi.fn() };
  handleViewerReady({ live, showCitation: vi.fn(), destroy() {} });
  // This failure becomes a toast rather than a panel error, which the next change of screen would
  // clear.
  await expect.poll(toasts.get).toMatchObject([{ kind: "error", body: "no source" }]);
});

test("failures are put into the person's words", async () => {
  const fail = () => Promise.reject(new Error("no view"));
  const desktop = viewing(["a.pdf"], {
    listDocumentVersions: fail,
    fsExists: fail,
    setViewerCovered: fail,
  });
  await expect(mountTop(1)).rejects.toThrow("slot 1 has nothing to record a mount against");
  await expect(listVersions("a.pdf")).rejects.toThrow("no view");
  // While the check for the file fails too, the first error is passed on as it is. Only a definite
  // answer that the file is gone changes the message.
  desktop.fsExists.mockResolvedValue({ exists: false });
  await expect(listVersions("a.pdf")).rejects.toThrow("a.pdf was deleted or moved, so its history");
  setViewerCovered(true);
  await expect
    .poll(panelError.get)
    .toBe("The viewer could not be hidden for a popup over it (no view).");
});

test("a document that was half written when it was opened is shown once its file is whole", async () => {
  let disk = "unchanged";
  const desktop = viewing(["a.pdf"], {
    mountViewerDocument: () => Promise.reject(new Error("This PDF is damaged.")),
    observeOpenDocument: () => (disk === "moved" ? { kind: "moved", disk } : { kind: "unchanged" }),
  });
  await expect(mountTop()).rejects.toThrow("damaged");
  const change = () => desktop.emit({ type: "fs-changed", agentId: JOB, root: "/work" });
  change();
  // The failed mount makes one check itself and the event makes the second. Both must have ended
  // as unchanged before `disk` is switched, or one of them could see the move.
  await expect.poll(() => desktop.observeOpenDocument.mock.settledResults).toHaveLength(2);
  expect(topMountKey.get()).toBe("job a.pdf");
  disk = "moved";
  change();
  // Only a moved file leads to another try, and the new key is what makes the viewport mount the
  // document again.
  await expect.poll(topMountKey.get).toBe("job a.pdf#1");
});
