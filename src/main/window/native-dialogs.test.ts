/*
 * Exercises createNativeDialogs against fake shell dialogs whose answer is fixed in advance. A
 * test picks a button, chosen paths or an environment, calls a dialog method, and checks its
 * result together with the message box that was recorded. The last test sets the automation
 * variables instead, where the answers come from the environment and no box may be recorded.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Dialogs, MessageBoxOptions, OpenDialogAnswer } from "@kyr/shell/dialogs.ts";
import type { ShellWindow } from "@kyr/shell/window.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test, vi } from "vitest";
import { createNativeDialogs } from "./native-dialogs.ts";

/** Dialogs that a person answers with this button or these paths; `shown` keeps the message boxes. */
function answering({ button = 0, picked = { cancelled: true, paths: [] as string[] }, env = {} }) {
  const shown: MessageBoxOptions[] = [];
  const dialogs: Dialogs = {
    showMessageBox: async (options) => {
      shown.push(options);
      // The answer is a position in the box's `buttons`, so the same number means different
      // things: 0 is Save in one question and Cancel in another.
      return button;
    },
    showOpenDialog: async (): Promise<OpenDialogAnswer> => picked,
    showErrorBox: async () => {},
  };
  // `dialogs` is handed out too, so that a test can build a second set around another window and
  // still read the boxes in `shown`.
  return { shown, dialogs, ...createNativeDialogs({ dialogs, mainWindow: () => undefined, env }) };
}

test.each([
  [0, "save"],
  [1, "discard"],
  [2, "cancel"],
])("button %d on unsaved changes means %s", async (button, answer) => {
  const { askAboutUnsavedChanges, shown } = answering({ button });
  // The trailing slash does no harm: `basename` drops it and the folder, leaving Lease.docx for
  // the message.
  expect(await askAboutUnsavedChanges("contracts/Lease.docx/")).toBe(answer);
  expect(shown[0]?.message).toBe("Save changes to Lease.docx?");
  expect(shown[0]?.buttons[shown[0].cancelButton]).toBe("Cancel");
});

test("the question about unsaved changes is seen, and says why they are not saved", async () => {
  const { shown, ...given } = answering({});
  const window = { isMinimized: () => true, restore: vi.fn() };
  const mainWindow = () => window as unknown as ShellWindow;
  const { askAboutUnsavedChanges } = createNativeDialogs({ ...given, mainWindow, env: {} });
  await askAboutUnsavedChanges("a.md", "a.md can't be saved (the disk is full).");
  expect(window.restore).toHaveBeenCalledOnce();
  expect(shown[0]?.detail).toBe(
    "a.md can't be saved (the disk is full).\n\nClosing this document discards any edits that are not on disk.",
  );
});

test("a reset lists what it deletes and needs its own button", async () => {
  const { confirmFactoryReset, shown } = answering({ button: 0 });
  // With no documents the second list is left out entirely, heading included, as the exact text
  // below proves.
  expect(await confirmFactoryReset([{ label: "Settings" }, { label: "Tasks" }], [])).toBe(false);
  expect(shown[0]?.detail).toBe(
    "This deletes, permanently:\n\n  • Settings\n  • Tasks\n\nYour documents and folders you chose are not touched. The app restarts at the sign-in screen.",
  );
  const accepted = answering({ button: 1 });
  expect(await accepted.confirmFactoryReset([], ["letter.docx"])).toBe(true);
  expect(accepted.shown[0]?.detail).toContain("are nowhere else:\n\n  • letter.docx\n");
});

test("deleting a task names its documents, and takes its own button", async () => {
  const { confirmDeletion, shown } = answering({ button: 0 });
  // Twelve names exceed the limit of ten: 0 to 9 are listed, and the other 12 - 10 = 2 are only
  // counted.
  const documents = Array.from({ length: 12 }, (_, at) => `letter ${at}.docx`);
  expect(await confirmDeletion("Letters", documents)).toBe(false);
  expect(shown[0]?.message).toBe("Delete “Letters” with its documents?");
  expect(shown[0]?.detail).toMatch(/• letter 0\.docx\n.*• letter 9\.docx\n {2}and 2 more$/s);
  expect(await answering({ button: 1 }).confirmDeletion("Letters", documents)).toBe(true);
});

test("a picker gives the first path, or null", async () => {
  const picked = { cancelled: false, paths: ["/a", "/b"] };
  expect(await answering({ picked }).chooseDocumentFile()).toBe("/a");
  expect(await answering({}).chooseDirectory()).toBeNull();
  // Not cancelled, yet nothing picked: `paths[0]` is undefined and has to become null.
  expect(await answering({ picked: { cancelled: false, paths: [] } }).chooseDirectory()).toBeNull();
});

test("an automated run answers by its settings, any other run ignores them", async () => {
  const log = join(temporaryFolder(), "dialogs.log");
  const settings = { KYR_AUTOMATION_PICK: "/picked", KYR_AUTOMATION_DIALOG_LOG: log };
  const automated = answering({ env: { ...settings, KYR_AUTOMATED_RUN: "1" } });
  expect(await automated.chooseDirectory()).toBe("/picked");
  expect(await automated.askAboutUnsavedChanges("a/b.md")).toBe("cancel");
  // A second question shows that the log is appended to, not overwritten.
  expect(await automated.askAboutUnsavedChanges("c.md")).toBe("cancel");
  expect(readFileSync(log, "utf8")).toBe("Save changes to b.md?\nSave changes to c.md?\n");
  expect(automated.shown).toEqual([]);
  // Without KYR_AUTOMATED_RUN the same settings are ignored, so the picker is shown and its
  // default cancelled answer gives null.
  expect(await answering({ env: settings }).chooseDirectory()).toBeNull();
});
