import { insertTab } from "@codemirror/commands";
import type { Extension } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { keyChord } from "@kyr/node-kit/key-chord.ts";

const MODIFIERS = new Set(["Shift", "Control", "Alt", "Meta"]);

/**
 * Writes a tab, as between the columns of a list, once somebody has pressed something else in the text. Until then and
 * after Escape the Tab key leads on, as in a Word document, so that nobody is caught on their way through the window.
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
      if (keyChord(event) === "Tab") return isAtWork && !view.state.readOnly && insertTab(view);
      if (event.key !== "Tab" && !MODIFIERS.has(event.key)) isAtWork = event.key !== "Escape";
      return false;
    },
  });
}
