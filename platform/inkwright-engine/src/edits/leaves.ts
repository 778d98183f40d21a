import { type ComputedField, outerWrappers } from "../model/computed-fields.ts";
import {
  indivisibleKindOf,
  isDeletionMark,
  isInsertionMark,
  type Leaf,
  OWN_PROPERTIES,
  type Piece,
  piecesOf,
} from "../model/pieces.ts";
import { updateProperties } from "../model/properties.ts";
import { originsOf, originsWithin, withOrigins } from "../xml/origins.ts";
import { withoutForbidden } from "../xml/serialize.ts";
import {
  characterDataOf,
  child,
  childrenNamed,
  element,
  elementsOf,
  mapChildren,
  withChildren,
  type XmlElement,
} from "../xml/tree.ts";
import type { Editing } from "./editing.ts";
import { afterContentChange } from "./enclosures.ts";

const PRESERVE_SPACE = { "xml:space": "preserve" };

/** The names of text elements inside a tracked deletion, by their names outside one. */
const DELETED_NAMES = new Map([
  ["w:t", "w:delText"],
  ["w:instrText", "w:delInstrText"],
]);
const LIVE_NAMES = new Map([...DELETED_NAMES].map(([live, deleted]) => [deleted, live]));

/** What a new leaf consists of, before it is given its run and wrappers. */
export type Content = Pick<Leaf, "element" | "type" | "text">;

/** A field among the pieces of a paragraph. */
export interface FieldPlace {
  readonly field: Pick<ComputedField, "key" | "first" | "last">;
  readonly paragraph: XmlElement;
}

/** What stays of the text of an emptied content control, so that the control and its formatting do. */
export const NO_TEXT: Content = { element: textElement(""), type: "text", text: "" };

/** Whether a leaf of a content control is only a place for text, as other programs leave it, too. */
export function isEmptied({ element, text, wrappers }: Leaf): boolean {
  const isPlace = text === "" && (element.name === "w:t" || element.name === "w:r");
  return isPlace && wrappers.some(({ name }) => name === "w:sdt");
}

/** Whether a leaf only marks a place between runs, such as the start of a bookmark or of a misspelt word. */
export function isBetweenRuns({ run, text, element }: Leaf): boolean {
  return !run && text === "" && element.name !== "w:r";
}

/** The start or end of a bookmark or comment, as it stands between runs. */
export function markerLeaf(marker: XmlElement): Leaf {
  return { element: marker, run: null, wrappers: [], type: null, text: "" };
}

/** Whether a content control that has these leaves has no text, but a place for it. */
export function isPlaceForText(leaves: readonly Leaf[]): boolean {
  return leaves.some(isEmptied) && leaves.every((leaf) => isEmptied(leaf) || isBetweenRuns(leaf));
}

/** Text as the content of a run. Tabs and line ends become elements, forbidden characters are dropped. */
export function contentOfText(text: string): Content[] {
  const parts = withoutForbidden(text)
    .replace(/\r\n?/g, "\n")
    .split(/([\t\n])/)
    .filter(Boolean);
  return parts.map((part) => {
    if (part === "\t") return { element: element("w:tab"), type: "tab", text: part };
    if (part === "\n") return { element: element("w:br"), type: "line-break", text: part };
    return { element: textElement(part), type: "text", text: part };
  });
}

/**
 * The leaves of a paragraph, with text cut so that each of the ascending offsets lies between two
 * leaves. Throws for an offset inside text that can't be cut.
 */
export function leavesCutAt(paragraph: XmlElement, ...offsets: number[]): Leaf[] {
  const leaves: Leaf[] = [];
  for (const piece of piecesOf(paragraph)) {
    const cuts = offsets.filter((offset) => piece.begin < offset && offset < piece.end);
    if (cuts.length === 0) leaves.push(piece);
    else leaves.push(...partsOf(piece, cuts));
  }
  return leaves;
}

/** The parts of a piece of text between these ascending offsets, which lie within it. */
export function partsOf(piece: Piece, cuts: readonly number[]): Leaf[] {
  const indivisible = indivisibleKindOf(piece);
  if (indivisible) throw new Error(`${indivisible} can only be changed as a whole.`);
  const run = piece.run ?? element("w:r");
  const origins = originsOf(piece.element, piece.text);
  const edges = [...new Set([piece.begin, ...cuts, piece.end])];
  return edges.slice(1).map((edge, index) => {
    const [begin, end] = [edges[index]! - piece.begin, edge - piece.begin];
    const text = piece.text.slice(begin, end);
    return {
      element: withOrigins(textElement(text), originsWithin(origins, begin, end)),
      run,
      wrappers: piece.wrappers,
      type: "text",
      text,
    };
  });
}

/** The leaves with new texts in place of some, which look as those begin. */
export function withTexts(
  leaves: readonly Leaf[],
  changes: readonly (readonly [old: readonly Leaf[], text: string])[],
): Leaf[] {
  const replaced = new Map<Leaf, Leaf[]>();
  for (const [[first, ...others], text] of changes) {
    if (!first) continue;
    const { run, wrappers } = first;
    const written = contentOfText(text).map((content) => ({ ...content, run, wrappers }));
    replaced.set(first, written);
    for (const other of others) replaced.set(other, []);
  }
  return leaves.flatMap((leaf) => replaced.get(leaf) ?? leaf);
}

/** The leaves of a field with this code and result. Its characters stand in these wrappers, and look like this run. */
export function leavesAsField(
  result: readonly Leaf[],
  code: string,
  { run, wrappers }: Pick<Leaf, "run" | "wrappers">,
): Leaf[] {
  const unseen = (part: XmlElement): Leaf => ({
    element: part,
    run: element("w:r", undefined, childrenNamed(run ?? undefined, "w:rPr")),
    wrappers,
    type: null,
    text: "",
  });
  const character = (type: string) => unseen(element("w:fldChar", { "w:fldCharType": type }));
  const instruction = unseen(element("w:instrText", PRESERVE_SPACE, [code]));
  return [character("begin"), instruction, character("separate"), ...result, character("end")];
}

/** The offset at which each leaf begins, and last the length of the text. */
export function offsetsOf(leaves: readonly Leaf[]): number[] {
  const offsets = [0];
  for (const { text } of leaves) offsets.push(offsets.at(-1)! + text.length);
  return offsets;
}

/** The paragraph with these leaves as its content. */
export function withLeaves(
  paragraph: XmlElement,
  leaves: readonly Leaf[],
  editing: Editing,
): XmlElement {
  return paragraphBuilder(editing)(paragraph, leaves);
}

/**
 * Returns a function that gives a paragraph new content. Neighbouring leaves share the runs and
 * wrappers that they have in common. A wrapper that recurs after a gap, in any paragraph built by
 * the same function, is copied and its revision gets a new id.
 */
export function paragraphBuilder(
  editing: Editing,
): (paragraph: XmlElement, leaves: readonly Leaf[]) => XmlElement {
  const used = new Set<number>();

  function claim(shell: XmlElement): XmlElement {
    if (used.has(shell.key)) return repeated(shell, editing);
    used.add(shell.key);
    return shell;
  }

  function build(leaves: readonly Leaf[], depth: number): XmlElement[] {
    const built: XmlElement[] = [];
    for (let start = 0, end = 1; start < leaves.length; start = end++) {
      const first = leaves[start]!;
      const wrapper = first.wrappers[depth];
      const isWithFirst = (leaf: Leaf) =>
        leaf.wrappers[depth] === wrapper && (wrapper || (first.run && leaf.run === first.run));
      while (end < leaves.length && isWithFirst(leaves[end]!)) end++;
      const group = leaves.slice(start, end);
      if (wrapper) built.push(filled(claim(wrapper), build(group, depth + 1)));
      else built.push(first.run ? filled(claim(first.run), runContent(group)) : first.element);
    }
    return built;
  }

  return (paragraph, leaves) => filled(paragraph, build(leaves, 0));
}

/** A text or field-code element under the name that it needs inside or outside a tracked deletion. */
export function namedForDeletion(content: XmlElement, isDeleted: boolean): XmlElement {
  const name = (isDeleted ? DELETED_NAMES : LIVE_NAMES).get(content.name);
  if (!name) return content;
  const renamed = element(name, content.attributes, content.children);
  return withOrigins(renamed, originsOf(content, characterDataOf(content)));
}

/** A copy of a revision mark that is a revision of its own. */
export function renumbered(mark: XmlElement, editing: Editing): XmlElement {
  return element(mark.name, { ...mark.attributes, "w:id": editing.newId() }, mark.children);
}

function textElement(text: string): XmlElement {
  return element("w:t", PRESERVE_SPACE, [text]);
}

function repeated(shell: XmlElement, editing: Editing): XmlElement {
  if (isInsertionMark(shell) || isDeletionMark(shell)) return renumbered(shell, editing);
  return updateProperties(
    element(shell.name, shell.attributes, shell.children),
    "w:rPr",
    (properties) =>
      mapChildren(properties, (each) =>
        each.name === "w:rPrChange" ? renumbered(each, editing) : each,
      ),
  );
}

function filled(shell: XmlElement, content: readonly XmlElement[]): XmlElement {
  const holder = shell.name === "w:sdt" ? child(shell, "w:sdtContent")! : shell;
  const old = elementsOf(holder);
  const children = [...old.filter(({ name }) => OWN_PROPERTIES.has(name)), ...content];
  if (children.length === old.length && children.every((each, index) => each === old[index]))
    return shell;
  const changed = withChildren(holder, children);
  if (holder === shell) return changed;
  return afterContentChange(
    shell,
    mapChildren(shell, (each) => (each === holder ? changed : each)),
  );
}

function runContent(leaves: readonly Leaf[]): XmlElement[] {
  const content: XmlElement[] = [];
  let texts: XmlElement[] = [];
  const endText = () => {
    if (texts.length > 0) content.push(joined(texts));
    texts = [];
  };
  for (const { element: next } of leaves) {
    if (isText(next)) texts.push(next);
    else {
      endText();
      content.push(next);
    }
  }
  endText();
  const isDeleted = leaves[0]!.wrappers.some(({ name }) => name === "w:del");
  return content.map((each) => namedForDeletion(each, isDeleted));
}

function joined(texts: readonly XmlElement[]): XmlElement {
  if (texts.length === 1) return texts[0]!;
  const origins = texts.flatMap((each) => originsOf(each, characterDataOf(each)));
  return withOrigins(textElement(texts.map(characterDataOf).join("")), origins);
}

function isText({ name }: XmlElement): boolean {
  return name === "w:t" || name === "w:delText";
}

/**
 * The leaves of a field in these wrappers. A simple field becomes one with characters, because only such a one
 * can be marked as deleted.
 */
export function leavesOfField(
  { field, paragraph }: FieldPlace,
  wrappers: readonly XmlElement[],
): Leaf[] {
  const pieces = piecesOf(paragraph).slice(field.first, field.last + 1);
  const simple = pieces[0]!.wrappers.find((each) => each.key === field.key);
  const depth = outerWrappers(pieces[0]!, field.key).length + (simple ? 1 : 0);
  const leaves = pieces.map(
    (piece): Leaf => ({
      ...piece,
      wrappers: [...wrappers, ...piece.wrappers.slice(depth)],
    }),
  );
  if (!simple) return leaves;
  const place = { run: pieces[0]!.run, wrappers };
  const [begin, ...rest] = leavesAsField(leaves, simple.attributes["w:instr"] ?? "", place);
  return [{ ...begin!, element: { ...begin!.element, key: simple.key } }, ...rest];
}
