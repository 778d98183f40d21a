import { HIGHLIGHT_COLORS } from "../../model/formatting.ts";
import { isTrue, twipsOf } from "../../model/properties.ts";
import { childrenNamed } from "../../xml/tree.ts";
import { border, color, css, type Declarations, length, shading } from "./css.ts";
import { fontFamily, lineHeightOf } from "./fonts.ts";
import {
  attributeIn,
  isOnIn,
  type Layers,
  layersNamed,
  propertyIn,
  twipsIn,
  valueIn,
} from "./layers.ts";
import { fontIn, fontSizeIn, isComplexIn, type Look } from "./look.ts";
import type { TabStop } from "./tabs.ts";

/** A paragraph's indents in twips; `firstLine` is negative when it hangs. */
export interface Indents {
  left: number;
  right: number;
  firstLine: number;
}

const UNDERLINES: Record<string, string> = {
  double: "double",
  dotted: "dotted",
  dash: "dashed",
  wave: "wavy",
};
const ALIGNMENTS: Record<string, string> = {
  center: "center",
  right: "end",
  end: "end",
  both: "justify",
  distribute: "justify",
};

/** What "automatic" spacing amounts to, in twips. */
const AUTO_SPACING = 280;
const SCRIPT_SCALE = 0.65;

/** The CSS of text with these run properties. */
export function runStyle(
  look: Look,
  layers: Layers,
  isComplex = isComplexIn(layers),
): Declarations {
  const script = valueIn(layers, "w:vertAlign");
  const isScript = script === "superscript" || script === "subscript";
  const underline = valueIn(layers, "w:u") ?? "none";
  const isStruck = isOnIn(layers, "w:strike") || isOnIn(layers, "w:dstrike");
  const lines = [underline !== "none" && "underline", isStruck && "line-through"]
    .filter(Boolean)
    .join(" ");
  const highlight = valueIn(layers, "w:highlight") ?? "";
  const fill = shading(propertyIn(layers, "w:shd"));
  return {
    "font-family": fontFamily(fontIn(look, layers, isComplex)),
    "font-size": `${fontSizeIn(layers, isComplex) * (isScript ? SCRIPT_SCALE : 1)}pt`,
    "font-weight": isOnIn(layers, isComplex ? "w:bCs" : "w:b") && 700,
    "font-style": isOnIn(layers, isComplex ? "w:iCs" : "w:i") && "italic",
    "font-variant": isOnIn(layers, "w:smallCaps") && "small-caps",
    "text-transform": isOnIn(layers, "w:caps") && "uppercase",
    "text-decoration":
      lines !== "" &&
      `${lines} ${Object.hasOwn(UNDERLINES, underline) ? UNDERLINES[underline] : "solid"}`,
    "vertical-align": isScript && (script === "superscript" ? "super" : "sub"),
    "line-height": isScript && 0,
    "letter-spacing": length(twipsIn(layers, "w:spacing", "w:val")),
    color: color(valueIn(layers, "w:color")) ?? fill.color,
    "background-color": Object.hasOwn(HIGHLIGHT_COLORS, highlight)
      ? HIGHLIGHT_COLORS[highlight]
      : fill["background-color"],
    border: border(propertyIn(layers, "w:bdr")),
    display: isOnIn(layers, "w:vanish") && "var(--hidden-text)",
  };
}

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
 * Identifies the box that a paragraph's borders draw; nothing without borders. Neighbours with the same
 * box share one.
 */
export function boxOf(layers: Layers): string | undefined {
  const borders = layersNamed(layers, "w:pBdr");
  const lines = borders.length > 0 && css(paragraphBorders(borders, 0));
  if (!lines) return undefined;
  const { left, right, firstLine } = indentsIn(layers);
  return `${lines}${left + Math.min(0, firstLine)} ${right}`;
}

/**
 * The CSS of a paragraph. `text` are the run properties that set the height of its lines, `alike`
 * says which of its neighbours have its style, and `boxed` which of them share its box.
 */
export function paragraphStyle(
  look: Look,
  layers: Layers,
  text: Layers,
  alike: { before: boolean; after: boolean },
  boxed: { before: boolean; after: boolean },
): Declarations {
  const { left, right, firstLine } = indentsIn(layers);
  const hanging = Math.max(0, -firstLine);
  const font = fontIn(look, text);
  const spacing = (side: "before" | "after") => {
    if (alike[side] && isOnIn(layers, "w:contextualSpacing")) return undefined;
    const isAuto = isTrue(attributeIn(layers, "w:spacing", `w:${side}Autospacing`));
    return length(
      isAuto ? AUTO_SPACING : Math.max(0, twipsIn(layers, "w:spacing", `w:${side}`) ?? 0),
    );
  };
  const alignment = valueIn(layers, "w:jc") ?? "";
  const borders = layersNamed(layers, "w:pBdr");
  return {
    "font-family": fontFamily(font),
    "font-size": `${fontSizeIn(text)}pt`,
    "line-height": lineHeight(layers, lineHeightOf(font)),
    "margin-top": !boxed.before && spacing("before"),
    "margin-bottom": !boxed.after && spacing("after"),
    // The block clips what it draws, so a hanging line needs padding to hang into.
    "margin-inline-start": length(left - hanging),
    "padding-inline-start": length(hanging),
    "margin-inline-end": length(right),
    "text-indent": length(firstLine),
    "text-align": Object.hasOwn(ALIGNMENTS, alignment) && ALIGNMENTS[alignment],
    direction: isOnIn(layers, "w:bidi") && "rtl",
    ...shading(propertyIn(layers, "w:shd")),
    ...paragraphBorders(borders, hanging),
    ...(boxed.before && {
      "border-top": border(propertyIn(borders, "w:between")),
      "padding-top": spacing("before"),
    }),
    ...(boxed.after && { "border-bottom": undefined, "padding-bottom": spacing("after") }),
  };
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

function lineHeight(layers: Layers, single: number): string | undefined {
  const line = twipsIn(layers, "w:spacing", "w:line");
  const rule = attributeIn(layers, "w:spacing", "w:lineRule");
  if (!line || line < 0) return String(single);
  if (rule === "exact") return length(line);
  return rule === "atLeast"
    ? `max(${length(line)},${single}em)`
    : ((single * line) / 240).toFixed(3);
}

function paragraphBorders(layers: Layers, hanging: number): Declarations {
  const declarations: Declarations = {};
  for (const side of ["top", "bottom", "left", "right"]) {
    const property = propertyIn(layers, `w:${side}`);
    declarations[`border-${side}`] = border(property);
    const space = 20 * Number(property?.attributes["w:space"] ?? 0);
    if (border(property))
      declarations[`padding-${side}`] = length(side === "left" ? space + hanging : space);
  }
  return declarations;
}
