import { appendFile } from "node:fs/promises";
import { basename } from "node:path";
import type { UnsavedChangesAnswer } from "@kyr/desktop-protocol/results.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import type { Dialogs, OpenDialogOptions } from "@kyr/shell/dialogs.ts";
import type { ShellWindow } from "@kyr/shell/window.ts";
import { isAutomatedRun } from "../app/environment.ts";

/** What the main process asks the person. A dialog belongs to the main window while there is one. */
export interface NativeDialogs {
  /**
   * `problem` is a sentence that says why the changes are not saved yet, and `loss` one that says what
   * becomes of them otherwise.
   */
  askAboutUnsavedChanges(
    docPath: string,
    problem?: string,
    loss?: string,
  ): Promise<UnsavedChangesAnswer>;
  /** A folder to work in, or null. */
  chooseDirectory(): Promise<string | null>;
  chooseDocumentFile(): Promise<string | null>;
  /** Whether to delete a task with the documents that only it has. */
  confirmDeletion(title: string, documents: readonly string[]): Promise<boolean>;
  /** Whether to delete these things and start afresh. */
  confirmFactoryReset(
    targets: readonly { label: string }[],
    documents: readonly string[],
  ): Promise<boolean>;
}

export interface NativeDialogsOptions {
  dialogs: Dialogs;
  mainWindow: () => ShellWindow | undefined;
  env: Environment;
}

/** How many documents a question names. */
const MOST_NAMED = 10;

const DOCUMENT_LOSS = "Closing this document discards any edits that are not on disk.";

export function createNativeDialogs(options: NativeDialogsOptions): NativeDialogs {
  const { dialogs, mainWindow, env } = options;
  const automated = (name: string) => (isAutomatedRun(env) && env[name]) || undefined;

  async function pick(question: OpenDialogOptions): Promise<string | null> {
    const { cancelled, paths } = await dialogs.showOpenDialog(question, mainWindow());
    return cancelled ? null : (paths[0] ?? null);
  }

  return {
    async askAboutUnsavedChanges(docPath, problem, loss = DOCUMENT_LOSS) {
      const message = `Save changes to ${basename(docPath)}?`;
      const log = automated("KYR_AUTOMATION_DIALOG_LOG");
      if (log) {
        await appendFile(log, `${message}\n`);
        return "cancel";
      }
      const answers = ["save", "discard", "cancel"] as const;
      const window = mainWindow();
      // The system can close a minimised window, in which nobody would see the question.
      if (window?.isMinimized()) window.restore();
      const button = await dialogs.showMessageBox(
        {
          type: "warning",
          buttons: ["Save", "Discard", "Cancel"],
          defaultButton: 0,
          interrupts: true,
          cancelButton: 2,
          message,
          detail: [problem, loss].filter(Boolean).join("\n\n"),
        },
        window,
      );
      return answers[button] ?? "cancel";
    },

    async chooseDirectory() {
      const chosen = automated("KYR_AUTOMATION_PICK");
      return chosen ?? pick({ title: "Choose a workspace folder", pick: "folder" });
    },

    chooseDocumentFile: () => pick({ title: "Choose a document", pick: "file" }),

    async confirmDeletion(title, documents) {
      const button = await dialogs.showMessageBox(
        {
          type: "warning",
          buttons: ["Keep the task", "Delete"],
          defaultButton: 0,
          cancelButton: 0,
          message: `Delete “${title}” with its documents?`,
          detail: [
            "These were written in the task and are nowhere else:",
            "",
            ...listed(documents),
          ].join("\n"),
        },
        mainWindow(),
      );
      return button === 1;
    },

    async confirmFactoryReset(targets, documents) {
      const button = await dialogs.showMessageBox(
        {
          type: "warning",
          buttons: ["Cancel", "Reset and restart"],
          defaultButton: 0,
          cancelButton: 0,
          message: "Reset this app and restart?",
          detail: [
            "This deletes, permanently:",
            "",
            ...targets.map(({ label }) => `  • ${label}`),
            ...(documents.length > 0
              ? ["", "These were written in tasks and are nowhere else:", "", ...listed(documents)]
              : []),
            "",
            "Your documents and folders you chose are not touched. The app restarts at the sign-in screen.",
          ].join("\n"),
        },
        mainWindow(),
      );
      return button === 1;
    },
  };
}

/** A line for each document, as far as a message has room for them. */
function listed(documents: readonly string[]): string[] {
  const named = documents.slice(0, MOST_NAMED).map((name) => `  • ${name}`);
  const others = documents.length - named.length;
  return others > 0 ? [...named, `  and ${others} more`] : named;
}
