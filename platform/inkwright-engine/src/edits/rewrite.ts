import { storyPartsOf } from "../model/parts.ts";
import { mustLocate } from "../model/stories.ts";
import { type PackageState, withPartXml } from "../package/package.ts";
import { mapChildren, type XmlElement } from "../xml/tree.ts";
import { afterContentChange } from "./enclosures.ts";

/** One element, or any number of them in the place of one. */
export type Replacement = XmlElement | readonly XmlElement[];

/** Replaces elements of any story by key, in one pass. Keys that are no longer there are ignored. */
export function replaceElements(
  state: PackageState,
  replacements: ReadonlyMap<number, Replacement>,
): PackageState {
  const pending = new Map(replacements);
  let result = state;
  // Only text boxes lie inside paragraphs, so the first, much faster pass stays out of those.
  for (const intoParagraphs of [false, true]) {
    const visit = (current: XmlElement): Replacement => {
      if (pending.size === 0) return current;
      const replacement = pending.get(current.key);
      if (replacement) pending.delete(current.key);
      return (
        replacement ??
        (current.name === "w:p" && !intoParagraphs ? current : visitChildren(current))
      );
    };
    const visitChildren = (parent: XmlElement) =>
      afterContentChange(parent, mapChildren(parent, visit));
    for (const { name, root } of storyPartsOf(result)) {
      result = withPartXml(result, name, visit(root) as XmlElement);
    }
  }
  return result;
}

/** Replaces one element by what `change` makes of it. Throws when the element is gone. */
export function updateElement(
  state: PackageState,
  key: number,
  change: (current: XmlElement) => Replacement,
): PackageState {
  const { element } = mustLocate(state, key);
  const replacement = change(element);
  return replacement === element ? state : replaceElements(state, new Map([[key, replacement]]));
}

/** Applies `change` to every element under `parent`, the innermost first. */
export function transformed(
  parent: XmlElement,
  change: (current: XmlElement) => Replacement,
): XmlElement {
  return afterContentChange(
    parent,
    mapChildren(parent, (each) => change(transformed(each, change))),
  );
}
