import type { OpenDialogOptions } from "../dialogs.ts";
import type { element as makeElement } from "./element.ts";
import type { OpenDialog } from "./modal-dialogs.ts";

/** A folder as the picker shows it. */
export interface ListedFolder {
  path: string;
  /** The folder above; absent at the root. */
  parent?: string;
  entries: ListedEntry[];
  /** The path of the entry to select at first. */
  selected?: string;
  /** Why nothing can be listed. */
  failure?: string;
}

export interface ListedEntry {
  name: string;
  path: string;
  isFolder: boolean;
}

/** What the picker asks of the main process, which alone reads the disk. */
export type PickerRequest =
  | { kind: "list"; path: string }
  | { kind: "create"; parent: string; name: string }
  | { kind: "answer"; path: string | null };

export interface FilePickers {
  /** Shows a picker that stands in a folder, with the places that the person may want to jump to. */
  pick(id: number, options: OpenDialogOptions, places: ListedEntry[], folder: ListedFolder): void;
  /** Brings the answer to a "list" or a "create". */
  showFolder(id: number, folder: ListedFolder): void;
}

export interface FilePickersOptions {
  element: typeof makeElement;
  openDialog: OpenDialog;
  request(id: number, request: PickerRequest): void;
}

/**
 * A picker for one file or one folder: a click selects, a double click or Enter opens, and a path
 * can be typed.
 *
 * The window's document gets the source text of this function, so it may use nothing from outside of
 * itself.
 */
export function createFilePickers({
  element,
  openDialog,
  request,
}: FilePickersOptions): FilePickers {
  const pickers = new Map<number, (folder: ListedFolder) => void>();

  function pick(
    id: number,
    { title, pick: kind }: OpenDialogOptions,
    places: ListedEntry[],
    first: ListedFolder,
  ) {
    let folder = first;
    let selected: ListedEntry | undefined;
    let typed = "";
    let forgetTyped: ReturnType<typeof setTimeout> | undefined;
    const go = (path: string) => request(id, { kind: "list", path });

    const up = element(
      "button",
      { type: "button", title: "Folder above", "aria-label": "Folder above" },
      "↑",
    );
    up.onclick = () => folder.parent && go(folder.parent);
    const path = element("input", { type: "text", spellcheck: false, "aria-label": "Path" });
    const list = element("div", {
      className: "entries",
      role: "listbox",
      "aria-label": "Files and folders",
      tabIndex: -1,
    });
    const failure = element("p", { className: "failure", role: "status" });
    const cancel = element("button", { type: "button" }, "Cancel");
    const accept = element(
      "button",
      { type: "submit", className: "default" },
      kind === "folder" ? "Choose" : "Open",
    );
    const create = element("button", { type: "button", className: "create" }, "New Folder");
    create.hidden = kind === "file";
    const sidebar = element(
      "nav",
      { "aria-label": "Places" },
      ...places.map((place) =>
        element("button", { type: "button", onclick: () => go(place.path) }, place.name),
      ),
    );
    const form = element(
      "form",
      { method: "dialog" },
      element("h1", {}, title),
      element("div", { className: "path" }, up, path),
      element("div", { className: "browse" }, sidebar, list),
      failure,
      element("footer", {}, create, cancel, accept),
    );
    const dialog = element("dialog", { className: "picker", "aria-label": title }, form);

    function show(next: ListedFolder): void {
      failure.textContent = next.failure ?? "";
      if (next.failure) return;
      folder = next;
      typed = "";
      path.value = next.path;
      up.disabled = !next.parent;
      const shown = next.entries.filter((entry) => kind === "file" || entry.isFolder);
      const drawn = shown.map(drawEntry);
      list.replaceChildren(...drawn);
      if (shown.length === 0) {
        const none = kind === "file" ? "Nothing to choose here" : "No folders in here";
        list.append(element("p", { className: "empty" }, none));
      }
      select(undefined);
      // With nothing selected, "Choose" takes the folder itself.
      (drawn[shown.findIndex((entry) => entry.path === next.selected)] ?? list).focus();
    }

    function drawEntry(entry: ListedEntry): HTMLElement {
      const drawn: HTMLElement = element(
        "button",
        {
          type: "button",
          role: "option",
          className: entry.isFolder ? "folder" : "file",
          "aria-selected": "false",
          onclick: () => select(drawn, entry),
          onfocus: () => select(drawn, entry),
          ondblclick: () => open(entry),
        },
        entry.name,
      );
      return drawn;
    }

    function select(drawn: HTMLElement | undefined, entry?: ListedEntry): void {
      selected = entry;
      for (const option of list.children)
        option.setAttribute("aria-selected", String(option === drawn));
      accept.disabled = kind === "file" && !entry;
    }

    function open(entry: ListedEntry): void {
      if (entry.isFolder) go(entry.path);
      else finish(entry.path);
    }

    function finish(answer: string | null): void {
      pickers.delete(id);
      close();
      request(id, { kind: "answer", path: answer });
    }

    /** Selects the first entry whose name begins with what has been typed without a pause. */
    function selectTyped(letter: string): void {
      typed += letter.toLowerCase();
      clearTimeout(forgetTyped);
      forgetTyped = setTimeout(() => {
        typed = "";
      }, 1000);
      const options = [...list.querySelectorAll<HTMLElement>("[role=option]")];
      options.find((option) => option.textContent?.toLowerCase().startsWith(typed))?.focus();
    }

    list.addEventListener("keydown", (event) => {
      const isTyped = event.key.length === 1 && !event.ctrlKey && !event.metaKey && !event.altKey;
      if (isTyped && !typed && "/~".includes(event.key)) {
        // The start of a path goes to the field for paths, this sign included.
        path.value = "";
        path.focus();
        return;
      }
      if (isTyped && (typed || event.key !== " ")) {
        selectTyped(event.key);
        event.preventDefault();
        return;
      }
      const options = [...list.querySelectorAll<HTMLElement>("[role=option]")];
      const index = options.indexOf(document.activeElement as HTMLElement);
      const targets: Record<string, number> = {
        ArrowDown: index + 1,
        ArrowUp: Math.max(index, 0) - 1,
        Home: 0,
        End: -1,
      };
      const target = targets[event.key];
      if (target !== undefined) options.at(target % options.length)?.focus();
      else if (event.key === "Enter" && selected) open(selected);
      else if (event.key === "Enter") form.requestSubmit();
      else if (event.key === "Backspace" && folder.parent) go(folder.parent);
      else return;
      event.preventDefault();
    });
    path.addEventListener("keydown", (event) => {
      if (event.key !== "Enter") return;
      event.preventDefault();
      go(path.value);
    });
    create.onclick = () => {
      const name = element("input", {
        type: "text",
        value: "New Folder",
        "aria-label": "Name of the new folder",
      });
      name.onkeydown = (event) => {
        event.stopPropagation();
        if (event.key === "Escape") name.remove();
        else if (event.key === "Enter")
          request(id, { kind: "create", parent: folder.path, name: name.value });
        else return;
        event.preventDefault();
      };
      list.prepend(name);
      name.select();
    };
    cancel.onclick = () => finish(null);
    form.onsubmit = (event) => {
      event.preventDefault();
      if (kind === "folder") finish(selected?.path ?? folder.path);
      else if (selected) open(selected);
    };

    pickers.set(id, show);
    const close = openDialog(dialog, () => finish(null));
    show(first);
  }

  return { pick, showFolder: (id, folder) => pickers.get(id)?.(folder) };
}
