import { EditorView } from "@codemirror/view";

/**
 * Keeps the caret at the end of a wrapped row after the End key or a click there. Once a script has set
 * the caret, the browser draws it at the start of the next row instead. CodeMirror corrects that only
 * without `drawSelection`.
 */
export const caretAtRowEnd = EditorView.updateListener.of((update) => {
  const { view, docChanged, selectionSet, focusChanged } = update;
  // What is typed leaves the browser's own caret in place, and must not wait for a layout.
  if (docChanged || !(selectionSet || focusChanged) || !isBeforeBreak(view)) return;
  view.requestMeasure({
    key: caretAtRowEnd,
    read: () => view.hasFocus && isBeforeBreak(view) && isBetweenRows(view),
    write: (isAtRowEnd) => isAtRowEnd && moveCaretToRowEnd(view),
  });
});

/** Whether the caret belongs to the character before it, should the line wrap there. */
function isBeforeBreak({ state }: EditorView): boolean {
  const { empty, assoc } = state.selection.main;
  return empty && assoc < 0;
}

function isBetweenRows(view: EditorView): boolean {
  const { head } = view.state.selection.main;
  const before = view.coordsAtPos(head, -1);
  const after = view.coordsAtPos(head, 1);
  return !!before && !!after && before.bottom <= after.top;
}

function moveCaretToRowEnd(view: EditorView): void {
  const { head } = view.state.selection.main;
  const selection = getSelection();
  const inRow = view.domAtPos(head - 1);
  selection?.collapse(inRow.node, inRow.offset);
  selection?.modify("move", "forward", "lineboundary");
}
