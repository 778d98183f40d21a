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
  ask(): void;
  resolve(answer: Answer): void;
}

/** The open dialogs of one window. */
export class WindowDialogs {
  readonly #parts: DialogParts;
  readonly #messages = new Map<number, OpenQuestion<MessageBoxOptions, number>>();
  readonly #pickers = new Map<number, OpenQuestion<PickerOptions, string | null>>();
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
      const ask = () =>
        this.#parts.pickers.pick(id, options, usualPlaces(), listFolder(startFolder));
      this.#pickers.set(id, { options, ask, resolve });
      ask();
    });
  }

  onMessageAnswer(id: number, button: number): void {
    this.#messages.get(id)?.resolve(button);
    this.#messages.delete(id);
  }

  onPickerRequest(id: number, request: PickerRequest): void {
    const { pickers } = this.#parts;
    if (request.kind === "list") pickers.showFolder(id, listFolder(request.path));
    else if (request.kind === "create")
      pickers.showFolder(id, createFolder(request.parent, request.name));
    else if (request.kind === "choose") void this.#choose(id, request.path, request.name);
    else this.#finish(id, null);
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
  }

  async #choose(id: number, path: string, name: string): Promise<void> {
    const picker = this.#pickers.get(id);
    if (!picker) return;
    const choice = checkChoice(picker.options, path, name);
    if ("entries" in choice) this.#parts.pickers.showFolder(id, choice);
    else if (!choice.overwrites || (await this.#mayReplace(choice.path, picker.options)))
      this.#finish(id, choice.path);
  }

  async #mayReplace(path: string, { name = "" }: PickerOptions): Promise<boolean> {
    const button = await this.askMessage({
      type: "warning",
      message: `Replace “${basename(path)}”?`,
      detail: `The file in “${basename(dirname(path))}” is replaced by “${name}”, which you are saving.`,
      buttons: ["Cancel", "Replace"],
      defaultButton: 0,
      cancelButton: 0,
    });
    return button === 1;
  }

  #finish(id: number, path: string | null): void {
    this.#parts.pickers.close(id);
    this.#pickers.get(id)?.resolve(path);
    this.#pickers.delete(id);
  }
}
