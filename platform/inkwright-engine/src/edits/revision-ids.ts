import { revisionsOf, trackedPartsOf } from "../model/revisions.ts";
import { type PackageState, withPartXml } from "../package/package.ts";
import { withAttributes } from "../xml/tree.ts";
import { transformed } from "./rewrite.ts";

/**
 * Returns `after`, in which every tracked change of `before` still has its id. Changes that share a
 * `w:id` are numbered by their order, so once an edit removes one of them, the others' ids are
 * written down.
 */
export function withKeptRevisionIds(before: PackageState, after: PackageState): PackageState {
  if (before === after || !hasSharedIds(before)) return after;
  const ids = new Map(revisionsOf(before).map(({ id, marks }) => [marks[0]!.key, id]));
  const kept = revisionsOf(after).flatMap(({ id, marks, scope }) => {
    const old = ids.get(marks[0]!.key);
    // The range that marks a control ends with the id of its start.
    const keys = marks.slice(0, scope === "control" ? 2 : 1).map(({ key }) => key);
    return old === undefined ? [] : [{ keys, id, old }];
  });
  if (kept.every(({ id, old }) => id === old)) return after;
  const written = new Map(kept.flatMap(({ keys, old }) => keys.map((key) => [key, old])));
  return trackedPartsOf(after).reduce(
    (state, { name, root }) =>
      withPartXml(
        state,
        name,
        transformed(root, (each) =>
          written.has(each.key) ? withAttributes(each, { "w:id": written.get(each.key) }) : each,
        ),
      ),
    after,
  );
}

function hasSharedIds(state: PackageState): boolean {
  return revisionsOf(state).some(({ id, marks }) => marks[0]!.attributes["w:id"] !== id);
}
