import { updateSidePart } from "../model/parts.ts";
import { withProperty } from "../model/properties.ts";
import { asksForTracking } from "../model/revisions.ts";
import type { PackageState } from "../package/package.ts";
import { element } from "../xml/tree.ts";

/** Sets whether the file asks programs to track what is changed in it. */
export function withTracking(state: PackageState, isTracked: boolean): PackageState {
  if (asksForTracking(state) === isTracked) return state;
  return updateSidePart(state, "settings", (root) =>
    withProperty(root, "w:trackRevisions", isTracked ? element("w:trackRevisions") : null),
  );
}
