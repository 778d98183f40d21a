import type { Extension } from "@codemirror/state";
import { EditorView } from "@codemirror/view";

/**
 * Leaves the moves of a mouse that was pressed in selected text to the browser, which drags the text. CodeMirror
 * takes a long first move for a new selection, so whoever drags quickly would move other words than they selected.
 */
export function quickDrags(): Extension {
  let press: MouseEvent | undefined;
  return EditorView.domEventHandlers({
    mousedown(event) {
      press = event;
    },
    mousemove(event) {
      // CodeMirror has prevented every other press, and selects from there.
      if (press?.defaultPrevented === false && event.buttons > 0) event.stopPropagation();
    },
  });
}
