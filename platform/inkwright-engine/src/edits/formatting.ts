import { type Formatting, formattingOf, HIGHLIGHT_COLORS } from "../model/formatting.ts";
import {
  deletionOf,
  insertionOf,
  isLink,
  type Leaf,
  type Piece,
  type TextRange,
} from "../model/pieces.ts";
import {
  updateMark,
  updateProperties,
  valued,
  withProperty,
  withPropertyAttributes,
} from "../model/properties.ts";
import {
  child,
  element,
  elementsOf,
  isSameXml,
  mapChildren,
  without,
  type XmlElement,
} from "../xml/tree.ts";
import { type Editing, isOwnMark, withRecordedChange } from "./editing.ts";
import { showsPlaceholder } from "./enclosures.ts";
import { leavesCutAt, offsetsOf, withLeaves } from "./leaves.ts";

/** Makes new properties of old ones; returns the same element when there is nothing to change. */
export type PropertiesChange = (properties: XmlElement) => XmlElement;

type Writer<Value> = (properties: XmlElement, value: Value) => XmlElement;

const switchWriter =
  (...names: string[]): Writer<boolean | null> =>
  (properties, value) =>
    names.reduce(
      (result, name) =>
        withProperty(result, name, value === null ? null : value ? element(name) : valued(name, 0)),
      properties,
    );

const WRITERS: { [Key in keyof Formatting]: Writer<Formatting[Key]> } = {
  bold: switchWriter("w:b", "w:bCs"),
  italic: switchWriter("w:i", "w:iCs"),
  strikeout: switchWriter("w:strike"),
  underline: (properties, value) =>
    withValue(properties, "w:u", value === null ? null : value ? "single" : "none"),
  font: (properties, value) =>
    withPropertyAttributes(properties, "w:rFonts", {
      "w:ascii": value ?? undefined,
      "w:hAnsi": value ?? undefined,
      "w:cs": value ?? undefined,
      "w:asciiTheme": undefined,
      "w:hAnsiTheme": undefined,
      "w:cstheme": undefined,
    }),
  fontSize(properties, value) {
    check(
      value === null || (value >= 1 && value <= 1638),
      "a font size is 1 to 1638 points",
      value,
    );
    const halfPoints = value && Math.round(value * 2);
    return withValue(withValue(properties, "w:sz", halfPoints), "w:szCs", halfPoints);
  },
  color(properties, value) {
    check(
      value === null || /^(none|#[\da-f]{6})$/i.test(value),
      'a colour is "#RRGGBB" or "none"',
      value,
    );
    return withValue(
      properties,
      "w:color",
      value === "none" ? "auto" : (value?.slice(1).toUpperCase() ?? null),
    );
  },
  highlight(properties, value) {
    const names = [...Object.keys(HIGHLIGHT_COLORS), "none"];
    check(
      value === null || names.includes(value),
      `a highlight is one of ${names.join(", ")}`,
      value,
    );
    return withValue(properties, "w:highlight", value);
  },
  verticalAlign(properties, value) {
    const names = ["superscript", "subscript", "baseline"];
    check(
      value === null || names.includes(value),
      `verticalAlign is one of ${names.join(", ")}`,
      value,
    );
    return withValue(withProperty(properties, "w:position", null), "w:vertAlign", value);
  },
};

/** What a tracked change adds to the properties of a run or a paragraph's mark. */
const REVISION_PROPERTIES = ["w:ins", "w:del", "w:moveFrom", "w:moveTo", "w:rPrChange"];

/** What hides text. */
export const HIDING_PROPERTIES = ["w:vanish", "w:specVanish"];

/** Properties that clearing the formatting leaves, because they don't affect the look. */
const NOT_FORMATTING = new Set([...REVISION_PROPERTIES, "w:lang", "w:noProof", "w:rtl", "w:cs"]);

/** The change that applies a formatting record: `null` removes, and an equal value changes nothing. */
export function formattingChange(formatting: Partial<Formatting>): PropertiesChange {
  const keys = Object.keys(formatting).filter(
    (key) => formatting[key as keyof Formatting] !== undefined,
  );
  for (const key of keys)
    check(Object.hasOwn(WRITERS, key), `its keys are ${Object.keys(WRITERS).join(", ")}`, key);
  return (properties) => {
    const current = formattingOf(properties);
    return (keys as (keyof Formatting)[])
      .filter((key) => formatting[key] !== current[key])
      .reduce(
        (result, key) => (WRITERS[key] as Writer<unknown>)(result, formatting[key] ?? null),
        properties,
      );
  };
}

/** Removes all direct formatting and the character style. */
export const clearFormatting: PropertiesChange = (properties) =>
  mapChildren(properties, (each) => (NOT_FORMATTING.has(each.name) ? each : []));

/** Changes the run properties of a range. Deleted text is left as it is. */
export function formatRange(
  paragraph: XmlElement,
  range: TextRange,
  change: PropertiesChange,
  editing: Editing,
): XmlElement {
  const leaves = leavesCutAt(paragraph, range.begin, range.end);
  const offsets = offsetsOf(leaves);
  const changedRuns = new Map<XmlElement, XmlElement>();
  const formatted = leaves.map((leaf, index): Leaf => {
    const isInside =
      leaf.text !== "" && offsets[index]! >= range.begin && offsets[index + 1]! <= range.end;
    if (!isInside || !leaf.run || deletionOf(leaf)) return leaf;
    const isOwn = isOwnMark(insertionOf(leaf), "w:ins", editing);
    const run =
      changedRuns.get(leaf.run) ??
      updateProperties(leaf.run, "w:rPr", recorded(change, isOwn, editing));
    changedRuns.set(leaf.run, run);
    return { ...leaf, run };
  });
  const isChanged = [...changedRuns].some(([old, changed]) => old !== changed);
  return isChanged ? withLeaves(paragraph, formatted, editing) : paragraph;
}

/** Changes the run properties of a paragraph's mark, which an empty paragraph and a list label show. */
export function formatMark(
  paragraph: XmlElement,
  change: PropertiesChange,
  editing: Editing,
): XmlElement {
  return updateMark(paragraph, recorded(change, hasOwnMark(paragraph, editing), editing));
}

/**
 * Formats the mark of an empty paragraph like the last of these pieces of text, so that what is typed
 * there looks like it.
 */
export function withMarkLike(
  paragraph: XmlElement,
  pieces: readonly Piece[],
  editing: Editing,
): XmlElement {
  const look = lookOfText(pieces);
  if (!look) return paragraph;
  return formatMark(
    paragraph,
    (old) => {
      const marks = mapChildren(old, (each) =>
        REVISION_PROPERTIES.includes(each.name) ? each : [],
      );
      const changed = withMissing(marks, look);
      return isSameXml(old, changed) ? old : changed;
    },
    editing,
  );
}

/** The run properties that text after these pieces takes over; nothing if none of them is text. */
export function lookOfText(pieces: readonly Piece[]): XmlElement[] | undefined {
  const last = pieces.findLast(({ type }) => type === "text" || type === "tab");
  const look = last && visibleLook(child(last.run, "w:rPr"));
  const hasPassingStyle = last?.wrappers.some((each) => isLink(each) || showsPlaceholder(each));
  return hasPassingStyle ? look?.filter(({ name }) => name !== "w:rStyle") : look;
}

/** The run properties that new text can take over: nobody means to type hidden text. */
export function visibleLook(properties: XmlElement | undefined): XmlElement[] {
  return elementsOf(without(untrackedProperties(properties), ...HIDING_PROPERTIES));
}

/** Run properties without the marks of tracked changes. */
export function untrackedProperties(properties: XmlElement | undefined): XmlElement {
  return without(properties ?? element("w:rPr"), ...REVISION_PROPERTIES);
}

/** Changes a paragraph's properties. */
export function formatParagraph(
  paragraph: XmlElement,
  change: PropertiesChange,
  editing: Editing,
): XmlElement {
  return updateProperties(
    paragraph,
    "w:pPr",
    recorded(change, hasOwnMark(paragraph, editing), editing),
  );
}

/** Whether the paragraph's mark is a tracked insertion of the author who is editing. */
export function hasOwnMark(paragraph: XmlElement, editing: Editing): boolean {
  return isOwnMark(child(child(child(paragraph, "w:pPr"), "w:rPr"), "w:ins"), "w:ins", editing);
}

/** Sets a property that has only a value; `null` removes it. */
export function withValue(
  properties: XmlElement,
  name: string,
  value: string | number | null,
): XmlElement {
  return withProperty(properties, name, value === null ? null : valued(name, value));
}

/** Adds those of the properties that are not set yet. */
export function withMissing(properties: XmlElement, added: readonly XmlElement[]): XmlElement {
  return added.reduce(
    (result, each) => (child(result, each.name) ? result : withProperty(result, each.name, each)),
    properties,
  );
}

/**
 * Formatting inside the author's own insertion is not recorded, because rejecting the insertion
 * removes it too.
 */
function recorded(
  change: PropertiesChange,
  isOwnInsertion: boolean,
  editing: Editing,
): PropertiesChange {
  return isOwnInsertion ? change : (old) => withRecordedChange(old, change(old), editing);
}

function check(isValid: boolean, rule: string, value: unknown): void {
  if (!isValid) throw new Error(`Formatting can't take ${JSON.stringify(value)}: ${rule}.`);
}
