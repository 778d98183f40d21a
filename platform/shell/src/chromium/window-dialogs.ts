import { basename, dirname } from "node:path";
import type { MessageBoxOptions } from "../dialogs.ts";
import { checkChoice, createFolder, listFolder, usualPlaces } from "../folder-listing.ts";
import type { FilePickers, PickerOptions, PickerRequest } from "../frame-page/file-picker.ts";
import type { MessageBoxes } from "../frame-page/message-box.ts";

/** The parts of the window's document that draw dialogs. */
interface DialogParts {
  messages: MessageBoxes;
  pickers: FilePickers;
}

interface OpenQuestion<Options, Answer> {
  options: Options;
  /** Draws the dialog in the window's document. */
  ask(): unknown;
  resolve(answer: Answer): void;
}

/** How long a picker waits for its first folder. Then it opens without it, and says why. */
const FIRST_FOLDER_MS = 1000;

/** The open dialogs of one window. */
export class WindowDialogs {
  readonly #parts: DialogParts;
  readonly #messages = new Map<number, OpenQuestion<MessageBoxOptions, number>>();
  readonly #pickers = new Map<number, OpenQuestion<PickerOptions, string | null>>();
  /** What each open picker was asked for last. Only its result is shown. */
  readonly #lastRequests = new Map<number, PickerRequest>();
  #lastId = 0;

  constructor(parts: DialogParts) {
    this.#parts = parts;
  }

  /** Resolves to the index of the chosen button. */
  askMessage(options: MessageBoxOptions): Promise<number> {
    const id = ++this.#lastId;
    return new Promise((resolve) => {
      const ask = () => this.#parts.messages.ask(id, options);
      this.#messages.set(id, { options, ask, resolve });
      ask();
    });
  }

  /** Resolves to the chosen path, or to null when the picker is cancelled. */
  pick(options: PickerOptions, startFolder: string): Promise<string | null> {
    const id = ++this.#lastId;
    return new Promise((resolve) => {
      let asked = 0;
      const ask = async () => {
        const turn = ++asked;
        const [places, folder] = await Promise.all([
          usualPlaces(),
          listFolder(startFolder, FIRST_FOLDER_MS),
        ]);
        // Meanwhile the window may have closed, or begun to show its next document.
        if (turn === asked && this.#pickers.has(id))
          this.#parts.pickers.pick(id, options, places, folder);
      };
      this.#pickers.set(id, { options, ask, resolve });
      void ask();
    });
  }

  onMessageAnswer(id: number, button: number): void {
    this.#messages.get(id)?.resolve(button);
    this.#messages.delete(id);
  }

  async onPickerRequest(id: number, request: PickerRequest): Promise<void> {
    const picker = this.#pickers.get(id);
    if (!picker) return;
    if (request.kind === "cancel") return this.#finish(id, null);
    this.#lastRequests.set(id, request);
    const result = await resultOf(request, picker.options);
    if (this.#lastRequests.get(id) !== request) return;
    if ("entries" in result) this.#parts.pickers.showFolder(id, result);
    else if (!result.overwrites || (await this.#mayReplace(result.path, picker.options)))
      this.#finish(id, result.path);
  }

  /** Draws every open dialog in the window's next document. */
  askAgain(): void {
    for (const { ask } of [...this.#pickers.values(), ...this.#messages.values()]) ask();
  }

  /** Resolves every open dialog as dismissed, because the window has closed. */
  dismissAll(): void {
    for (const { options, resolve } of this.#messages.values()) resolve(options.cancelButton);
    for (const { resolve } of this.#pickers.values()) resolve(null);
    this.#messages.clear();
    this.#pickers.clear();
    this.#lastRequests.clear();
  }

  async #mayReplace(path: string, { name = "" }: PickerOptions): Promise<boolean> {
    const button = await this.askMessage({
      type: "warning",
      message: `Replace “${basename(path)}”?`,
      detail: `The file in “${basename(dirname(path))}” is replaced by “${name}”, which you are saving.`,
      buttons: ["Cancel", "Replace"],
      defaultButton: 0,
      // It appears where the person has just clicked.
      interrupts: true,
      cancelButton: 0,
    });
    return button === 1;
  }

  #finish(id: number, path: string | null): void {
    this.#parts.pickers.close(id);
    this.#pickers.get(id)?.resolve(path);
    this.#pickers.delete(id);
    this.#lastRequests.delete(id);
  }
}

function resultOf(request: Exclude<PickerRequest, { kind: "cancel" }>, options: PickerOptions) {
  switch (request.kind) {
    case "list":
      return listFolder(request.path);
    case "create":
      return createFolder(request.parent, request.name);
    case "choose":
      return checkChoice(options, request.path, request.name);
  }
}
