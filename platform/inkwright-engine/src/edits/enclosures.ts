import { textBoxesOf } from "../model/drawings.ts";
import { isDeletionMark, isInsertionMark } from "../model/pieces.ts";
import { switchOf } from "../model/properties.ts";
import {
  characterDataOf,
  child,
  copyOf,
  descendants,
  mapChildren,
  withAttributes,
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
  if (changed.name === "w:sdt" && liveText(old) !== liveText(changed)) return withValue(changed);
  return changed.name === "mc:AlternateContent" ? withBothCopiesAlike(changed) : changed;
}

/** Whether a content control shows its prompt in place of a value. */
export function showsPlaceholder(wrapper: XmlElement): boolean {
  return switchOf(promptFlagOf(wrapper)) === true;
}

/**
 * Brings a control's prompt up to date after changes of its text were accepted or rejected: a value
 * that was accepted replaces the prompt, which returns once all was rejected.
 */
export function withDecidedPrompt(control: XmlElement, accepts: boolean): XmlElement {
  if (accepts) return withPrompt(control, "gone");
  return hasTrackedText(control) ? control : withPrompt(control, "shown");
}

/**
 * Sets whether a control's text is its prompt, if it ever was. While the text is a proposal, the flag
 * stays, but switched off.
 */
function withPrompt(control: XmlElement, prompt: "shown" | "suspended" | "gone"): XmlElement {
  const flag = promptFlagOf(control);
  if (!flag) return control;
  const changed = {
    shown: withAttributes(flag, { "w:val": undefined }),
    suspended: withAttributes(flag, { "w:val": "0" }),
    gone: [],
  }[prompt];
  return mapChildren(control, (each) =>
    each.name === "w:sdtPr" ? mapChildren(each, (own) => (own === flag ? changed : own)) : each,
  );
}

function promptFlagOf(control: XmlElement): XmlElement | undefined {
  return child(child(control, "w:sdtPr"), "w:showingPlcHdr");
}

function hasTrackedText(control: XmlElement): boolean {
  return descendants(control, (each) => isInsertionMark(each) || isDeletionMark(each)).length > 0;
}

/**
 * Brings a control up to date with a new value. Otherwise a word processor would take that for the
 * prompt, or replace it with the value that the control is bound to.
 */
function withValue(control: XmlElement): XmlElement {
  const unbound = mapChildren(control, (each) =>
    each.name === "w:sdtPr" ? without(each, "w:dataBinding", "w15:dataBinding") : each,
  );
  if (!showsPlaceholder(unbound)) return unbound;
  return withPrompt(unbound, hasTrackedText(unbound) ? "suspended" : "gone");
}

function liveText(parent: XmlElement): string {
  return descendants(parent, ({ name }) => name === "w:t")
    .map(characterDataOf)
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
