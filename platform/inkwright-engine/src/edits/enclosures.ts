import { textBoxesOf } from "../model/drawings.ts";
import {
  child,
  copyOf,
  descendants,
  mapChildren,
  textOf,
  withChildren,
  without,
  type XmlElement,
} from "../xml/tree.ts";

/**
 * Brings an element up to date with a change of its content. Every edit passes each element on its
 * way to the root through this.
 */
export function afterContentChange(old: XmlElement, changed: XmlElement): XmlElement {
  if (changed === old) return old;
  if (changed.name === "w:sdt" && liveText(old) !== liveText(changed)) return unbound(changed);
  return changed.name === "mc:AlternateContent" ? withBothCopiesAlike(changed) : changed;
}

/** Whether a content control shows its prompt in place of a value. */
export function showsPlaceholder(wrapper: XmlElement): boolean {
  return child(child(wrapper, "w:sdtPr"), "w:showingPlcHdr") !== undefined;
}

/**
 * Removes a content control's data binding and placeholder flag. Otherwise a word processor would
 * replace the new text with the bound value or the prompt.
 */
function unbound(control: XmlElement): XmlElement {
  return mapChildren(control, (each) =>
    each.name === "w:sdtPr"
      ? without(each, "w:showingPlcHdr", "w:dataBinding", "w15:dataBinding")
      : each,
  );
}

function liveText(parent: XmlElement): string {
  return descendants(parent, ({ name }) => name === "w:t")
    .map(textOf)
    .join("");
}

/** A text box is stored twice; the copy that was edited replaces the other. */
function withBothCopiesAlike(object: XmlElement): XmlElement {
  if (!child(object, "mc:Choice")) return object;
  const boxes = textBoxesOf(object);
  const mirror = (each: XmlElement): XmlElement =>
    each.name === "w:txbxContent"
      ? withChildren(each, copyOf(boxes.shift() ?? each).children)
      : mapChildren(each, mirror);
  return mapChildren(object, (each) => (each.name === "mc:Fallback" ? mirror(each) : each));
}
