import type { PackageState } from "../package/package.ts";
import { cached, child, childrenNamed, element, type XmlElement } from "../xml/tree.ts";
import { relatedXml } from "./parts.ts";
import { isTrue, propertyValue } from "./properties.ts";

/** What a style applies to. */
export type StyleType = "paragraph" | "character" | "table" | "numbering";

/** A style definition. */
export interface Style {
  readonly id: string;
  readonly name: string;
  readonly type: string;
  readonly element: XmlElement;
}

/** The styles of a document. The object is cached until the styles part changes. */
export interface StyleSheet {
  readonly all: readonly Style[];
  /** The `w:docDefaults` element. */
  readonly defaults: XmlElement | undefined;
  /** The style with this id, else with this name in any case; ids are translated, names are not. */
  find(type: StyleType, idOrName: string): Style | undefined;
  /** The style with this id, else the type's default, preceded by the styles that it is based on. */
  chain(type: StyleType, id: string | undefined): readonly Style[];
}

/** Real styles have a dozen others below them. A hostile file could have thousands below that of each paragraph. */
const LONGEST_CHAIN = 100;

const NO_STYLES = element("w:styles");

/** The styles of a document, which may have none. */
export function styleSheetOf(state: PackageState): StyleSheet {
  return readStyleSheet(relatedXml(state, "styles") ?? NO_STYLES);
}

/** The id in a paragraph's `w:pStyle`. */
export function styleIdOf(paragraph: XmlElement): string | undefined {
  return styleNamedIn(paragraph) || undefined;
}

/** Cached, because each piece of a paragraph's text asks for it. */
const styleNamedIn = cached(
  (paragraph: XmlElement): string => propertyValue(child(paragraph, "w:pPr"), "w:pStyle") ?? "",
);

/** The `w:pPr` elements that apply to a paragraph, the strongest first. */
export function paragraphLayersOf(styles: StyleSheet, paragraph: XmlElement): XmlElement[] {
  const owners = styles.chain("paragraph", styleIdOf(paragraph)).map((style) => style.element);
  return [...owners, paragraph].flatMap((owner) => child(owner, "w:pPr") ?? []).reverse();
}

/** 1 to 9 for a heading, else `null`. */
export function headingLevelOf(styles: StyleSheet, paragraph: XmlElement): number | null {
  const name = styles.chain("paragraph", styleIdOf(paragraph)).at(-1)?.name ?? "";
  const named = /^heading ([1-9])$/i.exec(name)?.[1];
  if (named) return Number(named);
  const levels = paragraphLayersOf(styles, paragraph).map((layer) =>
    propertyValue(layer, "w:outlineLvl"),
  );
  const level = Number(levels.find((each) => each !== undefined));
  return level >= 0 && level < 9 ? level + 1 : null;
}

/**
 * The paragraph style to which a field refers: by the level of a heading, by its name, or by the name that it has in
 * the language of the program, whose blanks and accented letters its id lacks.
 */
export function styleReferredTo({ all, find }: StyleSheet, name: string): Style | undefined {
  const id = name.replace(/[^a-z\d]/gi, "").toLowerCase();
  return (
    find("paragraph", /^[1-9]$/.test(name) ? `heading ${name}` : name) ??
    all.find((style) => style.type === "paragraph" && style.id.toLowerCase() === id)
  );
}

const readStyleSheet = cached((root: XmlElement): StyleSheet => {
  const all = childrenNamed(root, "w:style").map(readStyle);
  const byId = new Map(all.map((style) => [`${style.type} ${style.id}`, style]));
  const chains: Record<StyleType, Map<string | undefined, Style[]>> = {
    paragraph: new Map(),
    character: new Map(),
    table: new Map(),
    numbering: new Map(),
  };

  function buildChain(type: StyleType, id: string | undefined): Style[] {
    const chain: Style[] = [];
    let style =
      byId.get(`${type} ${id}`) ??
      all.findLast((each) => each.type === type && isTrue(each.element.attributes["w:default"]));
    while (style && !chain.includes(style) && chain.length < LONGEST_CHAIN) {
      chain.unshift(style);
      style = byId.get(`${type} ${propertyValue(style.element, "w:basedOn")}`);
    }
    return chain;
  }

  return {
    all,
    defaults: child(root, "w:docDefaults"),
    find: (type, idOrName) =>
      byId.get(`${type} ${idOrName}`) ??
      all.find(
        (style) => style.type === type && style.name.toLowerCase() === idOrName.toLowerCase(),
      ),
    chain: (type, id) => chains[type].getOrInsertComputed(id, () => buildChain(type, id)),
  };
});

function readStyle(definition: XmlElement): Style {
  const { "w:styleId": id = "", "w:type": type = "paragraph" } = definition.attributes;
  return { id, type, name: propertyValue(definition, "w:name") ?? id, element: definition };
}
