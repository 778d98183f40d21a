/*
 * Adds a search panel to a CodeMirror editor. A state field holds whether it is open, and the
 * shortcut and `openFindBar` change it through an effect. Each opening builds a new bar, whose
 * closure keeps the matches and the place to return to. Typing searches and selects a match in the
 * editor, and the panel's `update` follows edits and selections to keep the count right.
 */
import { type Extension, StateEffect, StateField } from "@codemirror/state";
import { EditorView, type Panel, showPanel, ViewPlugin } from "@codemirror/view";
import { chordOfShortcut, keyChord } from "@kyr/node-kit/key-chord.ts";
import { placesOf } from "@kyr/node-kit/typed-characters.ts";

interface Match {
  readonly from: number;
  readonly to: number;
}

const setOpen = StateEffect.define<boolean>();

const isOpen = StateField.define<boolean>({
  create: () => false,
  update: (open, { effects }) => effects.findLast((each) => each.is(setOpen))?.value ?? open,
  provide: (field) => showPanel.from(field, (open) => (open ? createBar : null)),
});

/** Ctrl+F opens a bar that finds words. The current match is the selection. */
export const findBar: Extension = [
  isOpen,
  ViewPlugin.define(() => ({}), {
    eventHandlers: {
      keydown(event, view) {
        if (keyChord(event) !== chordOfShortcut("Mod+F")) return false;
        openFindBar(view);
        // Returning true makes CodeMirror prevent the default, so the browser's own search stays
        // closed.
        return true;
      },
    },
  }),
];

export function openFindBar(view: EditorView): void {
  view.dispatch({ effects: setOpen.of(true) });
  // The dispatch has already put the panel in place, so the input can be found at once. If the bar
  // was open, it stays and its words are selected.
  view.dom.querySelector<HTMLInputElement>(".cm-find input")?.select();
}

function createBar(view: EditorView): Panel {
  const input = Object.assign(document.createElement("input"), { placeholder: "Find" });
  input.ariaLabel = "Find in document";
  const count = document.createElement("output");
  const { from, to, head } = view.state.selection.main;
  // One character more than the limit is read, so that a selection of 200 gives 81 and fails the
  // test below. An empty selection and one with a line break fail it too.
  const selected = view.state.sliceDoc(from, Math.min(to, from + 81));
  if (/^.{1,80}$/.test(selected)) input.value = selected;
  /** Whoever finds nothing goes on writing where they were. */
  let start = head;
  /** Absent after a change of the text, until they are asked for again: whoever types shouldn't wait. */
  let matches: readonly Match[] | undefined;

  function search(): readonly Match[] {
    matches = matchesOf(input.value, view.state.doc.toString());
    showCount();
    return matches;
  }

  function showCount(): void {
    const { from, to } = view.state.selection.main;
    // The position is shown only if the selection is exactly a match, as in "2 of 5"; otherwise it
    // is "5 found".
    const index = matches?.findIndex((match) => match.from === from && match.to === to) ?? -1;
    if (input.value === "" || !matches) count.value = "";
    else if (matches.length === 0) count.value = "No matches";
    else count.value = index < 0 ? `${matches.length} found` : `${index + 1} of ${matches.length}`;
  }

  /** Selects the next match, or with 0 the one that the selection begins with or that follows it. */
  function go(steps: -1 | 0 | 1): void {
    const { from, to } = view.state.selection.main;
    // An empty list is kept as a result; only `undefined` causes a new search.
    const found = matches ?? search();
    // With matches at 10–13 and 20–23 and the first selected, 0 stays at 10 and 1 goes to 20. Past
    // either end the search wraps around.
    const next =
      steps < 0
        ? (found.findLast((match) => match.to <= from) ?? found.at(-1))
        : (found.find((match) => match.from >= (steps > 0 ? to : from)) ?? found[0]);
    if (!next) {
      view.dispatch({ selection: { anchor: start } });
      return;
    }
    view.dispatch({
      selection: { anchor: next.from, head: next.to },
      effects: EditorView.scrollIntoView(next.from, { y: "center" }),
    });
  }

  function close(): void {
    view.dispatch({ effects: setOpen.of(false) });
    view.focus();
  }

  const dom = Object.assign(document.createElement("div"), { role: "search" });
  dom.className = "cm-find";
  dom.append(
    input,
    count,
    button("↑", "Previous match", () => go(-1)),
    button("↓", "Next match", () => go(1)),
    button("×", "Close search", close),
  );
  input.addEventListener("input", () => {
    // This has to come before `go`, which would otherwise reuse the matches of the former words.
    search();
    go(0);
  });
  dom.addEventListener("keydown", (event) => {
    // During composition, Enter and Escape belong to the input method.
    if (event.isComposing) return;
    if (event.key === "Escape") close();
    else if (event.key === "Enter" && event.target === input) go(event.shiftKey ? -1 : 1);
    else if (keyChord(event) === chordOfShortcut("Mod+F")) input.select();
    else return;
    event.preventDefault();
  });
  search();
  return {
    dom,
    top: true,
    mount: () => input.select(),
    update({ docChanged, selectionSet, changes }) {
      // Edits before the remembered place shift it, so it is carried along with them.
      start = changes.mapPos(start);
      // Old matches would point at wrong places after an edit. Clearing them first also makes
      // `showCount` blank the count.
      if (docChanged) matches = undefined;
      if (docChanged || selectionSet) showCount();
    },
  };
}

function button(text: string, label: string, press: () => void): HTMLButtonElement {
  const element = Object.assign(document.createElement("button"), { type: "button", title: label });
  element.ariaLabel = label;
  element.textContent = text;
  element.addEventListener("click", press);
  return element;
}

/** Where these words stand, in any letter case and also across the end of a line. */
function matchesOf(words: string, text: string): Match[] {
  // Both sides are changed alike, and the places found in the changed text serve as positions in
  // the document.
  const places = placesOf(alike(words), alike(text));
  return Array.from(places, ({ start, end }) => ({ from: start, to: end }));
}

/** The text in small letters and on one line. Each character stays in its place. */
function alike(text: string): string {
  const small = text.replace(/\p{Lu}/gu, (capital) => {
    const letter = capital.toLowerCase();
    // A capital whose small form has another length, such as "İ", is left as it is, since a longer
    // text would shift the matches after it.
    return letter.length === capital.length ? letter : capital;
  });
  return small.replaceAll("\n", " ");
}
