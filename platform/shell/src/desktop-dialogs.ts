import { homedir } from "node:os";
import { basename, dirname } from "node:path";
import { atomicWrite } from "@kyr/node-kit/atomic-write.ts";
import type { Automation, DialogAnswer, DialogQuestion } from "./automation.ts";
import type { BrowserWindow } from "./chromium/browser-window.ts";
import type { Dialogs, MessageBoxOptions, OpenDialogAnswer, OpenDialogOptions } from "./dialogs.ts";
import { freeName } from "./folder-listing.ts";
import type { PickerOptions } from "./frame-page/file-picker.ts";
import type { Download } from "./page-scripts/bridge-context.ts";
import type { ShellWindow } from "./window.ts";

/** How long the name of a download waits for the files beside it. */
const FOLDER_PATIENCE_MS = 1000;

/** Where dialogs can be shown. */
export interface DialogPlaces {
  /** The given window if it is open, otherwise the app's window. */
  openWindow(owner: ShellWindow | undefined): BrowserWindow | undefined;
  /** Opens a small window for one dialog; undefined without a display. */
  openSmallWindow(title: string): Promise<BrowserWindow | undefined>;
}

/** The options of a message box with a single OK button. */
export function notice(
  type: MessageBoxOptions["type"],
  message: string,
  detail: string,
): MessageBoxOptions {
  return { type, buttons: ["OK"], defaultButton: 0, cancelButton: 0, message, detail };
}

/** Shows dialogs in a window, unless a test driver answers them. */
export class DesktopDialogs implements Dialogs {
  readonly #places: DialogPlaces;
  readonly #appName: string;
  readonly #automation: Automation | undefined;
  /** Pickers open in the folder of the last choice. */
  #lastFolder = homedir();

  constructor(places: DialogPlaces, appName: string, automation: Automation | undefined) {
    this.#places = places;
    this.#appName = appName;
    this.#automation = automation;
  }

  async showMessageBox(options: MessageBoxOptions, window?: ShellWindow): Promise<number> {
    const { message, buttons, cancelButton } = options;
    const answer = this.#ask({ kind: "message", text: message, buttons });
    if (answer) return "button" in answer ? buttons.indexOf(answer.button) : cancelButton;
    return await this.#in(window, cancelButton, ({ dialogs }) => dialogs.askMessage(options));
  }

  async showOpenDialog(
    options: OpenDialogOptions,
    window?: ShellWindow,
  ): Promise<OpenDialogAnswer> {
    const path = await this.#pick(options, window);
    return path ? { cancelled: false, paths: [path] } : { cancelled: true, paths: [] };
  }

  /** Asks for a file that a page may read. */
  chooseFile(): Promise<string | undefined> {
    return this.#pick({ title: "Choose a file", pick: "file", interrupts: true });
  }

  /** Asks where to save a page's download, from this folder on, writes it there, and says so. */
  async saveDownload({ name, bytes }: Download, folder = this.#lastFolder): Promise<void> {
    const suggested = basename(name.replaceAll("\\", "/")).replace(/^\.+/, "") || "Download";
    const options = {
      title: "Save a copy",
      pick: "save",
      name: await freeName(folder, suggested, FOLDER_PATIENCE_MS),
      interrupts: true,
    } as const;
    const path = await this.#pick(options, undefined, folder);
    if (!path) return;
    try {
      await atomicWrite(path, bytes);
    } catch (error) {
      await this.showErrorBox(`“${basename(path)}” could not be saved`, (error as Error).message);
      return;
    }
    const place = `The copy is in “${dirname(path)}”. The open document is still the original.`;
    const saved = notice("info", `“${basename(path)}” is saved`, place);
    await this.showMessageBox({ ...saved, interrupts: true });
  }

  async showErrorBox(title: string, text: string): Promise<void> {
    if (this.#ask({ kind: "error", text: title, buttons: ["OK"] })) return;
    const options = { ...notice("error", title, text), interrupts: true };
    await this.#in(undefined, 0, ({ dialogs }) => dialogs.askMessage(options));
  }

  async #pick(
    options: PickerOptions,
    window?: ShellWindow,
    folder = this.#lastFolder,
  ): Promise<string | undefined> {
    const answer = this.#ask({ kind: options.pick, text: options.title, buttons: [] });
    const path = answer
      ? "path" in answer && answer.path
      : await this.#in(window, null, ({ dialogs }) => dialogs.pick(options, folder));
    if (!path) return undefined;
    this.#lastFolder = options.pick === "folder" ? path : dirname(path);
    return path;
  }

  #ask(
    question: DialogQuestion,
  ): Exclude<DialogAnswer, "dismiss"> | { dismissed: true } | undefined {
    const answer = this.#automation?.answerDialog?.(question);
    return answer === "dismiss" ? { dismissed: true } : answer;
  }

  /** Runs a dialog in the open window, or else in a small one that closes afterwards. */
  async #in<Answer>(
    owner: ShellWindow | undefined,
    dismissed: Answer,
    ask: (window: BrowserWindow) => Promise<Answer>,
  ): Promise<Answer> {
    const open = this.#places.openWindow(owner);
    if (open) return await ask(open);
    const window = await this.#places.openSmallWindow(this.#appName);
    if (!window) return dismissed;
    try {
      return await ask(window);
    } finally {
      window.close();
    }
  }
}
