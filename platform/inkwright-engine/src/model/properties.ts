import {
  type Attributes,
  child,
  element,
  elementsOf,
  isSameXml,
  localName,
  withChildren,
  without,
  type XmlElement,
} from "../xml/tree.ts";

const order = (names: string) => names.split(" ");

/** The order that the schema demands of each property element's children. */
const ORDERS: Record<string, string[]> = {
  "w:rPr": order(
    "ins del moveFrom moveTo rStyle rFonts b bCs i iCs caps smallCaps strike dstrike outline shadow emboss imprint noProof snapToGrid vanish webHidden color spacing w kern position sz szCs highlight u effect bdr shd fitText vertAlign rtl cs em lang eastAsianLayout specVanish oMath * rPrChange",
  ),
  "w:pPr": order(
    "pStyle keepNext keepLines pageBreakBefore framePr widowControl numPr suppressLineNumbers pBdr shd tabs suppressAutoHyphens kinsoku wordWrap overflowPunct topLinePunct autoSpaceDE autoSpaceDN bidi adjustRightInd snapToGrid spacing ind contextualSpacing mirrorIndents suppressOverlap jc textDirection textAlignment textboxTightWrap outlineLvl divId cnfStyle * rPr sectPr pPrChange",
  ),
  "w:trPr": order("* ins del trPrChange"),
  "w:tcPr": order(
    "cnfStyle tcW gridSpan hMerge vMerge tcBorders shd noWrap tcMar textDirection tcFitText vAlign hideMark headers * cellIns cellDel cellMerge tcPrChange",
  ),
  "w:sectPr": order(
    "headerReference footerReference footnotePr endnotePr type pgSz pgMar paperSrc pgBorders lnNumType pgNumType cols formProt vAlign noEndnote titlePg textDirection bidi rtlGutter docGrid printerSettings * sectPrChange",
  ),
  "w:settings": order(
    "writeProtection view zoom removePersonalInformation removeDateAndTime doNotDisplayPageBoundaries displayBackgroundShape printPostScriptOverText printFractionalCharacterWidth printFormsData embedTrueTypeFonts embedSystemFonts saveSubsetFonts saveFormsData mirrorMargins alignBordersAndEdges bordersDoNotSurroundHeader bordersDoNotSurroundFooter gutterAtTop hideSpellingErrors hideGrammaticalErrors activeWritingStyle proofState formsDesign attachedTemplate linkStyles stylePaneFormatFilter stylePaneSortMethod documentType mailMerge revisionView trackRevisions *",
  ),
};

const TWIPS_PER_UNIT: Record<string, number> = {
  pt: 20,
  pc: 240,
  pi: 240,
  in: 1440,
  cm: 1440 / 2.54,
  mm: 144 / 2.54,
  px: 15,
};

/** A property element that has only a value. */
export function valued(name: string, value: string | number): XmlElement {
  return element(name, { "w:val": String(value) });
}

/** The `w:val` of the property of that name. */
export function propertyValue(
  properties: XmlElement | undefined,
  name: string,
): string | undefined {
  return child(properties, name)?.attributes["w:val"];
}

/** Word's own limit. */
const MAX_COLUMNS = 63;

/** How many of a table's columns the property of that name states, such as `w:gridSpan`. */
export function columnsIn(properties: XmlElement | undefined, name: string, least: number): number {
  const stated = Math.trunc(Number(propertyValue(properties, name))) || 0;
  return Math.min(MAX_COLUMNS, Math.max(least, stated));
}

/** What an on/off property says, or `null` when it is absent. */
export function switchOf(property: XmlElement | undefined): boolean | null {
  return property ? isTrue(property.attributes["w:val"] ?? "1") : null;
}

/** Whether the text of an on/off attribute means on. */
export function isTrue(value: string | undefined): boolean {
  return value === "1" || value === "true" || value === "on";
}

/** A length in twentieths of a point. The strict format writes lengths with units. */
export function twipsOf(value: string | undefined): number | undefined {
  const number = Number.parseFloat(value ?? "");
  if (!Number.isFinite(number)) return undefined;
  return number * (TWIPS_PER_UNIT[value!.slice(-2)] ?? 1);
}

/** A font size in points, from a value in half-points or with a unit. */
export function fontSizeOf(value: string | undefined): number | undefined {
  const size = twipsOf(value);
  return size === undefined ? undefined : size / (/[a-z]$/.test(value!) ? 20 : 2);
}

/** Sets one child of a property element at its place in the schema's order; `null` removes it. */
export function withProperty(
  properties: XmlElement,
  name: string,
  property: XmlElement | null,
): XmlElement {
  if (!property) return without(properties, name);
  if (isSameXml(child(properties, name), property)) return properties;
  const children = elementsOf(without(properties, name));
  const rank = rankIn(properties.name, name);
  // Some programs write a section's properties first, before the paragraph's style.
  const last = children.findLastIndex((each) => rankIn(properties.name, each.name) <= rank);
  return withChildren(properties, children.toSpliced(last + 1, 0, property));
}

/** The children of the property element `name` in the schema's order. */
export function inSchemaOrder(name: string, properties: readonly XmlElement[]): XmlElement[] {
  return properties.toSorted((a, b) => rankIn(name, a.name) - rankIn(name, b.name));
}

/** Changes some attributes of a property, which is added if needed; `undefined` removes one. */
export function withPropertyAttributes(
  properties: XmlElement,
  name: string,
  changes: Readonly<Record<string, string | undefined>>,
): XmlElement {
  const merged = Object.entries({ ...child(properties, name)?.attributes, ...changes });
  const kept = Object.fromEntries(merged.filter(([, value]) => value !== undefined)) as Attributes;
  return withProperty(properties, name, Object.keys(kept).length > 0 ? element(name, kept) : null);
}

/**
 * Changes the property element `name` of a run, paragraph, row or cell, or the `w:rPr` of a `w:pPr`.
 * A missing one starts empty, and one that ends empty is left out.
 */
export function updateProperties(
  owner: XmlElement,
  name: string,
  change: (properties: XmlElement) => XmlElement,
): XmlElement {
  const old = child(owner, name) ?? element(name);
  const properties = change(old);
  if (properties === old) return owner;
  const kept = elementsOf(properties).length > 0 ? properties : null;
  if (owner.name === "w:pPr") return withProperty(owner, name, kept);
  const rest = elementsOf(without(owner, name));
  const at = rest[0]?.name === "w:tblPrEx" ? 1 : 0;
  return withChildren(owner, kept ? rest.toSpliced(at, 0, kept) : rest);
}

/** The run properties of a paragraph's mark. */
export function markPropertiesOf(paragraph: XmlElement): XmlElement | undefined {
  return child(child(paragraph, "w:pPr"), "w:rPr");
}

/** Changes the run properties of a paragraph's mark. */
export function updateMark(
  paragraph: XmlElement,
  change: (properties: XmlElement) => XmlElement,
): XmlElement {
  return updateProperties(paragraph, "w:pPr", (properties) =>
    updateProperties(properties, "w:rPr", change),
  );
}

function rankIn(parent: string, name: string): number {
  const names = ORDERS[parent] ?? [];
  const rank = name.startsWith("w:") ? names.indexOf(localName(name)) : -1;
  return rank < 0 ? names.indexOf("*") : rank;
}
