import type { PackageState } from "../package/package.ts";
import { cached, characterDataOf, type XmlElement } from "../xml/tree.ts";
import { type Anchor, anchorsBetween, type ListPoint } from "./anchors.ts";
import { hyperlinkTarget, type Instruction, instructionIn } from "./field-instructions.ts";
import { fieldPartOf, isFieldCode, type Piece, piecesOf } from "./pieces.ts";
import { allParagraphsOf } from "./stories.ts";

/** A field, and where its result stands. */
export interface Field {
  /** "pageNumber", "pageCount", or the field's keyword in lower case. */
  readonly type: string;
  readonly instruction: string;
  readonly anchors: readonly Anchor[];
}

interface Span {
  instruction: string;
  from: ListPoint;
  to?: ListPoint;
}

const TYPES = new Map([
  ["page", "pageNumber"],
  ["numpages", "pageCount"],
]);

/** The fields of all stories, in the order of their beginnings. */
export function fieldsOf(state: PackageState): Field[] {
  const paragraphs = allParagraphsOf(state);
  const spans: Span[] = [];
  const open: Span[] = [];
  const simple = new Map<XmlElement, Span>();
  paragraphs.forEach((paragraph, index) => {
    for (const { element, wrappers, begin, end } of piecesOf(paragraph)) {
      const field = element.name === "w:fldSimple" ? element : wrappers.findLast(isSimpleField);
      if (field) {
        const instruction = field.attributes["w:instr"] ?? "";
        const span = simple.get(field) ?? { instruction, from: { index, offset: begin } };
        if (!span.to) spans.push(span);
        span.to = { index, offset: end };
        simple.set(field, span);
      }
      const part = fieldPartOf(element);
      const innermost = open.at(-1);
      if (part === "begin") {
        open.push({ instruction: "", from: { index, offset: begin } });
        spans.push(open.at(-1)!);
      } else if (innermost && part === "end") {
        open.pop()!.to = { index, offset: end };
      } else if (innermost && isFieldCode(element)) {
        innermost.instruction += characterDataOf(element);
      }
    }
  });
  return spans.flatMap(({ instruction, from, to }) => {
    if (!to) return [];
    const keyword = /^\s*(\S*)/.exec(instruction)![1]!.toLowerCase();
    const anchors = anchorsBetween(paragraphs, from, to);
    return { type: TYPES.get(keyword) ?? keyword, instruction: instruction.trim(), anchors };
  });
}

/**
 * The characters and the code of fields that don't lie in one paragraph each: of those that reach over several of
 * these paragraphs, and of those that are only partly in them.
 */
export function fieldPartsAcross(paragraphs: readonly XmlElement[]) {
  const across = new Set<XmlElement>();
  const broken = new Set<XmlElement>();
  const open: { paragraph: XmlElement; parts: XmlElement[] }[] = [];
  for (const paragraph of paragraphs) {
    for (const { element } of piecesOf(paragraph)) {
      const part = fieldPartOf(element);
      if (part === "begin") open.push({ paragraph, parts: [] });
      else if (!part && !isFieldCode(element)) continue;
      const field = open.at(-1);
      if (!field) broken.add(element);
      else field.parts.push(element);
      if (part === "end" && open.pop() && field!.paragraph !== paragraph)
        for (const each of field!.parts) across.add(each);
    }
  }
  for (const each of open.flatMap(({ parts }) => parts)) broken.add(each);
  return { across, broken };
}

/** A link that is a field. */
export interface FieldLink {
  /** An address, or "#" and the name of a bookmark. */
  readonly address: string;
}

/** The links of a paragraph that are fields, by the elements that show them. */
export function fieldLinksIn(paragraph: XmlElement): ReadonlyMap<XmlElement, FieldLink> {
  return fieldsReadAs(paragraph, (instruction) => {
    const address = hyperlinkTarget(instruction);
    return address ? { address } : undefined;
  });
}

const REFERENCES = new Set(["ref", "pageref", "noteref"]);

/** The references of a paragraph to bookmarks, by the elements that show them. */
export function fieldReferencesIn(paragraph: XmlElement): ReadonlyMap<XmlElement, FieldLink> {
  return fieldsReadAs(paragraph, ({ keyword, target }) =>
    target && REFERENCES.has(keyword) ? { address: `#${target}` } : undefined,
  );
}

/** What the innermost field says of which `read` makes something, for each element that shows such fields. */
function fieldsReadAs<Reading>(
  paragraph: XmlElement,
  read: (instruction: Instruction) => Reading | undefined,
): ReadonlyMap<XmlElement, Reading> {
  const readings = new Map<XmlElement, Reading>();
  const known = new Map<FieldAround, Reading | undefined>();
  const readingOf = (field: FieldAround): Reading | undefined => {
    if (!known.has(field))
      known.set(field, read(instructionIn(field.code)) ?? (field.outer && readingOf(field.outer)));
    return known.get(field);
  };
  for (const [element, field] of fieldsAround(paragraph)) {
    const reading = readingOf(field);
    if (reading) readings.set(element, reading);
  }
  return readings;
}

/** The fields whose results depend on how the document is laid out on pages. */
const PAGE_FIELDS = new Set(["page", "numpages", "sectionpages", "pageref", "styleref"]);

/**
 * The page fields of a paragraph, by the elements that show them, or else by their end. A line of a table of
 * contents can be a page reference as a whole, which then shows what stands behind its last tab.
 */
export function pageFieldsIn(paragraph: XmlElement): ReadonlyMap<XmlElement, Instruction> {
  const shown = new Map<FieldAround, XmlElement[]>();
  for (const [element, field] of fieldsAround(paragraph)) {
    const elements = shown.get(field);
    if (element.name === "w:tab") shown.set(field, []);
    else if (elements) elements.push(element);
    else shown.set(field, [element]);
  }
  const fields = new Map<XmlElement, Instruction>();
  for (const [{ code }, elements] of shown) {
    const instruction = instructionIn(code);
    if (!PAGE_FIELDS.has(instruction.keyword)) continue;
    for (const element of elements) fields.set(element, instruction);
  }
  return fields;
}

const NO_FIELDS: ReadonlyMap<XmlElement, FieldAround> = new Map();

interface FieldAround {
  /** As far as it has been read. */
  code: string;
  readonly outer: FieldAround | undefined;
  isShown?: boolean;
}

/** The innermost field around each element of a paragraph. A field without a result is around its end. */
const fieldsAround = cached((paragraph: XmlElement): ReadonlyMap<XmlElement, FieldAround> => {
  const pieces = piecesOf(paragraph);
  const hasFields = ({ element, wrappers }: Piece) =>
    fieldPartOf(element) || isSimpleField(element) || wrappers.some(isSimpleField);
  if (!pieces.some(hasFields)) return NO_FIELDS;
  const around = new Map<XmlElement, FieldAround>();
  const simple = new Map<XmlElement, FieldAround>();
  let field: FieldAround | undefined;
  for (const { element, wrappers, text } of pieces) {
    const part = fieldPartOf(element);
    if (part === "begin") field = { code: "", outer: field };
    else if (part === "end") {
      if (field && !field.isShown) around.set(element, field);
      field = field?.outer;
    } else if (part) continue;
    else if (field && isFieldCode(element)) field.code += characterDataOf(element);
    else if (text !== "" || isSimpleField(element)) {
      const wrapper = isSimpleField(element) ? element : wrappers.findLast(isSimpleField);
      const code = wrapper?.attributes["w:instr"] ?? "";
      if (wrapper && !simple.has(wrapper)) simple.set(wrapper, { code, outer: field });
      const own = wrapper ? simple.get(wrapper) : field;
      if (own) around.set(element, own);
      for (let each = own; each && !each.isShown; each = each.outer) each.isShown = true;
    }
  }
  return around;
});

function isSimpleField({ name }: XmlElement): boolean {
  return name === "w:fldSimple";
}
