import {
  cached,
  characterDataOf,
  child,
  childrenNamed,
  descendant,
  descendants,
  type XmlElement,
} from "../xml/tree.ts";
import { isPicture, textBoxesOf } from "./drawings.ts";
import { symbolOf } from "./fonts.ts";
import { propertyValue, switchOf } from "./properties.ts";

/** The kinds of item in a paragraph, as seen by code that reads it. */
export type InlineType =
  | "text"
  | "tab"
  | "line-break"
  | "column-break"
  | "page-break"
  | "image"
  | "shape"
  | "footnote"
  | "endnote"
  | "footnote/ref"
  | "endnote/ref"
  | "sep";

/** One item of a paragraph, with everything that stands around it in the tree. */
export interface Leaf {
  /** A child of a run, or an element that stands beside the runs, such as a bookmark or a formula. */
  readonly element: XmlElement;
  readonly run: XmlElement | null;
  /** The links, content controls and revision marks around it, outermost first. */
  readonly wrappers: readonly XmlElement[];
  /** `null` for what a reader doesn't see: markers and field code. */
  readonly type: InlineType | null;
  /** Its share of the paragraph's plain text. */
  readonly text: string;
}

/** A leaf with its place in the paragraph's plain text, in UTF-16 units. */
export interface Piece extends Leaf {
  readonly begin: number;
  readonly end: number;
}

/** A stretch of a paragraph's plain text. */
export interface TextRange {
  begin: number;
  end: number;
}

/** Stands in the plain text for an image, a shape, a formula or a note reference. */
export const OBJECT_CHARACTER = "\ufffc";

const WRAPPERS = new Set(
  "hyperlink sdt smartTag fldSimple customXml dir bdo ins del moveFrom moveTo"
    .split(" ")
    .map((name) => `w:${name}`),
);

/** Children of a paragraph, run or wrapper that describe it and are not its content. */
export const OWN_PROPERTIES: ReadonlySet<string> = new Set([
  "w:pPr",
  "w:rPr",
  "w:smartTagPr",
  "w:customXmlPr",
  "w:fldData",
]);

interface OpenField {
  readonly start: number;
  /** Whether its code is still being read. */
  readonly isInCode: boolean;
  /** What a check box or list of an old form shows, which is no text of the document. */
  readonly choice?: string | undefined;
  /** As far as it has been read. */
  code: string;
}

type Reading = readonly [type: InlineType | null, text: string];

const UNSEEN: Reading = [null, ""];
const SHAPE: Reading = ["shape", OBJECT_CHARACTER];

const FIXED_READINGS = new Map<string, Reading>([
  ["w:tab", ["tab", "\t"]],
  ["w:ptab", ["tab", "\t"]],
  ["w:cr", ["line-break", "\n"]],
  ["w:noBreakHyphen", ["text", "\u2011"]],
  ["w:softHyphen", ["text", "\u00ad"]],
  ["w:footnoteReference", ["footnote", OBJECT_CHARACTER]],
  ["w:endnoteReference", ["endnote", OBJECT_CHARACTER]],
  ["w:footnoteRef", ["footnote/ref", ""]],
  ["w:endnoteRef", ["endnote/ref", ""]],
  ["w:separator", ["sep", ""]],
  ["w:continuationSeparator", ["sep", ""]],
  ["w:contentPart", SHAPE],
  ["m:oMath", SHAPE],
  ["m:oMathPara", SHAPE],
]);

const DRAWINGS = new Set(["w:drawing", "w:pict", "w:object"]);
const NO_WRAPPERS: readonly XmlElement[] = [];

/** Everything in a paragraph, flat and in order. */
export const piecesOf = cached((paragraph: XmlElement): readonly Piece[] => {
  const pieces: Piece[] = [];
  const fields: OpenField[] = [];
  /** In the codes of how many fields, one in the other, the next piece stands. */
  let codesAround = 0;
  let at = 0;

  function add(element: XmlElement, run: XmlElement | null, wrappers: readonly XmlElement[]) {
    const fieldPart = fieldPartOf(element);
    const ended = fieldPart === "separate" || fieldPart === "end" ? fields.pop() : undefined;
    if (ended?.isInCode) codesAround--;
    if (fieldPart === "begin") {
      codesAround++;
      fields.push({ start: at, isInCode: true, choice: choiceOf(element), code: "" });
    }
    if (fieldPart === "separate") fields.push({ start: at, code: "", ...ended, isInCode: false });
    const innermost = fields.at(-1);
    if (innermost && isFieldCode(element)) innermost.code += characterDataOf(element);
    const choice =
      fieldPart === "end" && ended?.start === at && (ended.choice ?? promptIn(ended.code));
    const [type, text] =
      codesAround > 0 ? UNSEEN : choice ? textReading(choice) : readingOf(element);
    pieces.push({ element, run, wrappers, type, text, begin: at, end: at + text.length });
    at += text.length;
  }

  function visit(
    parent: XmlElement | undefined,
    run: XmlElement | null,
    wrappers: readonly XmlElement[],
  ) {
    for (const node of parent?.children ?? []) {
      if (typeof node === "string" || OWN_PROPERTIES.has(node.name)) continue;
      const count = pieces.length;
      if (node.name === "w:r") visit(node, node, wrappers);
      else if (!run && WRAPPERS.has(node.name)) visit(contentOf(node), null, [...wrappers, node]);
      // An empty run or wrapper is a leaf itself, so that it survives an edit.
      if (pieces.length === count) add(node, run, wrappers);
    }
  }

  visit(paragraph, null, NO_WRAPPERS);
  return pieces;
});

/** A paragraph's text, with deleted text and field results, without field code. */
export const plainTextOf = cached((paragraph: XmlElement): string =>
  piecesOf(paragraph)
    .map(({ text }) => text)
    .join(""),
);

/** The text of a paragraph that is not marked as deleted. */
export function liveTextOf(paragraph: XmlElement): string {
  return piecesOf(paragraph)
    .map((piece) => (deletionOf(piece) ? "" : piece.text))
    .join("");
}

/** The text boxes that are anchored in a paragraph. */
export const textBoxesIn = cached((paragraph: XmlElement): readonly XmlElement[] =>
  piecesOf(paragraph).flatMap(({ type, element }) =>
    type === "shape" ? textBoxesOf(element) : [],
  ),
);

/** Whether a leaf is a formula, which counts as a shape. */
export function isFormula({ element }: Leaf): boolean {
  return element.name.startsWith("m:");
}

/** Whether a leaf shows the choice or the prompt in a form. It ends the form's field, which has no text. */
export function isFormChoice({ element, text }: Leaf): boolean {
  return element.name === "w:fldChar" && text !== "";
}

/** What a leaf is, if its text can't be cut. */
export function indivisibleKindOf(leaf: Leaf): string | undefined {
  if (leaf.element.name === "w:ruby") return "A word with a phonetic guide";
  return isFormChoice(leaf) ? "A choice in a form" : undefined;
}

/** Whether a wrapper is a link. */
export function isLink({ name }: XmlElement): boolean {
  return name === "w:hyperlink";
}

/** "begin", "separate" or "end" for a field character. */
export function fieldPartOf({ name, attributes }: XmlElement): string | undefined {
  return name === "w:fldChar" ? attributes["w:fldCharType"] : undefined;
}

/** Whether the element holds a part of a field's code. */
export function isFieldCode({ name }: XmlElement): boolean {
  return name === "w:instrText" || name === "w:delInstrText";
}

const RANGE_MARKER = /^w:(bookmark|perm|\w+Range)(Start|End)$/;

/** Whether the element only marks where a range begins or ends. */
export function isRangeMarker({ name }: XmlElement): boolean {
  return RANGE_MARKER.test(name);
}

/** Whether the element marks its content as inserted. */
export function isInsertionMark({ name }: XmlElement): boolean {
  return name === "w:ins" || name === "w:moveTo";
}

/** Whether the element marks its content as deleted. */
export function isDeletionMark({ name }: XmlElement): boolean {
  return name === "w:del" || name === "w:moveFrom";
}

/** The innermost mark that makes a leaf a tracked insertion. */
export function insertionOf({ wrappers }: Leaf): XmlElement | undefined {
  return wrappers.findLast(isInsertionMark);
}

/** The innermost mark that makes a leaf a tracked deletion. */
export function deletionOf({ wrappers }: Leaf): XmlElement | undefined {
  return wrappers.findLast(isDeletionMark);
}

/** The state of a check box, or the chosen entry of a list, from the start of its field. */
function choiceOf(fieldStart: XmlElement): string | undefined {
  const data = child(fieldStart, "w:ffData");
  const box = child(data, "w:checkBox");
  if (box)
    return (switchOf(child(box, "w:checked")) ?? switchOf(child(box, "w:default"))) ? "☒" : "☐";
  const list = child(data, "w:ddList");
  const chosen = propertyValue(list, "w:result") ?? propertyValue(list, "w:default");
  return childrenNamed(list, "w:listEntry")[Number(chosen) || 0]?.attributes["w:val"];
}

/** The text that templates show where something is to be filled in, such as "[Click here and type name]". */
function promptIn(code: string): string | undefined {
  return /^\s*MACROBUTTON\s+\S+\s(.*)/is.exec(code)?.[1]?.trim();
}

function contentOf(wrapper: XmlElement): XmlElement | undefined {
  return wrapper.name === "w:sdt" ? child(wrapper, "w:sdtContent") : wrapper;
}

function readingOf(element: XmlElement): Reading {
  const { name, attributes } = element;
  if (name === "w:t" || name === "w:delText") return textReading(characterDataOf(element));
  if (name === "w:br") {
    const kind = attributes["w:type"];
    return [
      kind === "page" ? "page-break" : kind === "column" ? "column-break" : "line-break",
      "\n",
    ];
  }
  if (name === "w:sym") {
    const code = Number.parseInt(attributes["w:char"] ?? "", 16);
    return textReading(symbolOf(attributes["w:font"], code));
  }
  if (name === "w:ruby") return textReading(runTextIn(child(element, "w:rubyBase")));
  if (name === "mc:AlternateContent" && ![...DRAWINGS].some((each) => descendant(element, each))) {
    return textReading(runTextIn(child(element, "mc:Fallback")));
  }
  if (name === "mc:AlternateContent" || DRAWINGS.has(name)) {
    return isPicture(element) ? ["image", OBJECT_CHARACTER] : SHAPE;
  }
  return FIXED_READINGS.get(name) ?? UNSEEN;
}

/** A line end inside a text element is white space, not a break. */
function textReading(text: string): Reading {
  return text === "" ? UNSEEN : ["text", text.replace(/[\r\n]/g, " ")];
}

function runTextIn(parent: XmlElement | undefined): string {
  if (!parent) return "";
  return descendants(parent, ({ name }) => name === "w:t" || name === "w:delText")
    .map(characterDataOf)
    .join("");
}
