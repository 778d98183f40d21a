import type { Extension } from "@codemirror/state";
import { EditorView } from "@codemirror/view";

/**
 * Leaves the moves of a mouse that was pressed in selected text to the browser, which drags the text. CodeMirror
 * takes a long first move for a new selection, so whoever drags quickly would move other words than they selected.
 */
export function quickDrags(): Extension {
  let isPressedInSelection = false;
  return EditorView.domEventHandlers({
    mousedown(event, view) {
      const { from, to } = view.state.selection.main;
      const place = view.posAtCoords({ x: event.clientX, y: event.clientY }) ?? -1;
      isPressedInSelection = event.detail === 1 && from <= place && place < to;
    },
    mousemove(event) {
      if (isPressedInSelection && event.buttons > 0) event.stopPropagation();
    },
  });
}
