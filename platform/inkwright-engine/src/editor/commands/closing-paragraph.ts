import { withClosingParagraph } from "../../edits/joins.ts";
import { updateElement } from "../../edits/rewrite.ts";
import { blocksOf } from "../../model/blocks.ts";
import { bodyOf } from "../../model/parts.ts";
import type { PackageState } from "../../package/package.ts";
import { cached } from "../../xml/tree.ts";

const originals = new WeakMap<PackageState, PackageState>();

/**
 * The state that the editor works on. A body that is empty or ends in a table gets a closing
 * paragraph for the caret, which reaches the document only with the first edit.
 */
export const withRoomToType = cached((state: PackageState): PackageState => {
  const body = bodyOf(state);
  if (blocksOf(body).at(-1)?.name === "w:p") return state;
  const closed = updateElement(state, body.key, withClosingParagraph);
  originals.set(closed, state);
  return closed;
});

/** Undoes `withRoomToType` for a state that has not been edited since. */
export function asStored(state: PackageState): PackageState {
  return originals.get(state) ?? state;
}
