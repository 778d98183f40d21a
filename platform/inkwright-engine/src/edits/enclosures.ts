import { textBoxesOf } from "../model/drawings.ts";
import { isDeletionMark, isInsertionMark } from "../model/pieces.ts";
import { propertyValue, switchOf } from "../model/properties.ts";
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
  if (changed.name === "w:sdt" && liveText(old) !== liveText(changed))
    return withValue(old, withOwnTick(changed));
  return changed.name === "mc:AlternateContent" ? withBothCopiesAlike(changed) : changed;
}

/** Whether a content control shows its prompt in place of a value. */
export function showsPlaceholder(wrapper: XmlElement): boolean {
  return switchOf(promptFlagOf(wrapper)) === true;
}

/** What binds a content control to a stored value. */
export function bindingOf(wrapper: XmlElement): XmlElement | undefined {
  return wrapper.name === "w:sdt" ? child(child(wrapper, "w:sdtPr"), "w:dataBinding") : undefined;
}

const VALUE_KINDS = ["w14:checkbox", "w:text", "w:date", "w:dropDownList", "w:comboBox"];

/** Whether a wrapper is a content control that holds a plain value, such as a date or a tick. */
export function holdsValue(wrapper: XmlElement): boolean {
  const properties = wrapper.name === "w:sdt" ? child(wrapper, "w:sdtPr") : undefined;
  return VALUE_KINDS.some((kind) => child(properties, kind));
}

/**
 * Brings a control's prompt up to date after changes of its text were accepted or rejected: a value
 * that was accepted replaces the prompt, which returns once all was rejected.
 */
export function withDecidedPrompt(
  old: XmlElement,
  control: XmlElement,
  accepts: boolean,
): XmlElement {
  if (accepts) return withoutPrompt(old, control);
  return hasTrackedText(control) ? control : withPrompt(control, "shown");
}

/** Ends a control's prompt, if it has one. Words of it that are also in the value no longer look like a prompt. */
function withoutPrompt(old: XmlElement, control: XmlElement): XmlElement {
  if (!promptFlagOf(control)) return control;
  const styleOf = (run: XmlElement) => propertyValue(child(run, "w:rPr"), "w:rStyle");
  const own = descendants(old, (each) => isInsertionMark(each) || each.name === "w:r")
    .filter(({ name }) => name === "w:r")
    .map(styleOf);
  const plain = (each: XmlElement): XmlElement => {
    if (each.name !== "w:r") return mapChildren(each, plain);
    if (!own.includes(styleOf(each))) return each;
    return mapChildren(each, (part) => (part.name === "w:rPr" ? without(part, "w:rStyle") : part));
  };
  return plain(withPrompt(control, "gone"));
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
function withValue(old: XmlElement, control: XmlElement): XmlElement {
  const unbound = mapChildren(control, (each) =>
    each.name === "w:sdtPr" ? without(each, "w:dataBinding", "w15:dataBinding") : each,
  );
  if (!showsPlaceholder(unbound)) return unbound;
  return hasTrackedText(unbound) ? withPrompt(unbound, "suspended") : withoutPrompt(old, unbound);
}

/** A box to tick is stored twice: as its sign, and as a state, by which other programs know it. */
function withOwnTick(control: XmlElement): XmlElement {
  const sign = liveText(control);
  if (!/^[☐☑☒]$/.test(sign)) return control;
  const value = sign === "☐" ? "0" : "1";
  const ticked = (each: XmlElement): XmlElement =>
    each.name === "w14:checked"
      ? withAttributes(each, { "w14:val": value })
      : mapChildren(each, ticked);
  return mapChildren(control, (each) => (each.name === "w:sdtPr" ? ticked(each) : each));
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
