import { storyPartsOf } from "../model/parts.ts";
import { revisionsOf } from "../model/revisions.ts";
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
  const kept = revisionsOf(after).flatMap(({ id, marks: [mark] }) => {
    const old = ids.get(mark!.key);
    return old === undefined ? [] : [{ key: mark!.key, id, old }];
  });
  if (kept.every(({ id, old }) => id === old)) return after;
  const written = new Map(kept.map(({ key, old }) => [key, old]));
  return storyPartsOf(after).reduce(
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
