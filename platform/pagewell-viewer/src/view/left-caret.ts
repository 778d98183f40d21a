import { snapshotKey } from "../edits/snapshot.ts";
import type { Tools } from "./tools.ts";

/**
 * Notes the field that has the caret, or the text in which somebody was typing who has gone to another window. The
 * result puts the caret back there in a newer version of the document. `idOf` names the annotation as which a text
 * was saved.
 */
export function noteLeftCaret(
  tools: Tools,
  idOf: (key: string) => string | undefined,
): (() => void) | undefined {
  const typed = document.hasFocus() ? undefined : tools.typedText;
  if (typed) {
    const { pageIndex, x, y, contentDiv, annotationElementId } = typed;
    const id = idOf(snapshotKey(typed.id, annotationElementId)) ?? annotationElementId;
    const lines = [...contentDiv.childNodes];
    const { focusNode, focusOffset } = document.getSelection()!;
    return () => {
      // The file has no empty texts.
      const editor = lettersOf(...lines)
        ? id && tools.textOf(pageIndex, id)
        : tools.beginText(pageIndex, x, y);
      if (!editor || lettersOf(editor.contentDiv) !== lettersOf(...lines)) return;
      editor.enterInEditMode();
      // The saved text lacks the space at its end.
      editor.contentDiv.replaceChildren(...lines);
      const node = focusNode === contentDiv ? editor.contentDiv : focusNode;
      document.getSelection()!.collapse(node, focusOffset);
    };
  }
  const field = document.activeElement as HTMLInputElement | null;
  const id = field?.dataset.elementId;
  if (!field || !id) return undefined;
  const { selectionStart, selectionEnd } = field;
  return () => {
    const selector = `.page [data-element-id="${CSS.escape(id)}"]`;
    const next = document.querySelector<HTMLInputElement>(selector);
    next?.focus({ preventScroll: true });
    if (typeof selectionStart === "number") next?.setSelectionRange(selectionStart, selectionEnd);
  };
}

function lettersOf(...nodes: Node[]): string {
  return nodes.map(({ textContent }) => textContent?.replace(/\s/g, "")).join("");
}
