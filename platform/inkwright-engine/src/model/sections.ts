import type { PackageState } from "../package/package.ts";
import { child, childrenNamed, type XmlElement } from "../xml/tree.ts";
import { blocksOf, sectionOf } from "./blocks.ts";
import { bodyOf } from "./parts.ts";
import { isTrue, twipsOf } from "./properties.ts";

/** A page's size and margins, in twips. */
export interface PageSetup {
  width: number;
  height: number;
  top: number;
  right: number;
  bottom: number;
  left: number;
  header: number;
  footer: number;
}

/** Where a column of text stands, in points. */
export interface Column {
  left: number;
  width: number;
}

const SMALLEST_COLUMN = 36;

/** Word's own limit. */
const MOST_COLUMNS = 45;

/** The page setup of a `w:sectPr`. Missing values default to those of a letter page. */
export function pageSetupOf(section: XmlElement | undefined): PageSetup {
  const size = child(section, "w:pgSz")?.attributes;
  const margins = child(section, "w:pgMar")?.attributes;
  const margin = (name: string, fallback: number) =>
    Math.abs(twipsOf(margins?.[`w:${name}`]) ?? fallback);
  return {
    width: Math.abs(twipsOf(size?.["w:w"]) || 12_240),
    height: Math.abs(twipsOf(size?.["w:h"]) || 15_840),
    top: margin("top", 1440),
    right: margin("right", 1440),
    bottom: margin("bottom", 1440),
    left: margin("left", 1440),
    header: margin("header", 720),
    footer: margin("footer", 720),
  };
}

/** The columns that a `w:sectPr` makes of a text area, in points. */
export function textColumnsOf(section: XmlElement | undefined, { left, width }: Column): Column[] {
  const stated = child(section, "w:cols");
  const own = childrenNamed(stated, "w:col").map(({ attributes }) => ({
    width: (twipsOf(attributes["w:w"]) ?? 0) / 20,
    space: (twipsOf(attributes["w:space"]) ?? 0) / 20,
  }));
  const count = Math.min(MOST_COLUMNS, Number(stated?.attributes["w:num"]) || 1);
  const space = (twipsOf(stated?.attributes["w:space"]) ?? 720) / 20;
  const equal = { width: (width + space) / count - space, space };
  const isEqual = isTrue(stated?.attributes["w:equalWidth"] ?? "1");
  const sizes = own.length > 1 && !isEqual ? own : Array.from({ length: count }, () => equal);
  if (sizes.some((each) => each.width < SMALLEST_COLUMN)) return [{ left, width }];
  let x = left;
  return sizes.map((each) => {
    const column = { left: x, width: each.width };
    x += each.width + each.space;
    return column;
  });
}

/** The `w:sectPr` that applies to a block of the body, or to the last section for any other element. */
export function sectionAt(
  state: PackageState,
  block: XmlElement | undefined,
): XmlElement | undefined {
  const body = bodyOf(state);
  const blocks = blocksOf(body);
  const index = block ? blocks.indexOf(block) : -1;
  const closing = index < 0 ? undefined : blocks.slice(index).find(sectionOf);
  return closing ? sectionOf(closing) : child(body, "w:sectPr");
}
