import type { DesktopScript } from "@kyr/agent-ui/testing/scripted-desktop.ts";
import type { SettleOutcome } from "@kyr/desktop-protocol/results.ts";
import { LONGEST_BREAK_MS } from "@kyr/desktop-protocol/viewer-attention.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { toasts } from "../shared/app-toasts.ts";
import { canvasWindow, JOB, renderRequest, tabIdAt, tabsOf } from "../testing/canvas-window.ts";
import { withReload } from "./canvas.ts";
import {
  closeTab,
  collapseCanvas,
  openFile,
  selectTab,
  selectVersion,
} from "./canvas-operations.ts";
import { selectedCanvas, topMountKey, updateCanvas } from "./canvas-store.ts";
import { withDirtyCheckThen } from "./dirty-check.ts";
import { LONGEST_WRITE_PAUSE_MS } from "./disk-reload.ts";
import {
  AUTOSAVE_IDLE_MS,
  AUTOSAVE_LATEST_MS,
  diskConflict,
  handleDocumentEdited,
  resolveDiskConflict,
  unsavedChanges,
} from "./document-save.ts";
import { SAVE_RETRY_MS, UNSAVED_POLL_MS } from "./save-events.ts";
import { handleViewerReady } from "./viewer-mount.ts";

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "error").mockImplementation(() => {});
});
afterEach(() => void vi.useRealTimers().restoreAllMocks());

const pass = (milliseconds = 0) => vi.advanceTimersByTimeAsync(milliseconds);
const revision = (digit: number) => String(digit).repeat(64);
const fail = () => {
  throw new Error("no disk");
};
const toastTitles = () => toasts.get().map(({ title }) => title);

/** The text b.md on top of a.md, in front of a main process that guards its writes by revision. */
function editing(script: DesktopScript = {}) {
  const docPath = "b.md";
  const file = { dirty: false, base: revision(0), disk: revision(0) as string | null, writes: 0 };
  const { desktop, request } = canvasWindow(["a.md", docPath], {
    openDocumentDirty: () => ({ docPath, dirty: file.dirty }),
    observeOpenDocument() {
      if (!file.disk) return { kind: "missing" };
      return file.disk === file.base ? { kind: "unchanged" } : { kind: "moved", disk: file.disk };
    },
    openDocumentBytes() {
      file.base = file.disk!;
      return { bytes: Uint8Array.of(1), revision: file.base };
    },
    saveOpenDocument(options) {
      const { disk } = file;
      if (!disk) throw new Error("not found");
      if (disk !== (options?.overwrite ?? file.base)) return { status: "conflict", docPath, disk };
      Object.assign(file, { dirty: false, base: disk, writes: file.writes + 1 });
      return { status: "saved", docPath, bytes: 1 };
    },
    settleEdits(_mayAsk, givenUp) {
      const { disk } = file;
      if (givenUp === docPath) file.dirty = false;
      if (!file.dirty) return { status: "settled" };
      if (!disk) throw new Error("not found");
      if (disk !== file.base) return { status: "conflict", docPath, disk };
      Object.assign(file, { dirty: false, writes: file.writes + 1 });
      return { status: "settled" };
    },
    ...script,
  });
  const applyDiskBytes = vi.fn(() => true);
  const live = {
    isDirty: () => file.dirty,
    readBytes: vi.fn(),
    markSaved: vi.fn(),
    noteUnsaved: vi.fn(),
  };
  const moveCaret = vi.fn();
  const viewer = { live, applyDiskBytes, moveCaret, showCitation: vi.fn(), destroy: vi.fn() };
  handleViewerReady({ ...viewer, caretLine: () => 7 });
  return {
    desktop,
    viewer,
    request,
    file,
    applyDiskBytes,
    type() {
      file.dirty = true;
      handleDocumentEdited();
    },
    async changeOnDisk(disk: string | null) {
      file.disk = disk;
      desktop.emit({ type: "fs-changed", agentId: JOB, root: "/work" });
      await pass();
    },
  };
}

test("typing puts the save off until the person pauses", async () => {
  const { type, file } = editing();
  await pass();
  for (let key = 0; key < 5; key++) {
    type();
    await pass(AUTOSAVE_IDLE_MS - 1);
  }
  expect([file.writes, unsavedChanges.get()]).toEqual([0, true]);
  await pass(1);
  expect([file.writes, unsavedChanges.get()]).toEqual([1, false]);
});

test("typing without a pause is saved within five seconds of its first edit", async () => {
  const { type, file } = editing();
  for (let time = 0; time < 2 * AUTOSAVE_LATEST_MS; time += 200) {
    type();
    await pass(200);
  }
  expect(file.writes).toBe(2);
});

test("a failed save is reported once, and tried again until it succeeds", async () => {
  const { type, file, changeOnDisk, desktop } = editing();
  await pass();
  const disk = file.disk;
  await changeOnDisk(null);
  type();
  await pass(3 * SAVE_RETRY_MS);
  expect(desktop.saveOpenDocument.mock.calls.length).toBeGreaterThan(2);
  expect(toastTitles()).toEqual(["The file behind this document is gone", "Something went wrong"]);
  file.disk = disk;
  await pass(SAVE_RETRY_MS);
  const attempts = desktop.saveOpenDocument.mock.calls.length;
  await pass(2 * SAVE_RETRY_MS);
  expect([file.writes, desktop.saveOpenDocument.mock.calls.length]).toEqual([1, attempts]);
});

test("an autosave writes nothing when the menu has saved first", async () => {
  const { type, file, desktop } = editing();
  type();
  desktop.emit({ type: "save-requested" });
  await pass(AUTOSAVE_IDLE_MS);
  expect(file.writes).toBe(1);
});

test("a save that the viewer did not register says so, and leaves the dot", async () => {
  const { type } = editing({
    saveOpenDocument: () => ({ status: "unchanged", docPath: "b.md", markSavedError: "late" }),
  });
  type();
  await pass(AUTOSAVE_IDLE_MS);
  expect([unsavedChanges.get(), toasts.get()[0]?.detail]).toEqual([true, "b.md\nlate"]);
});

test("the poll follows the document, and ends at its first failure", async () => {
  const { file, desktop } = editing();
  file.dirty = true;
  await pass(UNSAVED_POLL_MS);
  expect(unsavedChanges.get()).toBe(true);
  desktop.openDocumentDirty.mockRejectedValue(new Error("no host"));
  await pass(5 * UNSAVED_POLL_MS);
  expect([unsavedChanges.get(), toasts.get().length]).toEqual([undefined, 1]);
});

test("a clean text takes in a change on disk, and is reloaded when it can't", async () => {
  const { changeOnDisk, applyDiskBytes } = editing();
  await changeOnDisk(revision(1));
  expect([applyDiskBytes.mock.calls.length, topMountKey.get()]).toEqual([1, "job b.md"]);
  applyDiskBytes.mockReturnValue(false);
  await changeOnDisk(revision(2));
  expect(topMountKey.get()).toBe("job b.md#1");
});

const LINES = "one\ntwo\nthree four";

test.each([
  ["at once when others have deleted words", LINES, "one\nthree four", 0],
  ["at once when others have deleted its last words", LINES, "one\ntwo\nthree", 0],
  ["once no more comes when it may be cut short", LINES, "one\ntw", LONGEST_WRITE_PAUSE_MS],
  ["once no more comes when its only line is gone", "one", "", LONGEST_WRITE_PAUSE_MS],
])("a text is taken in %s", async (_, before, text, wait) => {
  const { changeOnDisk, applyDiskBytes, desktop, viewer } = editing();
  handleViewerReady({ ...viewer, text: () => before });
  const bytes = new TextEncoder().encode(text);
  desktop.openDocumentBytes.mockResolvedValue({ bytes, revision: revision(1) });
  await changeOnDisk(revision(1));
  await pass(Math.max(0, wait - 1));
  expect(applyDiskBytes.mock.calls.length).toBe(wait === 0 ? 1 : 0);
  await pass(1);
  expect(applyDiskBytes.mock.calls.length).toBe(1);
});

test("keeping the edits overwrites only the revision that the person was asked about", async () => {
  const { type, changeOnDisk, file } = editing();
  type();
  await changeOnDisk(revision(1));
  type();
  await changeOnDisk(revision(2));
  await pass(2 * AUTOSAVE_IDLE_MS);
  resolveDiskConflict("keep");
  await pass();
  expect([file.writes, diskConflict.get()]).toEqual([0, "b.md"]);
  resolveDiskConflict("keep");
  await pass();
  expect([file.writes, diskConflict.get()]).toEqual([1, undefined]);
});

test.each([
  ["they pause", () => {}, false],
  ["they pause after saving", ({ desktop }) => desktop.emit({ type: "save-requested" }), false],
  ["they choose another tab", () => selectTab(tabIdAt(0)), true],
] as const satisfies [string, (app: Editing) => unknown, boolean][])(
  "whoever types on is asked about a conflict only when %s, and nothing is lost",
  async (_, act, isAtOnce) => {
    const keyboard = { isActive: false, hasFocus: false, isWindowActive: true };
    const app = editing({ canvasKeyboard: () => ({ ...keyboard }) });
    app.type();
    await app.changeOnDisk(revision(1));
    for (let second = 0; second < 60; second++) {
      app.type();
      await pass(1000);
    }
    await app.changeOnDisk(revision(2));
    expect([diskConflict.get(), app.file.writes]).toEqual([undefined, 0]);
    expect(app.desktop.keepEdits.mock.calls.length).toBeGreaterThan(4);
    act(app);
    await pass(200);
    expect(diskConflict.get()).toBe(isAtOnce ? "b.md" : undefined);
    keyboard.isWindowActive = false;
    await pass(200);
    expect([diskConflict.get(), tabsOf()]).toEqual(["b.md", "a.md [b.md]"]);
    resolveDiskConflict("keep");
    await pass();
    expect([app.file.writes, diskConflict.get()]).toEqual([1, undefined]);
  },
);

test("a conflict is asked about also when nobody can tell whether the person pauses", async () => {
  const { type, changeOnDisk } = editing({
    canvasKeyboard: () => {
      throw new Error("no answer");
    },
  });
  type();
  await changeOnDisk(revision(1));
  expect(diskConflict.get()).toBe("b.md");
});

test("an edit while the disk's bytes are read ends in the question, and no save passes it by", async () => {
  const { type, changeOnDisk, desktop, file, applyDiskBytes } = editing();
  const read = desktop.openDocumentBytes.getMockImplementation()!;
  desktop.openDocumentBytes.mockImplementation((...args) => {
    type();
    return read(...args);
  });
  await changeOnDisk(revision(1));
  desktop.emit({ type: "save-requested" });
  await pass(AUTOSAVE_IDLE_MS);
  expect([file.writes, applyDiskBytes.mock.calls.length]).toEqual([0, 0]);
  resolveDiskConflict("reload");
  await pass();
  expect(topMountKey.get()).toBe("job b.md#1");
});

test("whoever has given up their edits isn't asked again while the disk's version is being loaded", async () => {
  const { type, file, desktop } = editing();
  type();
  file.disk = revision(1);
  selectTab(tabIdAt(0));
  await pass();
  expect(diskConflict.get()).toBe("b.md");
  desktop.settleEdits.mockReturnValue(new Promise(() => {}));
  resolveDiskConflict("reload");
  await pass(2 * SAVE_RETRY_MS);
  expect(diskConflict.get()).toBeUndefined();
});

test("a text has its caret in the same line after the disk's version was chosen", async () => {
  const { type, changeOnDisk, viewer } = editing();
  type();
  await changeOnDisk(revision(1));
  resolveDiskConflict("reload");
  await pass();
  expect(topMountKey.get()).toBe("job b.md#1");
  handleViewerReady(viewer);
  expect(viewer.moveCaret.mock.calls).toEqual([[7]]);
});

test("the question is only about the document on screen, and closes when that is mounted anew", async () => {
  const { desktop } = editing();
  const conflict = {
    type: "document-conflict",
    agentId: JOB,
    docPath: "b.md",
    disk: revision(1),
  } as const;
  desktop.emit({ ...conflict, docPath: "a.md" });
  desktop.emit({ ...conflict, agentId: "other" });
  expect(diskConflict.get()).toBeUndefined();
  desktop.emit(conflict);
  await pass();
  expect(diskConflict.get()).toBeDefined();
  updateCanvas(JOB, withReload);
  expect(diskConflict.get()).toBeUndefined();
});

test("a deleted file is announced once, for as long as it is gone", async () => {
  const { changeOnDisk } = editing();
  const announced = ["The file behind this document is gone"];
  const steps = [
    [null, announced],
    [null, announced],
    [revision(0), []],
    [null, announced],
  ] as const;
  for (const [disk, titles] of steps) {
    await changeOnDisk(disk);
    expect(toastTitles()).toEqual(titles);
  }
  expect(toasts.get()).toEqual([expect.objectContaining({ isLasting: true })]);
});

type Editing = ReturnType<typeof editing>;

test("the tab that was chosen last is on top, however long the saves before it take", async () => {
  const saved = Promise.withResolvers<SettleOutcome>();
  canvasWindow(["a.md", "b.md", "c.md"], { settleEdits: () => saved.promise });
  selectTab(tabIdAt(0));
  selectTab(tabIdAt(2));
  saved.resolve({ status: "settled" });
  await pass();
  expect(tabsOf()).toBe("a.md b.md [c.md]");
  selectTab(tabIdAt(0));
  selectTab(tabIdAt(1));
  await pass();
  expect(tabsOf()).toBe("a.md [b.md] c.md");
});

test.each<[string, (app: Editing) => unknown, string]>([
  ["choosing a tab", () => selectTab(tabIdAt(0)), "job a.md"],
  ["closing the tab", () => closeTab(tabIdAt(1)), "job a.md"],
  ["opening a file", () => openFile("c.md", "inkwright"), "job c.md"],
  ["choosing a version", () => selectVersion(1), "job b.md@v1"],
  [
    "the agent's document",
    (app) => app.request({ op: "openDocument", docPath: "c.md", readOnly: false }),
    "job c.md",
  ],
  ["the agent's closing of the tab", (app) => app.request({ op: "closeTab" }), "job a.md"],
  ["the agent's page", (app) => app.request(renderRequest("Plan")), "none"],
])("%s saves the waiting edits first", async (_, leave, nextMount) => {
  const app = editing();
  app.type();
  leave(app);
  expect(topMountKey.get()).toBe("job b.md");
  await pass(LONGEST_BREAK_MS + 100);
  expect([app.file.writes, topMountKey.get() ?? "none"]).toEqual([1, nextMount]);
});

test("a keystroke that crosses the answer about unsaved edits is saved too", async () => {
  const { desktop, type, file } = editing();
  desktop.settleEdits.mockImplementationOnce(async () => {
    type();
    return { status: "settled" };
  });
  expect(await withDirtyCheckThen(() => {})).toBe("proceeded");
  expect(file.writes).toBe(1);
});

test("a keystroke before the person gives up the edits leads to no second question", async () => {
  const { desktop, type } = editing();
  desktop.settleEdits.mockImplementationOnce(async () => {
    type();
    return { status: "settled", hasDiscarded: true };
  });
  expect(await withDirtyCheckThen(() => {})).toBe("proceeded");
  expect(desktop.settleEdits).toHaveBeenCalledTimes(1);
});

test("edits in an agent's page are kept from time to time, and never saved unasked", async () => {
  const { desktop, request } = canvasWindow([]);
  await request(renderRequest("Letter"));
  await pass(2 * SAVE_RETRY_MS);
  expect(desktop.keepEdits).toHaveBeenCalledTimes(2);
  expect(desktop.saveOpenDocument).not.toHaveBeenCalled();
});

test("two checks share one save", async () => {
  const { type, file } = editing();
  type();
  const outcomes = await Promise.all([withDirtyCheckThen(() => {}), withDirtyCheckThen(() => {})]);
  expect([outcomes, file.writes]).toEqual([["proceeded", "proceeded"], 1]);
});

test.each<[string, () => SettleOutcome, boolean]>([
  ["kept", () => ({ status: "kept" }), false],
  ["proceeded", () => ({ status: "settled" }), false],
  ["refused", () => ({ status: "conflict", docPath: "b.md", disk: revision(1) }), true],
  ["failed", () => fail(), false],
])("a check that ends as %s", async (outcome, settleEdits, asksForVersion) => {
  const { file, desktop } = editing({ settleEdits });
  file.dirty = true;
  const proceed = vi.fn();
  expect(await withDirtyCheckThen(proceed)).toBe(outcome);
  expect(proceed).toHaveBeenCalledTimes(outcome === "proceeded" ? 1 : 0);
  expect(diskConflict.get() !== undefined).toBe(asksForVersion);
  // What stays on screen is not forgotten.
  await pass(SAVE_RETRY_MS);
  const isTriedAgain = outcome === "kept" || outcome === "failed";
  expect(desktop.saveOpenDocument).toHaveBeenCalledTimes(isTriedAgain ? 1 : 0);
});

test("edits that the person keeps turn the agent's requests down, with the document in view", async () => {
  const { file, request } = editing({ settleEdits: () => ({ status: "kept" }) });
  file.dirty = true;
  collapseCanvas();
  await expect(request({ op: "openDocument", docPath: "c.md", readOnly: false })).rejects.toThrow(
    "the person kept the open document's unsaved edits, so nothing was opened",
  );
  expect(await request({ op: "closeTab" })).toMatchObject({
    closed: false,
    activeTabId: tabIdAt(1),
  });
  expect([tabsOf(), selectedCanvas.get()?.collapsed]).toEqual(["a.md [b.md]", false]);
});

test("while the person is asked about a conflict, the agent is refused", async () => {
  const { type, changeOnDisk, desktop, request } = editing();
  type();
  await changeOnDisk(revision(1));
  const refused = expect(
    request({ op: "openDocument", docPath: "c.md", readOnly: false }),
  ).rejects.toThrow(
    "the open document changed on disk since it was opened, so its edits were not saved and nothing was opened",
  );
  await pass(LONGEST_BREAK_MS + 100);
  await refused;
  expect(desktop.settleEdits).not.toHaveBeenCalled();
});

test.each([
  [
    revision(1),
    "the open document changed on disk since it was opened, so its edits were not saved and nothing was shown",
  ],
  [
    null,
    "could not confirm whether the open document has unsaved edits, so nothing was shown: not found",
  ],
])("with %s on disk the agent's page does not displace the edits", async (disk, refusal) => {
  const { type, file, request } = editing();
  type();
  file.disk = disk;
  const refused = expect(request(renderRequest("Plan"))).rejects.toThrow(refusal);
  await pass(LONGEST_BREAK_MS + 100);
  await refused;
  expect(tabsOf()).toBe("a.md [b.md]");
});

test("whoever types on in a text keeps it on screen, and is asked nothing", async () => {
  const { type, desktop, request } = editing();
  type();
  const refused = expect(
    request({ op: "openDocument", docPath: "c.md", readOnly: false }),
  ).rejects.toThrow("the person is typing in the open document, so nothing was opened");
  for (let second = 0; second < 8; second++) {
    await pass(1000);
    type();
  }
  await refused;
  expect(desktop.settleEdits).not.toHaveBeenCalled();
  expect(tabsOf()).toBe("a.md [b.md]");
});

test("all pages that the agent was promised appear, however long the person types on", async () => {
  const { type, file, request } = editing({
    settleEdits(mayAsk) {
      if (!mayAsk) type();
      return { status: mayAsk ? "settled" : "needs-consent" };
    },
  });
  file.dirty = true;
  for (const title of ["Plan", "Budget"]) {
    await expect(request(renderRequest(title))).rejects.toThrow("the page appears when they agree");
  }
  for (let second = 0; second < 20; second++) {
    type();
    await pass(1000);
  }
  expect(tabsOf()).toBe("a.md [b.md]");
  await pass(3 * LONGEST_BREAK_MS);
  expect(tabsOf()).toBe("a.md b.md Plan [Budget]");
});

test("edits are saved also when agents can't reach the document", async () => {
  const { type, desktop, file } = editing();
  desktop.emit({ type: "live-host-unavailable", reason: "socket in use" });
  type();
  selectTab(tabIdAt(0));
  await pass();
  expect([file.writes, tabsOf()]).toEqual([1, "[a.md] b.md"]);
  expect(toastTitles()).toEqual(["Agents will edit a copy"]);
});
