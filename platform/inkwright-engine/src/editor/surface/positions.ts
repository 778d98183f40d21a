import type { Node, ResolvedPos } from "prosemirror-model";
import { TextSelection, Selection as ViewSelection } from "prosemirror-state";
import type { Point } from "../../edits/comments.ts";
import { cached } from "../../xml/tree.ts";
import type { Selection } from "../commands/selection.ts";

/** Where the text of each paragraph of the view starts, by key, in reading order. */
export const paragraphStartsOf = cached((doc: Node): ReadonlyMap<number, number> => {
  const starts = new Map<number, number>();
  doc.descendants((node, position) => {
    if (node.isTextblock) starts.set(node.attrs.key, position + 1);
    return !node.isTextblock;
  });
  return starts;
});

/** The view's position of a place; nothing when its paragraph is not in the view. */
export function positionOf(doc: Node, { key, offset }: Point): number | undefined {
  const start = paragraphStartsOf(doc).get(key);
  return start === undefined ? undefined : start + offset;
}

/** The view's form of a selection. */
export function viewSelectionOf(doc: Node, { anchor, head }: Selection): ViewSelection {
  const [from, to] = [positionOf(doc, anchor), positionOf(doc, head)];
  return from === undefined
    ? ViewSelection.atStart(doc)
    : TextSelection.create(doc, from, to ?? from);
}

/** The selection between two positions of the view, each moved into the nearest paragraph. */
export function selectionBetween(doc: Node, anchor: number, head: number): Selection | undefined {
  const { $anchor, $head } = TextSelection.between(doc.resolve(anchor), doc.resolve(head));
  const pointAt = ({ parent, parentOffset }: ResolvedPos) => ({
    key: parent.attrs.key,
    offset: parentOffset,
  });
  return $anchor.parent.isTextblock && $head.parent.isTextblock
    ? { anchor: pointAt($anchor), head: pointAt($head) }
    : undefined;
}
