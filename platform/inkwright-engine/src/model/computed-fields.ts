// The fields whose results programs work out. The engine does so for references, captions' numbers, titles, dates and
// the formulas of tables.
import type { PackageState } from "../package/package.ts";
import { wasReadWithoutFields } from "../xml/parse.ts";
import { cached, descendant, type XmlElement } from "../xml/tree.ts";
import { paragraphsOf } from "./blocks.ts";
import { type Instruction, instructionIn } from "./field-instructions.ts";
import { fieldsIn, isSimpleField } from "./fields.ts";
import { storyPartsOf } from "./parts.ts";
import {
  deletionOf,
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
  readonly code: string;
  /** The key of the element that it begins with, which stays the same through edits. */
  readonly key: number;
  /** Where it stands among the paragraph's pieces, its characters included. */
  readonly first: number;
  readonly last: number;
  /** Where its result begins. */
  readonly resultAt: number;
  /** The pieces of its result, without those that were deleted in it. */
  readonly result: readonly Piece[];
  /** What they read. */
  readonly text: string;
  /** Whether the field itself is marked as deleted. */
  readonly isDeleted: boolean;
  /** Whether its result may be replaced: it isn't locked, and holds nothing but text. */
  readonly isOpen: boolean;
}

/** Links, forms, lists of headings and the like, and fields of other programs, keep what somebody writes in them. */
const KEPT = new Set(
  "hyperlink formtext formcheckbox formdropdown macrobutton gotobutton addin control embed toc toa index rd tc xe ta".split(
    " ",
  ),
);

/** Whether programs write the result of such a field anew, over what somebody wrote there. */
export function isComputed({ keyword }: Instruction): boolean {
  return keyword !== "" && !KEPT.has(keyword);
}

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
export const holdsFields = cached(hasFieldIn);

function hasFieldIn({ children }: XmlElement): boolean {
  for (const node of children) {
    if (typeof node === "string" || node.name === "w:rPr" || node.name === "w:pPr") continue;
    if (isFieldCode(node) || node.name === "w:fldSimple" || hasFieldIn(node)) return true;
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

/**
 * The fields of a paragraph whose results programs write anew, in their order. Those that lie in another one's code
 * are a part of that, and one around others isn't only its own.
 */
export const computedFieldsIn = cached((paragraph: XmlElement): readonly ComputedField[] => {
  const pieces = piecesOf(paragraph);
  return fieldsIn(paragraph).flatMap((extent): ComputedField | [] => {
    const { opening, code, isInCode, hasFieldsInCode, hasFieldsInResult } = extent;
    const instruction = instructionIn(code);
    if (!extent.last || isInCode || hasFieldsInResult || !isComputed(instruction)) return [];
    const [first, last] = [extent.first.piece, extent.last.piece];
    // A simple field without content has no place for a result.
    if (isSimpleField(pieces[first]!.element)) return [];
    const resultAt = extent.result?.piece ?? last;
    const shown = pieces.slice(resultAt, last + 1).filter(({ text }) => text !== "");
    const isDeleted = outerWrappers(pieces[first]!, opening.key).some(isDeletionMark);
    const result = isDeleted ? shown : shown.filter((piece) => !deletionOf(piece));
    const isText = result.every(({ type }) => type === "text" || type === "tab");
    return {
      instruction,
      code,
      key: opening.key,
      first,
      last,
      resultAt,
      result,
      text: result.map(({ text }) => text).join(""),
      isDeleted,
      isOpen:
        isText &&
        !hasFieldsInCode &&
        (result.length > 0 || shown.length === 0) &&
        !isTrue(opening.attributes["w:fldLock"]),
    };
  });
});

/** What stands around the field with this key, which begins with this leaf. */
export function outerWrappers({ wrappers }: Leaf, key: number): readonly XmlElement[] {
  const simple = wrappers.findIndex((each) => each.key === key);
  return simple < 0 ? wrappers : wrappers.slice(0, simple);
}
