import type { element as makeElement } from "./element.ts";

/** A file or folder in a picker. */
export interface ListedEntry {
  name: string;
  path: string;
  isFolder: boolean;
}

interface EntryListOptions {
  element: typeof makeElement;
  /** Whether to show a file for orientation only: it can't be selected. */
  isDimmed(fileName: string): boolean;
  onSelect(entry: ListedEntry): void;
  onOpen(entry: ListedEntry): void;
  /** Enter was pressed with nothing selected. */
  onSubmit(): void;
  onUp(): void;
  /** The first character of a path was typed. It goes to whatever has the focus afterwards. */
  onPathTyped(): void;
}

interface EntryList {
  element: HTMLElement;
  /** Replaces the entries, and focuses the one at `selectedPath`, or else the list. */
  show(entries: ListedEntry[], selectedPath: string | undefined): void;
  /** Shows a field for the name of a new folder. */
  askName(onName: (name: string) => void): void;
}

/**
 * A picker's list of files and folders, with arrow keys and type-ahead. Tab stops at it once, however
 * long it is.
 *
 * Injected as source text: it must not refer to anything outside itself.
 */
export function createEntryList({ element, isDimmed, ...on }: EntryListOptions): EntryList {
  const TYPING_PAUSE_MS = 1000;
  const EMPTY = "This folder is empty";
  const list = element("div", { role: "listbox", "aria-label": "Files and folders" });
  const empty = element("p", { className: "empty" }, EMPTY);
  // Only options may stand in the list itself.
  const box = element("div", { className: "entries" }, list, empty);
  let selected: ListedEntry | undefined;
  let selectedOption: HTMLElement | undefined;
  let typed = "";
  let forgetTyped: ReturnType<typeof setTimeout> | undefined;
  const options = () => [...list.querySelectorAll<HTMLElement>("[role=option]:enabled")];

  function draw(entry: ListedEntry): HTMLElement {
    const select = () => {
      selected = entry;
      selectedOption?.setAttribute("aria-selected", "false");
      if (selectedOption) selectedOption.tabIndex = -1;
      option.setAttribute("aria-selected", "true");
      option.tabIndex = 0;
      selectedOption = option;
      list.tabIndex = -1;
      on.onSelect(entry);
    };
    const option: HTMLElement = element(
      "button",
      {
        type: "button",
        role: "option",
        className: entry.isFolder ? "folder" : "file",
        disabled: !entry.isFolder && isDimmed(entry.name),
        "aria-selected": "false",
        "aria-description": entry.isFolder ? "Folder" : "",
        tabIndex: -1,
        onclick: select,
        onfocus: select,
        ondblclick: () => on.onOpen(entry),
      },
      entry.name,
    );
    return option;
  }

  /** Selects the first entry whose name begins with what has been typed without a pause. */
  function typeAhead(letter: string): void {
    typed += letter.toLowerCase();
    clearTimeout(forgetTyped);
    forgetTyped = setTimeout(() => {
      typed = "";
    }, TYPING_PAUSE_MS);
    options()
      .find((option) => option.textContent.toLowerCase().startsWith(typed))
      ?.focus();
  }

  /** Returns false for a key that the list has no use for. */
  function navigate(key: string): boolean {
    const all = options();
    const index = all.indexOf(document.activeElement as HTMLElement);
    const targets = { ArrowDown: index + 1, ArrowUp: Math.max(index, 0) - 1, Home: 0, End: -1 };
    if (key in targets) all.at(targets[key as keyof typeof targets] % all.length)?.focus();
    else if (key === "Enter" && selected) on.onOpen(selected);
    else if (key === "Enter") on.onSubmit();
    else if (key === "Backspace") on.onUp();
    else return false;
    return true;
  }

  list.onkeydown = (event) => {
    const isTyped = event.key.length === 1 && !event.ctrlKey && !event.metaKey && !event.altKey;
    if (isTyped && !typed && "/~".includes(event.key)) return on.onPathTyped();
    if (isTyped && (typed || event.key !== " ")) typeAhead(event.key);
    else if (!navigate(event.key)) return;
    event.preventDefault();
  };

  return {
    element: box,
    show(entries, selectedPath) {
      selected = undefined;
      selectedOption = undefined;
      typed = "";
      const drawn = entries.map(draw);
      list.replaceChildren(...drawn);
      box.replaceChildren(list, empty);
      empty.hidden = drawn.length > 0;
      list.ariaDescription = empty.hidden ? "" : EMPTY;
      list.tabIndex = 0;
      list.focus();
      drawn[entries.findIndex(({ path }) => path === selectedPath)]?.focus();
    },
    askName(onName) {
      const name = element("input", {
        type: "text",
        value: "New Folder",
        "aria-label": "Name of the new folder",
      });
      name.onkeydown = (event) => {
        if (event.isComposing) return;
        if (event.key === "Escape") {
          name.remove();
          (selectedOption ?? list).focus();
        } else if (event.key === "Enter") onName(name.value);
        else return;
        event.preventDefault();
      };
      box.prepend(name);
      name.select();
    },
  };
}
