import { BLOCK_WRAPPERS, blocksOf, isBlock, sectionOf } from "../model/blocks.ts";
import { piecesOf, plainTextOf } from "../model/pieces.ts";
import {
  child,
  element,
  elementsOf,
  mapChildren,
  withAppended,
  withChildren,
  without,
  type XmlElement,
} from "../xml/tree.ts";
import { isMarker } from "./deletions.ts";
import { afterContentChange } from "./enclosures.ts";
import { isPlaceForText } from "./leaves.ts";

/** Containers that must end in a paragraph. */
const STORY_CONTAINERS = new Set([
  "w:body",
  "w:tc",
  "w:hdr",
  "w:ftr",
  "w:footnote",
  "w:endnote",
  "w:txbxContent",
  "w:comment",
]);

/**
 * Removes the marks of the paragraphs with these keys among the blocks of a container. A
 * paragraph's text joins the next paragraph and takes its properties. With no next paragraph an
 * empty one is dropped, unless the container needs it at its end or it separates two tables. Where a section ends
 * with such a mark, the next one keeps the headers and footers that it had from there.
 */
export function withoutMarks(container: XmlElement, keys: ReadonlySet<number>): XmlElement {
  const blocks = blocksOf(container);
  if (!blocks.some(({ key }) => keys.has(key))) return container;
  /** The last block that stays, in reading order. */
  let previous: XmlElement | undefined;
  let position = 0;
  /** The headers and footers of sections that have lost their ends. */
  let inherited: readonly XmlElement[] = [];

  function isNeeded(): boolean {
    const next = blocks[position];
    return next ? next.name === "w:tbl" && previous?.name === "w:tbl" : previous?.name !== "w:p";
  }

  function visit(parent: XmlElement): XmlElement {
    const siblings = elementsOf(parent);
    const children: XmlElement[] = [];
    let carried: XmlElement | undefined;
    for (const [index, sibling] of siblings.entries()) {
      if (BLOCK_WRAPPERS.has(sibling.name)) {
        children.push(...unlessEmptied(sibling, afterContentChange(sibling, visit(sibling))));
      } else if (!isBlock(sibling)) {
        // A marker before the next paragraph stays there, unless what joins that comes before it.
        if (carried && !isBare(carried)) carried = withAppended(carried, sibling);
        else children.push(withMargins(sibling, inherited));
      } else {
        position++;
        const block = withMargins(carried ? joined(carried, sibling) : sibling, inherited);
        const losesMark = keys.has(sibling.key);
        carried = losesMark && hasNextParagraph(siblings, index) ? block : undefined;
        const isDropped = !carried && losesMark && isBlank(block) && !isNeeded();
        const section = sectionOf(block);
        if (section) inherited = carried || isDropped ? marginsOf(section) : [];
        if (carried) continue;
        if (!isDropped) previous = block;
        children.push(...(isDropped ? rangeMarkersIn(block) : [block]));
      }
    }
    const isSame =
      children.length === siblings.length &&
      children.every((each, index) => each === siblings[index]);
    return isSame ? parent : withChildren(parent, children);
  }

  return visit(container);
}

/**
 * A section, or the paragraph that ends it, with the headers and footers that it doesn't state itself. They are those
 * of the section before, so it has to state them once that one is gone.
 */
function withMargins(element: XmlElement, inherited: readonly XmlElement[]): XmlElement {
  if (inherited.length === 0) return element;
  if (element.name !== "w:sectPr")
    return mapChildren(element, (each) =>
      each.name === "w:pPr" || each.name === "w:sectPr" ? withMargins(each, inherited) : each,
    );
  const kindOf = ({ name, attributes }: XmlElement) => `${name} ${attributes["w:type"]}`;
  const own = marginsOf(element).map(kindOf);
  const missing = inherited.filter((each) => !own.includes(kindOf(each)));
  return missing.length > 0 ? withChildren(element, [...missing, ...elementsOf(element)]) : element;
}

function marginsOf(section: XmlElement): XmlElement[] {
  return elementsOf(section).filter(({ name }) => /^w:(header|footer)Reference$/.test(name));
}

/** Adds the closing paragraph that a body, cell, note or text box lacks after it lost a block. */
export function withClosingParagraph(container: XmlElement): XmlElement {
  if (blocksOf(container).at(-1)?.name === "w:p") return container;
  const section = child(container, "w:sectPr");
  const children = elementsOf(without(container, "w:sectPr"));
  return withChildren(container, [...children, element("w:p"), ...(section ? [section] : [])]);
}

/** As `withClosingParagraph`, but a container that was written without one is left that way. */
export function stillClosed(old: XmlElement, changed: XmlElement): XmlElement {
  const needsOne = blocksOf(old).at(-1)?.name === "w:p" || blocksOf(changed).length === 0;
  return needsOne ? withClosingParagraph(changed) : changed;
}

/**
 * Whether an element is a container of blocks, such as a body or a cell, rather than a wrapper
 * around them.
 */
export function isStoryContainer({ name }: XmlElement): boolean {
  return STORY_CONTAINERS.has(name);
}

/** Replaces a content control that has lost all its blocks, rows or cells with its markers. */
export function unlessEmptied(old: XmlElement, wrapper: XmlElement): XmlElement[] {
  const isEmptied = wrapper !== old && wrapper.name !== "w:sdtContent" && !holdsBlocks(wrapper);
  return isEmptied ? rangeMarkersIn(wrapper) : [wrapper];
}

/** The bookmark and comment range markers at any depth. They may stand between blocks and rows. */
export function rangeMarkersIn(parent: XmlElement): XmlElement[] {
  return elementsOf(parent).flatMap((each) => {
    if (each.name === "mc:Fallback" || each.name === "w:commentReference") return [];
    return isMarker(each) ? each : rangeMarkersIn(each);
  });
}

function holdsBlocks(parent: XmlElement): boolean {
  return elementsOf(parent).some(
    (each) => isBlock(each) || (each.name !== "w:sdtPr" && holdsBlocks(each)),
  );
}

function isBare(paragraph: XmlElement): boolean {
  return elementsOf(paragraph).every(({ name }) => name === "w:pPr");
}

function hasNextParagraph(siblings: readonly XmlElement[], index: number): boolean {
  let next = index + 1;
  while (siblings[next] && (isMarker(siblings[next]!) || siblings[next]!.name === "w:proofErr"))
    next++;
  return siblings[next]?.name === "w:p";
}

/**
 * A paragraph with a comment reference or field characters is not blank, because those need a
 * paragraph.
 */
function isBlank(paragraph: XmlElement): boolean {
  return piecesOf(paragraph).every(
    ({ element, type }) =>
      type === null && element.name !== "w:commentReference" && element.name !== "w:fldChar",
  );
}

/**
 * The joined paragraph keeps the key of the one that had the text, so that carets and highlights in
 * it stay valid.
 */
function joined(first: XmlElement, second: XmlElement): XmlElement {
  const properties = child(second, "w:pPr");
  const hasText = [first, second].some((each) => plainTextOf(each) !== "");
  const content = [first, second].flatMap((each) =>
    elementsOf(without(hasText ? withoutPlaces(each) : each, "w:pPr")),
  );
  const key = plainTextOf(first) === "" ? second.key : first.key;
  return { ...withChildren(second, properties ? [properties, ...content] : content), key };
}

/**
 * Takes the content controls without text out of a paragraph that has none either: the text of the paragraph that it
 * joins would go on in them.
 */
function withoutPlaces(paragraph: XmlElement): XmlElement {
  if (plainTextOf(paragraph) !== "") return paragraph;
  const inControls = Map.groupBy(piecesOf(paragraph), ({ wrappers }) => wrappers[0]);
  return mapChildren(paragraph, (each) =>
    isPlaceForText(inControls.get(each) ?? []) ? rangeMarkersIn(each) : each,
  );
}
