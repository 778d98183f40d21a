// The fields whose results the engine works out itself: references, captions' numbers, titles, dates and times.
import type { PackageState } from "../package/package.ts";
import { wasReadWithoutFields } from "../xml/parse.ts";
import { cached, characterDataOf, descendant, type XmlElement } from "../xml/tree.ts";
import { paragraphsOf } from "./blocks.ts";
import { type Instruction, instructionIn } from "./field-instructions.ts";
import { storyPartsOf } from "./parts.ts";
import {
  deletionOf,
  fieldPartOf,
  isDeletionMark,
  isFieldCode,
  type Leaf,
  type Piece,
  piecesOf,
  textBoxesIn,
} from "./pieces.ts";
import { isTrue } from "./properties.ts";

/** A field that lies in one paragraph. */
export interface ComputedField {
  readonly instruction: Instruction;
  /** The key of the element that it begins with, which stays the same through edits. */
  readonly key: number;
  /** Where it stands among the paragraph's pieces, its characters included. */
  readonly first: number;
  readonly last: number;
  /** The pieces of its result that are not marked as deleted. */
  readonly result: readonly Piece[];
  /** What they read. */
  readonly text: string;
  /** Whether the field itself is marked as deleted. */
  readonly isDeleted: boolean;
  /** Whether its result may be replaced: it isn't locked, and holds nothing but text. */
  readonly isOpen: boolean;
}

const COMPUTED = new Set(["ref", "seq", "styleref", "date", "time", "pageref"]);

/** The paragraphs that have fields, of all stories, each followed by those of its text boxes. */
export const paragraphsWithFields = cached((state: PackageState): readonly XmlElement[] => {
  const found: XmlElement[] = [];
  const visit = (parent: XmlElement) => {
    for (const paragraph of paragraphsOf(parent)) {
      if (!holdsFields(paragraph)) continue;
      found.push(paragraph);
      textBoxesIn(paragraph).forEach(visit);
    }
  };
  for (const { root } of storyPartsOf(state)) if (!wasReadWithoutFields(root)) visit(root);
  return found;
});

/** Far faster than reading the paragraph's pieces, which most paragraphs need only once they are shown. */
const holdsFields = cached(hasFieldIn);

function hasFieldIn({ children }: XmlElement): boolean {
  for (const node of children) {
    if (typeof node === "string" || node.name === "w:rPr" || node.name === "w:pPr") continue;
    if (node.name === "w:instrText" || node.name === "w:fldSimple" || hasFieldIn(node)) return true;
  }
  return false;
}

/** Whether a paragraph has a field, or a bookmark, to which fields can refer. */
export function concernsFields(paragraph: XmlElement): boolean {
  return holdsFields(paragraph) || descendant(paragraph, "w:bookmarkStart") !== undefined;
}

/** Whether a field shows the present date or time. */
export function isDate({ instruction: { keyword } }: ComputedField): boolean {
  return keyword === "date" || keyword === "time";
}

/** Whether a field shows the time of day, alone or behind the date. */
export function isClock(field: ComputedField): boolean {
  const { keyword, switches } = field.instruction;
  const picture = switches
    .get("@")
    ?.join(" ")
    .replace(/'[^']*'?/g, "");
  return isDate(field) && (picture ? /[hs]|(?-i:m)/i.test(picture) : keyword === "time");
}

interface OpenField {
  /** Its first character, or the whole element of a simple field. */
  readonly opening: XmlElement;
  readonly first: number;
  /** Where its result begins. */
  separator: number | undefined;
  code: string;
  /** Whether another field lies in it. Then its result isn't only its own. */
  hasOthers: boolean;
  /** Whether it lies in the code of another field. */
  readonly isInCode: boolean;
}

/** The computed fields of a paragraph, in the order of their ends. Broken ones are left out. */
export const computedFieldsIn = cached((paragraph: XmlElement): readonly ComputedField[] => {
  const pieces = piecesOf(paragraph);
  const found: ComputedField[] = [];
  const open: OpenField[] = [];
  let entered: XmlElement | undefined;

  function begin(opening: XmlElement, first: number, code?: string): void {
    const outer = open.at(-1);
    if (outer) outer.hasOthers = true;
    const isInCode = outer !== undefined && (outer.isInCode || outer.separator === undefined);
    const separator = code === undefined ? undefined : first;
    open.push({ opening, first, separator, code: code ?? "", hasOthers: false, isInCode });
  }

  function close(resultEnd: number, last = resultEnd): void {
    const { opening, first, separator, code, hasOthers, isInCode } = open.pop()!;
    const instruction = instructionIn(code);
    if (hasOthers || isInCode || !COMPUTED.has(instruction.keyword)) return;
    const shown = pieces.slice(separator ?? resultEnd, resultEnd).filter(({ text }) => text !== "");
    const result = shown.filter((piece) => !deletionOf(piece));
    const isText = result.every(({ type }) => type === "text" || type === "tab");
    found.push({
      instruction,
      key: opening.key,
      first,
      last,
      result,
      text: result.map(({ text }) => text).join(""),
      isDeleted: outerWrappers(pieces[first]!, opening.key).some(isDeletionMark),
      isOpen:
        isText &&
        (result.length > 0 || shown.length === 0) &&
        !isTrue(opening.attributes["w:fldLock"]),
    });
  }

  pieces.forEach(({ element, wrappers }, index) => {
    const simple = wrappers.findLast(({ name }) => name === "w:fldSimple");
    if (isSimple(open.at(-1)) && open.at(-1)!.opening !== simple) close(index, index - 1);
    if (simple && simple !== entered) begin(simple, index, simple.attributes["w:instr"] ?? "");
    entered = simple;
    const part = fieldPartOf(element);
    const innermost = open.at(-1);
    if (part === "begin") begin(element, index);
    else if (!innermost || isSimple(innermost)) return;
    else if (part === "separate") innermost.separator ??= index + 1;
    else if (part === "end") close(index);
    else if (isFieldCode(element) && innermost.separator === undefined)
      innermost.code += characterDataOf(element);
  });
  if (isSimple(open.at(-1))) close(pieces.length, pieces.length - 1);
  return found;
});

/** What stands around the field with this key, which begins with this leaf. */
export function outerWrappers({ wrappers }: Leaf, key: number): readonly XmlElement[] {
  const simple = wrappers.findIndex((each) => each.key === key);
  return simple < 0 ? wrappers : wrappers.slice(0, simple);
}

function isSimple(field: OpenField | undefined): boolean {
  return field?.opening.name === "w:fldSimple";
}
