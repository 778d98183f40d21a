import { inSchemaOrder } from "../model/properties.ts";
import { child, element, elementsOf, type XmlElement } from "../xml/tree.ts";

const names = (list: string) => new Set(list.split(" ").map((name) => `w:${name}`));

/** The properties that are brought along, by what has them. */
const PROPERTIES: Record<string, ReadonlySet<string>> = {
  "w:rPr": names(
    "rFonts b bCs i iCs caps smallCaps strike dstrike outline shadow emboss imprint color spacing w kern position sz szCs highlight u effect bdr shd vertAlign rtl cs em lang",
  ),
  "w:pPr": names(
    "keepNext keepLines pageBreakBefore widowControl pBdr shd tabs suppressAutoHyphens kinsoku wordWrap overflowPunct topLinePunct autoSpaceDE autoSpaceDN bidi snapToGrid spacing ind contextualSpacing mirrorIndents jc textDirection textAlignment outlineLvl",
  ),
  "w:tblPr": names(
    "bidiVisual tblStyleRowBandSize tblStyleColBandSize tblW jc tblCellSpacing tblInd tblBorders shd tblLayout tblCellMar tblLook",
  ),
  "w:trPr": names(
    "gridBefore gridAfter wBefore wAfter cantSplit trHeight tblHeader tblCellSpacing jc",
  ),
  "w:tcPr": names(
    "tcW gridSpan vMerge tcBorders shd noWrap tcMar textDirection tcFitText vAlign hideMark",
  ),
};

/** What properties consist of: tab stops, and the sides of borders and margins. */
const PARTS = names("tab top left start bottom right end between bar insideH insideV tl2br tr2bl");

const VALUE = /^w:(?!rsid|id$|author$|date$)\w+$/;

/** The property element `name` of an owner, with what may be brought along. */
export function plainProperties(
  owner: XmlElement | undefined,
  name: string,
  added: readonly (XmlElement | undefined)[] = [],
): XmlElement[] {
  const kept = elementsOf(child(owner, name)).filter((each) => PROPERTIES[name]!.has(each.name));
  const all = [...added.flatMap((each) => each ?? []), ...kept.map(plainProperty)];
  return all.length > 0 ? [element(name, undefined, inSchemaOrder(name, all))] : [];
}

/** A property with nothing but values in it, and no ids or names of authors. */
export function plainProperty({ name, attributes, children }: XmlElement): XmlElement {
  const values = Object.entries(attributes).filter(([each]) => VALUE.test(each));
  const parts = children.flatMap((node) =>
    typeof node === "object" && PARTS.has(node.name) ? plainProperty(node) : [],
  );
  return element(name, Object.fromEntries(values), parts);
}
