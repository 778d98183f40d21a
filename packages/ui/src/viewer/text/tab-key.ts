import { insertTab } from "@codemirror/commands";
import { getIndentUnit } from "@codemirror/language";
import type { Extension } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { keyChord } from "@kyr/node-kit/key-chord.ts";

const MODIFIERS = new Set(["Shift", "Control", "Alt", "Meta"]);

/**
 * Writes a tab, as between the columns of a list, once somebody has pressed something else in the text. Until then and
 * after Escape the Tab key leads on, as in a Word document, so that nobody is caught on their way through the window.
 * With Shift it takes back what it has put in front of lines.
 */
export function tabKey(): Extension {
  let isAtWork = false;
  return EditorView.domEventHandlers({
    mousedown() {
      isAtWork = true;
    },
    blur(_event, { contentDOM }) {
      // Whoever has only looked into another window goes on where they were.
      isAtWork &&= contentDOM.ownerDocument.activeElement === contentDOM;
    },
    keydown(event, view) {
      const chord = keyChord(event);
      if (chord === "Tab" || chord === "Shift+Tab") {
        if (!isAtWork || view.state.readOnly) return false;
        return chord === "Tab" ? insertTab(view) : outdent(view);
      }
      if (event.key !== "Tab" && !MODIFIERS.has(event.key)) isAtWork = event.key !== "Escape";
      return false;
    },
  });
}

function outdent(view: EditorView): boolean {
  const { state } = view;
  const { from, to } = state.selection.main;
  const indent = new RegExp(`^(\\t| {1,${getIndentUnit(state)}})`);
  const changes = [];
  for (let at = from; at <= to; ) {
    const line = state.doc.lineAt(at);
    const length = indent.exec(line.text)?.[0].length ?? 0;
    if (length > 0) changes.push({ from: line.from, to: line.from + length });
    at = line.to + 1;
  }
  view.dispatch({ changes, userEvent: "delete.dedent" });
  return true;
}
