import type { PackageState } from "../package/package.ts";
import { cached, child, descendant, type XmlElement } from "../xml/tree.ts";
import { isOnIn, type Layers, layersNamed, valueIn } from "./layers.ts";
import { type ListItem, type ListReader, listReaderOf } from "./numbering.ts";
import { relatedXml } from "./parts.ts";
import { fontSizeOf, propertyValue, twipsOf } from "./properties.ts";
import { type StyleSheet, styleIdOf, styleSheetOf } from "./styles.ts";

/**
 * Everything outside the text that determines its appearance. The object is reused until one of its
 * inputs changes.
 */
export interface Look {
  readonly styles: StyleSheet;
  readonly itemOf: ListReader;
  readonly theme: XmlElement | undefined;
  /** The distance between default tab stops, in twips. */
  readonly defaultTab: number;
  /** Whether the spaces below a paragraph and above the next one add up. Otherwise the larger one counts. */
  readonly addsSpaces: boolean;
}

/** An edit that changes nothing of the look keeps the same object, by which the editor remembers what it has drawn. */
const looks = new WeakMap<ListReader, Look>();

/** The look of a document. Cached, because each run of a text may ask for it. */
export const lookOf = cached((state: PackageState): Look => {
  const itemOf = listReaderOf(state);
  const theme = relatedXml(state, "theme");
  const settings = relatedXml(state, "settings");
  const defaultTab = twipsOf(propertyValue(settings, "w:defaultTabStop")) || 720;
  const addsSpaces = isOnIn(
    layersNamed([settings], "w:compat"),
    "w:doNotUseHTMLParagraphAutoSpacing",
  );
  const known = looks.get(itemOf);
  const look = { styles: styleSheetOf(state), itemOf, theme, defaultTab, addsSpaces };
  const isSame = (["theme", "defaultTab", "addsSpaces"] as const).every(
    (key) => known?.[key] === look[key],
  );
  if (known && isSame) return known;
  looks.set(itemOf, look);
  return look;
});

/** The `w:pPr` layers of a paragraph. `tableStyles` are the style elements of its cell, the strongest first. */
export function paragraphLayers(
  look: Look,
  paragraph: XmlElement,
  tableStyles: Layers = [],
): XmlElement[] {
  const own = layersNamed([paragraph, ...paragraphStyles(look, paragraph)], "w:pPr");
  const item: ListItem | null = look.itemOf(paragraph);
  // A list's indents rank below the layer that names the list, and above all weaker layers.
  const naming = own.findIndex((layer) => child(layer, "w:numPr"));
  const listed = own.toSpliced(naming + 1, 0, ...layersNamed([item?.definition], "w:pPr"));
  return [
    ...listed,
    ...layersNamed([...tableStyles, child(look.styles.defaults, "w:pPrDefault")], "w:pPr"),
  ];
}

/** The `w:rPr` layers of text in a paragraph, whose own properties are `direct`. */
export function runLayers(
  look: Look,
  paragraph: XmlElement,
  direct: XmlElement | undefined,
  tableStyles: Layers = [],
): XmlElement[] {
  // The entries of a table of contents are links, but are not styled as links.
  const isContents = /^toc \d$/i.test(
    look.styles.chain("paragraph", styleIdOf(paragraph)).at(-1)?.name ?? "",
  );
  const characterStyles = look.styles
    .chain("character", propertyValue(direct, "w:rStyle"))
    .filter(({ name }) => !isContents || name !== "Hyperlink")
    .map(({ element }) => element);
  const owners = [
    ...characterStyles.reverse(),
    ...paragraphStyles(look, paragraph),
    ...tableStyles,
    child(look.styles.defaults, "w:rPrDefault"),
  ];
  return [...(direct ? [direct] : []), ...layersNamed(owners, "w:rPr")];
}

/**
 * Whether text is marked as that of a complex script, such as Hebrew or Arabic. The format has a font,
 * size, weight and slant of their own for those.
 */
export function isComplexIn(layers: Layers): boolean {
  return isOnIn(layers, "w:rtl") || isOnIn(layers, "w:cs");
}

/** The name of the font of text, with theme fonts resolved. */
export function fontIn({ theme }: Look, layers: Layers, isComplex = isComplexIn(layers)): string {
  const [direct, themeRole, face, usual] = isComplex
    ? ["w:cs", "w:cstheme", "a:cs", "Arial"]
    : ["w:ascii", "w:asciiTheme", "a:latin", "Calibri"];
  for (const { attributes } of layersNamed(layers, "w:rFonts")) {
    const role = attributes[themeRole!];
    const themed = role
      ? descendant(theme, role.startsWith("major") ? "a:majorFont" : "a:minorFont")
      : undefined;
    const name =
      child(themed, face!)?.attributes.typeface || attributes[direct!] || (role && usual);
    if (name) return name;
  }
  return "Times New Roman";
}

/** The font size in points. */
export function fontSizeIn(layers: Layers, isComplex = isComplexIn(layers)): number {
  const size = fontSizeOf(valueIn(layers, isComplex ? "w:szCs" : "w:sz")) ?? 0;
  return size > 0 ? size : 10;
}

function paragraphStyles({ styles }: Look, paragraph: XmlElement): XmlElement[] {
  return styles
    .chain("paragraph", styleIdOf(paragraph))
    .map(({ element }) => element)
    .reverse();
}
