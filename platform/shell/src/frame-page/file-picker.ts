import type { guardFromStrayPresses } from "@kyr/node-kit/press-guard.ts";
import type { element as makeElement } from "./element.ts";
import type { createEntryList, ListedEntry } from "./entry-list.ts";
import type { OpenDialog } from "./modal-dialogs.ts";

/** A folder as the picker shows it. */
export interface ListedFolder {
  path: string;
  /** The folder above; absent at the root. */
  parent?: string;
  entries: ListedEntry[];
  /** The path of the entry to select at first. */
  selected?: string;
  /** Why the request failed. The picker then stays where it is. */
  failure?: string;
}

/**
 * What a picker asks for: a folder, an existing file, or where to save a file called `name`, whose
 * extension the saved file keeps.
 */
export interface PickerOptions {
  title: string;
  pick: "folder" | "file" | "save";
  name?: string;
  /** The picker can appear while the person does something else, which must not answer it. */
  interrupts?: boolean;
}

/** What the picker requests from the main process, which alone reads the disk. */
export type PickerRequest =
  | { kind: "list"; path: string }
  | { kind: "create"; parent: string; name: string }
  /** `path` may be typed text. `name` is the file name of a save. */
  | { kind: "choose"; path: string; name: string }
  | { kind: "cancel" };

/** The pickers in the window's document. */
export interface FilePickers {
  /** Opens a picker on a folder, with shortcuts to `places`. */
  pick(id: number, options: PickerOptions, places: ListedEntry[], folder: ListedFolder): void;
  /** Shows the result of a request that leaves the picker open. */
  showFolder(id: number, folder: ListedFolder): void;
  close(id: number): void;
}

interface FilePickersOptions {
  element: typeof makeElement;
  createEntryList: typeof createEntryList;
  guardFromStrayPresses: typeof guardFromStrayPresses;
  openDialog: OpenDialog;
  request(id: number, request: PickerRequest): void;
}

/**
 * Pickers for one file or folder: a click selects, a double click or Enter opens, and a path can be
 * typed.
 *
 * Injected as source text: it must not refer to anything outside itself.
 */
export function createFilePickers(parts: FilePickersOptions): FilePickers {
  const { element } = parts;
  const ACCEPT_LABELS = { folder: "Choose", file: "Open", save: "Save" };
  const pickers = new Map<number, { show(folder: ListedFolder): void; close(): void }>();
  const button = (label: string, onclick: () => void, properties = {}) =>
    element("button", { type: "button", onclick, ...properties }, label);
  const field = (label: string, value = "") =>
    element("input", { type: "text", spellcheck: false, "aria-label": label, value });

  function pick(id: number, options: PickerOptions, places: ListedEntry[], first: ListedFolder) {
    const { title, pick: kind } = options;
    let folder = first;
    let selected: ListedEntry | undefined;
    const request = (request: PickerRequest) => parts.request(id, request);
    const go = (path: string | undefined) => path && request({ kind: "list", path });
    const choose = (path: string) => request({ kind: "choose", path, name: name.value });

    const up = button("↑", () => go(folder.parent), {
      title: "Folder above",
      "aria-label": "Folder above",
    });
    const [extension = ""] = /\.[^.]+$/.exec(options.name ?? "") ?? [];
    const path = field("Path");
    const name = field("File name", options.name);
    const failure = element("p", { className: "failure", role: "status" });
    const accept = element("button", { type: "submit", className: "default" }, ACCEPT_LABELS[kind]);
    const list = parts.createEntryList({
      element,
      isDimmed: (fileName) =>
        kind === "folder" ||
        (kind === "save" && !fileName.toLowerCase().endsWith(extension.toLowerCase())),
      onSelect: select,
      onOpen: (entry) => (entry.isFolder ? go(entry.path) : form.requestSubmit()),
      onSubmit: () => form.requestSubmit(),
      onUp: () => go(folder.parent),
      onPathTyped() {
        path.value = "";
        path.focus();
      },
    });
    const askName = () =>
      list.askName((name) => request({ kind: "create", parent: folder.path, name }));
    const sidebar = places.map((place) => button(place.name, () => go(place.path)));
    const form: HTMLFormElement = element(
      "form",
      { method: "dialog" },
      element("h1", {}, title),
      element("div", { className: "path" }, up, path),
      element(
        "div",
        { className: "browse" },
        element("nav", { "aria-label": "Places" }, ...sidebar),
        list.element,
      ),
      element("label", { className: "name", hidden: kind !== "save" }, "Name", name),
      failure,
      element(
        "footer",
        { role: "none" },
        button("New Folder", askName, { className: "create", hidden: kind === "file" }),
        button("Cancel", () => request({ kind: "cancel" })),
        accept,
      ),
    );

    function show(next: ListedFolder): void {
      failure.textContent = next.failure ?? "";
      if (next.failure) return;
      folder = next;
      up.disabled = !next.parent;
      select(undefined);
      list.show(next.entries, next.selected);
    }

    /** A selection replaces a typed path: whichever the person did last counts. */
    function select(entry: ListedEntry | undefined): void {
      selected = entry;
      path.value = folder.path;
      accept.disabled = kind === "file" && !entry;
      if (kind === "save" && entry && !entry.isFolder) name.value = entry.name;
    }

    path.oninput = () => {
      accept.disabled = false;
    };
    path.onkeydown = (event) => {
      if (event.key !== "Enter" || event.isComposing) return;
      event.preventDefault();
      go(path.value);
    };
    form.onsubmit = (event) => {
      event.preventDefault();
      if (path.value !== folder.path) choose(path.value);
      else if (selected && (kind !== "save" || selected.isFolder)) choose(selected.path);
      else choose(folder.path);
    };

    const dialog = element("dialog", { className: "picker", "aria-label": title }, form);
    pickers.set(id, { show, close: parts.openDialog(dialog, () => request({ kind: "cancel" })) });
    show(first);
    if (options.interrupts) {
      const firstField = kind === "save" ? name : undefined;
      parts.guardFromStrayPresses(dialog, { isModal: true, firstField });
    }
  }

  return {
    pick,
    showFolder: (id, folder) => pickers.get(id)?.show(folder),
    close(id) {
      pickers.get(id)?.close();
      pickers.delete(id);
    },
  };
}
