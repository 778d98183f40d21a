import { relatedXml, storyPartsOf } from "../model/parts.ts";
import { withProperty } from "../model/properties.ts";
import { revisionsOf } from "../model/revisions.ts";
import { styleSheetOf } from "../model/styles.ts";
import { timeToState } from "../model/times.ts";
import type { PackageState } from "../package/package.ts";
import {
  cached,
  child,
  element,
  elementsOf,
  isSameXml,
  withChildren,
  without,
  type XmlElement,
} from "../xml/tree.ts";

/** The context that every edit needs beside its arguments. */
export interface Editing {
  /** The author under whom changes are tracked, or `null` to make them outright. */
  readonly author: string | null;
  /** The time of the edit, as the file states it. */
  readonly date: string;
  /** Whether hidden text is seen by whoever edits, who may then mean to change it. */
  readonly seesHiddenText: boolean;
  /** The style of the prompts in content controls, which nothing else is to look like. */
  readonly promptStyle: string | undefined;
  /** The bound content controls that are being written in. Others don't take in what is added at their edges. */
  readonly openControls?: ReadonlySet<number> | undefined;
  /** Returns an id greater than any in the package. */
  newId(): string;
}

/** The format holds ids as signed 32-bit numbers. Ids that leave no room above them are ignored. */
const ID_CEILING = 2 ** 31 - 2 ** 20;

/** Children of a property element that are not among the properties that a change records. */
const UNRECORDED: Record<string, string[]> = {
  "w:rPr": ["w:ins", "w:del", "w:moveFrom", "w:moveTo"],
  "w:pPr": ["w:rPr", "w:sectPr"],
  "w:trPr": ["w:ins", "w:del"],
  "w:tcPr": ["w:cellIns", "w:cellDel", "w:cellMerge"],
  "w:sectPr": ["w:headerReference", "w:footerReference"],
};

/** Starts a series of edits on this state. */
export function beginEditing(
  state: PackageState,
  author: string | null,
  seesHiddenText = true,
): Editing {
  let lastId: number | undefined;
  return {
    author,
    date: timeToState(),
    seesHiddenText,
    promptStyle: styleSheetOf(state).find("character", "Placeholder Text")?.id,
    newId() {
      lastId = (lastId ?? highestIdOf(state)) + 1;
      return String(lastId);
    },
  };
}

/** Makes the element that records a tracked change, such as `w:ins`. */
export function revisionMark(
  name: string,
  editing: Editing,
  children: XmlElement[] = [],
): XmlElement {
  const attributes = {
    "w:id": editing.newId(),
    "w:author": editing.author ?? "",
    "w:date": editing.date,
  };
  return element(name, attributes, children);
}

/** Whether this is a mark of that name by the author who is editing. */
export function isOwnMark(
  mark: XmlElement | undefined,
  name: string,
  { author }: Editing,
): boolean {
  return mark?.name === name && mark.attributes["w:author"] === author;
}

/**
 * A new mark reuses the date of an adjacent mark by the same author, so that both form one
 * revision.
 */
export function markLike(
  name: string,
  editing: Editing,
  beside: XmlElement | undefined,
): XmlElement {
  const date = isOwnMark(beside, name, editing) ? beside?.attributes["w:date"] : undefined;
  return revisionMark(name, { ...editing, date: date ?? editing.date });
}

/**
 * Returns `changed`, with a record of the `old` properties when changes are tracked. An existing
 * record is kept, except that the author's own is removed when the properties match it again.
 */
export function withRecordedChange(
  old: XmlElement,
  changed: XmlElement,
  editing: Editing,
): XmlElement {
  if (editing.author === null || changed === old) return changed;
  const name = `${old.name}Change`;
  const record = child(old, name);
  if (!record) return withProperty(changed, name, revisionMark(name, editing, [recordedPart(old)]));
  const isUndone =
    isOwnMark(record, name, editing) && isSameXml(child(record, old.name), recordedPart(changed));
  return isUndone ? without(changed, name) : changed;
}

/** The properties as they were before the change that `record` holds. */
export function restoredProperties(properties: XmlElement, record: XmlElement): XmlElement {
  const unrecorded = UNRECORDED[properties.name] ?? [];
  const kept = elementsOf(properties).filter(({ name }) => unrecorded.includes(name));
  const old = elementsOf(child(record, properties.name)).filter(
    ({ name }) => !unrecorded.includes(name),
  );
  const keptFirst = properties.name === "w:rPr" || properties.name === "w:sectPr";
  return withChildren(properties, keptFirst ? [...kept, ...old] : [...old, ...kept]);
}

function recordedPart(properties: XmlElement): XmlElement {
  const { name, attributes } = properties;
  return element(
    name,
    attributes,
    elementsOf(without(properties, `${name}Change`, ...(UNRECORDED[name] ?? []))),
  );
}

function highestIdOf(state: PackageState): number {
  const roots = [...storyPartsOf(state).map(({ root }) => root), relatedXml(state, "comments")];
  const inMarkup = Math.max(...roots.map((root) => (root ? highestIdIn(root) : 0)));
  return revisionsOf(state).reduce((highest, { id }) => higher(highest, id), inMarkup);
}

function higher(highest: number, id: string | undefined): number {
  const number = Number(id);
  return number > highest && number < ID_CEILING ? number : highest;
}

const highestIdInBlock = cached(highestIdIn);

function highestIdIn({ attributes, children }: XmlElement): number {
  let highest = higher(0, attributes["w:id"]);
  for (const node of children) {
    if (typeof node === "string") continue;
    highest = Math.max(highest, node.name === "w:p" ? highestIdInBlock(node) : highestIdIn(node));
  }
  return highest;
}
