import { childrenNamed } from "../xml/tree.ts";
import { attributeIn, isOnIn, type Layers, layersNamed, propertyIn, twipsIn } from "./layers.ts";
import { isTrue, twipsOf } from "./properties.ts";

/** A paragraph's indents in twips; `firstLine` is negative when it hangs. */
export interface Indents {
  left: number;
  right: number;
  firstLine: number;
}

/** A tab stop. */
export interface TabStop {
  /** In twips from the edge of the text area. */
  at: number;
  align: string;
  leader?: string;
}

/** What "automatic" spacing amounts to, in twips. */
const AUTO_SPACING = 280;

/** The indents of a paragraph with these properties. */
export function indentsIn(layers: Layers): Indents {
  const first = layersNamed(layers, "w:ind").find(
    ({ attributes }) => "w:hanging" in attributes || "w:firstLine" in attributes,
  )?.attributes;
  const hanging = twipsOf(first?.["w:hanging"]);
  return {
    left: twipsIn(layers, "w:ind", "w:left", "w:start") ?? 0,
    right: twipsIn(layers, "w:ind", "w:right", "w:end") ?? 0,
    firstLine: hanging ? -hanging : (twipsOf(first?.["w:firstLine"]) ?? 0),
  };
}

/**
 * The space before or after a paragraph, in twips. `isAlike` says whether the neighbour on that side
 * has the same style. Automatic space isn't between the items of a list.
 */
export function spacingIn(layers: Layers, side: "before" | "after", isAlike: boolean): number {
  if (isAlike && isOnIn(layers, "w:contextualSpacing")) return 0;
  if (isTrue(attributeIn(layers, "w:spacing", `w:${side}Autospacing`)))
    return isAlike && propertyIn(layers, "w:numPr") ? 0 : AUTO_SPACING;
  return Math.max(0, twipsIn(layers, "w:spacing", `w:${side}`) ?? 0);
}

/** The tab stops of a paragraph, from left to right. A hanging indent is one too. */
export function tabStopsIn(layers: Layers): TabStop[] {
  const { left, firstLine } = indentsIn(layers);
  const stops = new Map<number, TabStop>(
    firstLine < 0 ? [[left, { at: left, align: "left" }]] : [],
  );
  for (const { attributes } of layersNamed(layers, "w:tabs")
    .reverse()
    .flatMap((tabs) => childrenNamed(tabs, "w:tab"))) {
    const { "w:val": align = "left", "w:leader": leader } = attributes;
    const at = twipsOf(attributes["w:pos"]) ?? 0;
    if (align === "clear" || align === "bar") stops.delete(at);
    else stops.set(at, { at, align, leader });
  }
  return [...stops.values()].sort((a, b) => a.at - b.at);
}
