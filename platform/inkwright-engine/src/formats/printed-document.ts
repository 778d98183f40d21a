import { bodyOf, mainPartOf, relatedXml } from "../model/parts.ts";
import { switchOf } from "../model/properties.ts";
import { hasPart, type PackageState } from "../package/package.ts";
import { relationshipById } from "../package/relationships.ts";
import { child, childrenNamed, type XmlElement } from "../xml/tree.ts";
import type { OutlineBlock } from "./outline.ts";
import { OutlineReader } from "./outline-reader.ts";

/** The pages that can have a header and a footer of their own. */
export type PageKind = "first" | "even" | "default";

/** What stands above or below the text of each kind of page. */
export type Margins = Readonly<Partial<Record<PageKind, readonly OutlineBlock[]>>>;

/** A part of a document with one page setup. */
export interface PrintedSection {
  readonly blocks: readonly OutlineBlock[];
  /** Its `w:sectPr`. */
  readonly properties: XmlElement | undefined;
  readonly headers: Margins;
  readonly footers: Margins;
}

/** What a document shows on its pages. */
export interface PrintedDocument {
  readonly sections: readonly PrintedSection[];
  /** Whether even pages have headers and footers of their own. */
  readonly hasEvenPages: boolean;
}

/** Reads everything that is printed. Endnotes come after the text. */
export function printedDocumentOf(state: PackageState): PrintedDocument {
  const reader = new OutlineReader(state, true);
  const body = bodyOf(state);
  const blocks = [...reader.blocksIn(body), ...reader.countedNotes("endnote")];
  const readMargin = marginReader(state, reader);
  let [headers, footers]: Margins[] = [{}, {}];
  const sections = sectionsIn(blocks, child(body, "w:sectPr")).map((section) => {
    headers = { ...headers, ...readMargin(section.properties, "w:headerReference") };
    footers = { ...footers, ...readMargin(section.properties, "w:footerReference") };
    return { ...section, headers, footers };
  });
  const settings = relatedXml(state, "settings");
  return { sections, hasEvenPages: switchOf(child(settings, "w:evenAndOddHeaders")) ?? false };
}

/** Reads the headers or footers that a section states. The others are those of the section before. */
function marginReader(state: PackageState, reader: OutlineReader) {
  const main = mainPartOf(state);
  const known = new Map<string, readonly OutlineBlock[]>();
  return (section: XmlElement | undefined, name: string): Margins => {
    const margins: Partial<Record<PageKind, readonly OutlineBlock[]>> = {};
    for (const { attributes } of childrenNamed(section, name)) {
      const part = relationshipById(state, main, attributes["r:id"])?.target;
      if (!part || !hasPart(state, part)) continue;
      if (!known.has(part)) known.set(part, reader.marginIn(part));
      const kind = attributes["w:type"];
      margins[kind === "first" || kind === "even" ? kind : "default"] = known.get(part)!;
    }
    return margins;
  };
}

function sectionsIn(blocks: readonly OutlineBlock[], last: XmlElement | undefined) {
  const sections: Pick<PrintedSection, "blocks" | "properties">[] = [];
  let own: OutlineBlock[] = [];
  for (const block of blocks) {
    own.push(block);
    if (block.kind !== "paragraph" || !block.section) continue;
    sections.push({ blocks: own, properties: block.section });
    own = [];
  }
  return [...sections, { blocks: own, properties: last }];
}
