import type { PackageState } from "../package/package.ts";
import { cached, characterDataOf, type XmlElement } from "../xml/tree.ts";
import { type Anchor, anchorsBetween } from "./anchors.ts";
import {
  calculatedText,
  hyperlinkTarget,
  type Instruction,
  instructionIn,
} from "./field-instructions.ts";
import { deletionOf, fieldPartOf, isFieldCode, piecesOf } from "./pieces.ts";
import { allParagraphsOf } from "./stories.ts";

/** A field, and where its result stands. */
export interface Field {
  /** "pageNumber", "pageCount", or the field's keyword in lower case. */
  readonly type: string;
  readonly instruction: string;
  /** Whether it is part of a tracked deletion. */
  readonly isDeleted: boolean;
  readonly anchors: readonly Anchor[];
}

/** A piece among those of some paragraphs. */
interface Place {
  readonly paragraph: number;
  readonly piece: number;
}

/** A field as it stands in the markup. Fields may lie in the code and in the result of others. */
export interface FieldExtent {
  /** Its first character, or the whole element of a simple field. */
  readonly opening: XmlElement;
  readonly outer: FieldExtent | undefined;
  /** Whether it is a part of another field's code. */
  readonly isInCode: boolean;
  readonly first: Place;
  /** Its last piece. A field without an end is broken. */
  last: Place | undefined;
  /** Its own code, without that of fields in it. */
  code: string;
  /** All of its code in order; `undefined` for what is neither text nor a field, such as a picture. */
  readonly parts: (string | FieldExtent | undefined)[];
  /** Its first piece behind the code, unless it has never had a result. */
  result: Place | undefined;
  hasFieldsInCode: boolean;
  hasFieldsInResult: boolean;
}

const TYPES = new Map([
  ["page", "pageNumber"],
  ["numpages", "pageCount"],
]);

/** The fields that begin in these paragraphs, in this order, and the innermost one around each element. */
function readFields(paragraphs: readonly XmlElement[]) {
  const fields: FieldExtent[] = [];
  const around = new Map<XmlElement, FieldExtent>();
  const entered = new Set<XmlElement>();
  const open: FieldExtent[] = [];

  function begin(opening: XmlElement, first: Place): void {
    const outer = open.at(-1);
    const isSimple = isSimpleField(opening);
    const field: FieldExtent = {
      opening,
      outer,
      isInCode: outer !== undefined && (outer.isInCode || !outer.result),
      first,
      last: undefined,
      code: isSimple ? (opening.attributes["w:instr"] ?? "") : "",
      result: isSimple ? first : undefined,
      parts: [],
      hasFieldsInCode: false,
      hasFieldsInResult: false,
    };
    if (outer?.result) outer.hasFieldsInResult = true;
    else if (outer) {
      outer.hasFieldsInCode = true;
      outer.parts.push(field);
    }
    fields.push(field);
    open.push(field);
  }

  /** Ends the simple fields that this piece isn't in. */
  function leaveSimpleFields({ paragraph, piece }: Place, around: readonly XmlElement[]): void {
    for (let field = open.at(-1); field; field = open.at(-1)) {
      if (!isSimpleField(field.opening) || around.includes(field.opening)) return;
      open.pop()!.last = { paragraph, piece: piece - 1 };
    }
  }

  paragraphs.forEach((own, paragraph) => {
    const pieces = piecesOf(own);
    pieces.forEach(({ element, run, wrappers }, piece) => {
      const place = { paragraph, piece };
      const elements = [...wrappers, element];
      leaveSimpleFields(place, elements);
      for (const each of elements) {
        if (!isSimpleField(each) || entered.has(each)) continue;
        entered.add(each);
        begin(each, place);
      }
      const part = fieldPartOf(element);
      if (part === "begin") begin(element, place);
      const field = open.at(-1);
      if (!field) return;
      around.set(element, field);
      if (isSimpleField(field.opening)) return;
      if (part === "separate") field.result ??= { paragraph, piece: piece + 1 };
      if (part === "end") open.pop()!.last = place;
      if (!run || part || field.result) return;
      const code = isFieldCode(element) ? characterDataOf(element) : undefined;
      field.code += code ?? "";
      field.parts.push(code);
    });
    leaveSimpleFields({ paragraph, piece: pieces.length }, []);
  });
  return { fields, around };
}

const fieldsWithin = cached((paragraph: XmlElement) => readFields([paragraph]));

/** The fields that begin in a paragraph. */
export function fieldsIn(paragraph: XmlElement): readonly FieldExtent[] {
  return fieldsWithin(paragraph).fields;
}

/** The fields of all stories, in the order of their beginnings. */
export function fieldsOf(state: PackageState): Field[] {
  const paragraphs = allParagraphsOf(state);
  return readFields(paragraphs).fields.flatMap(({ code, first, last }) => {
    if (!last) return [];
    const pieceAt = ({ paragraph, piece }: Place) => piecesOf(paragraphs[paragraph]!)[piece]!;
    const keyword = /^\s*(\S*)/.exec(code)![1]!.toLowerCase();
    const anchors = anchorsBetween(
      paragraphs,
      { index: first.paragraph, offset: pieceAt(first).begin },
      { index: last.paragraph, offset: pieceAt(last).end },
    );
    const isDeleted = deletionOf(pieceAt(first)) !== undefined;
    return { type: TYPES.get(keyword) ?? keyword, instruction: code.trim(), isDeleted, anchors };
  });
}

/**
 * The characters and the code of fields that don't lie in one paragraph each: of those that reach over several of
 * these paragraphs, and of those that are only partly in them.
 */
export function fieldPartsAcross(paragraphs: readonly XmlElement[]) {
  const across = new Set<XmlElement>();
  const broken = new Set<XmlElement>();
  const { around } = readFields(paragraphs);
  for (const { element } of paragraphs.flatMap(piecesOf)) {
    if (!fieldPartOf(element) && !isFieldCode(element)) continue;
    const field = around.get(element);
    if (!field?.last) broken.add(element);
    else if (field.first.paragraph !== field.last.paragraph) across.add(element);
  }
  return { across, broken };
}

/** The fields whose results go on from these paragraphs to the ones below, by their keywords in lower case. */
export function fieldsBetween(
  above: readonly XmlElement[],
  below: readonly XmlElement[],
): ReadonlySet<string> {
  const { fields } = readFields([...above, ...below]);
  const around = fields.filter(
    ({ first, last }) => first.paragraph < above.length && last && last.paragraph >= above.length,
  );
  return new Set(around.map(({ code }) => instructionIn(code).keyword));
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

/** The fields that lead to bookmarks. */
export const REFERENCES: ReadonlySet<string> = new Set(["ref", "pageref", "noteref"]);

/** Those that repeat what stands there, or its number. */
export const REPEATING_REFERENCES: ReadonlySet<string> = new Set(["ref", "noteref"]);

/** Those that cite a work. Word processors make the first, and reference managers the second. */
export const CITATIONS: ReadonlySet<string> = new Set(["citation", "addin"]);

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
  const known = new Map<FieldExtent, Reading | undefined>();
  for (const field of fieldsIn(paragraph))
    known.set(field, read(instructionIn(field.code)) ?? (field.outer && known.get(field.outer)));
  for (const [element, field] of shownFieldsIn(paragraph)) {
    const reading = known.get(field);
    if (reading) readings.set(element, reading);
  }
  return readings;
}

/** The fields whose results depend on how the document is laid out on pages. */
const PAGE_FIELDS = new Set(["page", "numpages", "sectionpages", "pageref", "styleref"]);

/** What a field is told to do if its result depends on pages, also by way of the fields in its code. */
const pageInstructionOf = cached((field: FieldExtent): Instruction | undefined => {
  const instruction = instructionIn(field.code);
  if (PAGE_FIELDS.has(instruction.keyword)) return instruction;
  if (!field.hasFieldsInCode) return undefined;
  const parts: (string | Instruction)[] = [];
  for (const part of field.parts) {
    const own = typeof part === "object" ? pageInstructionOf(part) : part;
    if (own === undefined || (typeof own === "object" && own.keyword === "styleref"))
      return undefined;
    parts.push(own);
  }
  const example = parts.map((part) => (typeof part === "object" ? "1" : part)).join("");
  return calculatedText(example) === undefined ? undefined : { ...instruction, parts };
});

/** The field whose result is worked out as a whole where this one is shown. */
function workedOutWith(field: FieldExtent): FieldExtent {
  let whole = field;
  for (let each = field.outer; each; each = each.outer)
    if (pageInstructionOf(each)?.parts) whole = each;
  return whole;
}

/**
 * The page fields of a paragraph, by the elements that show them, or else by their end. A line of a table of
 * contents can be a page reference as a whole, which then shows what stands behind its last tab.
 */
export function pageFieldsIn(paragraph: XmlElement): ReadonlyMap<XmlElement, Instruction> {
  const shown = new Map<FieldExtent, XmlElement[]>();
  for (const [element, innermost] of shownFieldsIn(paragraph)) {
    const field = workedOutWith(innermost);
    const elements = shown.get(field);
    if (element.name === "w:tab") shown.set(field, []);
    else if (elements) elements.push(element);
    else shown.set(field, [element]);
  }
  const fields = new Map<XmlElement, Instruction>();
  for (const [field, elements] of shown) {
    const instruction = pageInstructionOf(field);
    if (!instruction) continue;
    for (const element of elements) fields.set(element, instruction);
  }
  return fields;
}

/** The innermost field around each element that shows something. One that shows nothing is around its end. */
const shownFieldsIn = cached((paragraph: XmlElement): ReadonlyMap<XmlElement, FieldExtent> => {
  const { fields, around } = fieldsWithin(paragraph);
  const shown = new Map<XmlElement, FieldExtent>();
  if (fields.length === 0) return shown;
  const full = new Set<FieldExtent>();
  for (const { element, text } of piecesOf(paragraph)) {
    const field = around.get(element);
    const part = fieldPartOf(element);
    if (!field || field.isInCode || (part && part !== "end")) continue;
    const isShown = part ? !full.has(field) : text !== "" || isSimpleField(element);
    if (!isShown) continue;
    shown.set(element, field);
    if (!part)
      for (let each: FieldExtent | undefined = field; each && !full.has(each); each = each.outer)
        full.add(each);
  }
  return shown;
});

/** Whether the element is a field that has its code as an attribute. */
export function isSimpleField({ name }: XmlElement): boolean {
  return name === "w:fldSimple";
}
