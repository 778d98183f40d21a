import { concernsFields } from "../model/computed-fields.ts";
import { storyPartsOf } from "../model/parts.ts";
import { insertionOf } from "../model/pieces.ts";
import type { PackageState } from "../package/package.ts";
import { child, type XmlElement } from "../xml/tree.ts";
import { holdsBoundControls } from "./bound-controls.ts";
import { isAll } from "./moved-ranges.ts";

/**
 * Whether only text has changed that no field or bound control has or repeats. Then all numbers are as they were,
 * and a key in a long document costs a fraction.
 */
export function isPlainTyping(before: PackageState, after: PackageState): boolean {
  const [old, now] = [storyPartsOf(before), storyPartsOf(after)];
  const isStory = new Set(now.map(({ name }) => name.toLowerCase()));
  return (
    before.parts.size === after.parts.size &&
    [...after.parts].every(
      ([name, part]) => isStory.has(name) || before.parts.get(name) === part,
    ) &&
    old.length === now.length &&
    old.every(({ root }, index) => differsInTyping(root, now[index]!.root))
  );
}

function differsInTyping(old: XmlElement, now: XmlElement): boolean {
  if (old === now) return true;
  if (old.key !== now.key || old.children.length === 0) return false;
  if (now.name === "w:p")
    return (
      child(old, "w:pPr") === child(now, "w:pPr") &&
      !concernsFields(old) &&
      !concernsFields(now) &&
      !holdsBoundControls(old) &&
      // A clause may have come to a new place.
      isAll(old, insertionOf) === isAll(now, insertionOf)
    );
  return (
    old.children.length === now.children.length &&
    old.children.every((node, index) => {
      const other = now.children[index]!;
      if (node === other) return true;
      return typeof node !== "string" && typeof other !== "string" && differsInTyping(node, other);
    })
  );
}
