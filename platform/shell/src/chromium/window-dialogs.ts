import type { MessageBoxOptions, OpenDialogOptions } from "../dialogs.ts";
import { createFolder, listFolder, usualPlaces } from "../folder-listing.ts";
import type { FilePickers, ListedFolder, PickerRequest } from "../frame-page/file-picker.ts";
import type { MessageBoxes } from "../frame-page/message-box.ts";

/** What the window's document draws, as the main process reaches it. */
export interface DialogParts {
  messages: MessageBoxes;
  pickers: FilePickers;
}

/** The questions that stand open in one window. */
export class WindowDialogs {
  readonly #parts: DialogParts;
  readonly #messages = new Map<
    number,
    { options: MessageBoxOptions; resolve: (button: number) => void }
  >();
  readonly #pickers = new Map<number, (path: string | null) => void>();
  #lastId = 0;

  constructor(parts: DialogParts) {
    this.#parts = parts;
  }

  askMessage(options: MessageBoxOptions): Promise<number> {
    const id = ++this.#lastId;
    return new Promise((resolve) => {
      this.#messages.set(id, { options, resolve });
      this.#parts.messages.ask(id, options);
    });
  }

  /** Gives the chosen path, or null. */
  pick(options: OpenDialogOptions, startFolder: string): Promise<string | null> {
    const id = ++this.#lastId;
    return new Promise((resolve) => {
      this.#pickers.set(id, resolve);
      this.#parts.pickers.pick(id, options, usualPlaces(), listFolder(startFolder));
    });
  }

  takeAnswer(id: number, button: number): void {
    this.#messages.get(id)?.resolve(button);
    this.#messages.delete(id);
  }

  takeRequest(id: number, request: PickerRequest): void {
    if (request.kind === "answer") {
      this.#pickers.get(id)?.(request.path);
      this.#pickers.delete(id);
    } else {
      this.#parts.pickers.showFolder(id, folderFor(request));
    }
  }

  /** The window has gone: every question counts as dismissed. */
  dismissAll(): void {
    for (const { options, resolve } of this.#messages.values()) resolve(options.cancelButton);
    for (const resolve of this.#pickers.values()) resolve(null);
    this.#messages.clear();
    this.#pickers.clear();
  }
}

function folderFor(request: Exclude<PickerRequest, { kind: "answer" }>): ListedFolder {
  return request.kind === "list"
    ? listFolder(request.path)
    : createFolder(request.parent, request.name);
}
