import { type Extension, StateEffect, StateField } from "@codemirror/state";
import { EditorView, type Panel, showPanel, ViewPlugin } from "@codemirror/view";
import { chordOfShortcut, keyChord } from "@kyr/node-kit/key-chord.ts";
import { asTyped } from "@kyr/node-kit/typed-characters.ts";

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
        view.dispatch({ effects: setOpen.of(true) });
        view.dom.querySelector<HTMLInputElement>(".cm-find input")?.select();
        return true;
      },
    },
  }),
];

function createBar(view: EditorView): Panel {
  const input = Object.assign(document.createElement("input"), { placeholder: "Find" });
  input.ariaLabel = "Find in document";
  const count = document.createElement("output");
  const { from, to } = view.state.selection.main;
  const selected = view.state.sliceDoc(from, Math.min(to, from + 81));
  if (/^.{1,80}$/.test(selected)) input.value = selected;
  let matches: readonly Match[] = [];

  function search(): void {
    matches = matchesOf(input.value, view.state.doc.toString());
    showCount();
  }

  function showCount(): void {
    const { from, to } = view.state.selection.main;
    const index = matches.findIndex((match) => match.from === from && match.to === to);
    if (input.value === "") count.value = "";
    else if (matches.length === 0) count.value = "No matches";
    else count.value = index < 0 ? `${matches.length} found` : `${index + 1} of ${matches.length}`;
  }

  /** Selects the next match, or with 0 the one that the selection begins with or that follows it. */
  function go(steps: -1 | 0 | 1): void {
    const { from, to } = view.state.selection.main;
    const next =
      steps < 0
        ? (matches.findLast((match) => match.to <= from) ?? matches.at(-1))
        : (matches.find((match) => match.from >= (steps > 0 ? to : from)) ?? matches[0]);
    if (!next) return;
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
    search();
    go(0);
  });
  dom.addEventListener("keydown", (event) => {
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
    update({ docChanged, selectionSet }) {
      if (docChanged) search();
      else if (selectionSet) showCount();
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

/** Where these words stand, in any letter case, whether typed or typeset, and however the lines break. */
function matchesOf(words: string, text: string): Match[] {
  const pieces = asTyped(words).split(/\s+/).filter(Boolean).map(RegExp.escape);
  if (pieces.length === 0) return [];
  const pattern = new RegExp(pieces.join("\\s+"), "giu");
  return Array.from(asTyped(text).matchAll(pattern), ({ 0: { length }, index }) => ({
    from: index,
    to: index + length,
  }));
}
