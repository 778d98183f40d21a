import type { PackageState } from "../package/package.ts";
import { child, type XmlElement } from "../xml/tree.ts";
import { blocksOf, sectionOf } from "./blocks.ts";
import { bodyOf } from "./parts.ts";
import { twipsOf } from "./properties.ts";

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
