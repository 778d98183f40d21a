import type { PackageState } from "../package/package.ts";
import { cached, characterDataOf, type XmlElement } from "../xml/tree.ts";
import { type Anchor, anchorsBetween, type ListPoint } from "./anchors.ts";
import { fieldPartOf, isFieldCode, piecesOf } from "./pieces.ts";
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

/** A web link that is a field. */
export interface FieldLink {
  readonly address: string;
}

/** The web links of a paragraph that are fields, by the elements that show them. */
export function fieldLinksIn(paragraph: XmlElement): ReadonlyMap<XmlElement, FieldLink> {
  const links = new Map<XmlElement, FieldLink>();
  const open: { code: string; link: FieldLink | undefined }[] = [];
  const linkOfSimple = cached(
    (field: XmlElement) => linkOf(field.attributes["w:instr"] ?? "") ?? null,
  );
  for (const { element, wrappers } of piecesOf(paragraph)) {
    const part = fieldPartOf(element);
    const field = open.at(-1);
    if (part === "begin") open.push({ code: "", link: field?.link });
    else if (part === "end") open.pop();
    else if (part && field) field.link = linkOf(field.code) ?? field.link;
    else if (field && isFieldCode(element)) field.code += characterDataOf(element);
    else {
      const simple = wrappers.findLast(isSimpleField);
      const link = (simple && linkOfSimple(simple)) ?? field?.link;
      if (link) links.set(element, link);
    }
  }
  return links;
}

/** Reads an instruction such as `HYPERLINK "https://example.org/page" \l "part"`. */
function linkOf(instruction: string): FieldLink | undefined {
  const [, quoted, bare] = /^\s*HYPERLINK\s+(?:"([^"]*)"|([^\s"\\]\S*))/i.exec(instruction) ?? [];
  const address = quoted ?? bare;
  const [, part] = /\\l\s+"([^"]*)"/i.exec(instruction) ?? [];
  return address ? { address: part ? `${address}#${part}` : address } : undefined;
}

function isSimpleField({ name }: XmlElement): boolean {
  return name === "w:fldSimple";
}
