import { fontFamily, lineHeightOf } from "../../model/fonts.ts";
import { HIGHLIGHT_COLORS } from "../../model/formatting.ts";
import {
  attributeIn,
  isOnIn,
  type Layers,
  layersNamed,
  propertyIn,
  twipsIn,
  valueIn,
} from "../../model/layers.ts";
import { fontIn, fontSizeIn, isComplexIn, type Look } from "../../model/look.ts";
import { indentsIn, spacingIn } from "../../model/paragraph-layout.ts";
import { border, color, css, type Declarations, length, shading } from "./css.ts";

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

const SCRIPT_SCALE = 0.65;

/** The CSS of text with these run properties. */
export function runStyle(
  look: Look,
  layers: Layers,
  isComplex = isComplexIn(layers),
): Declarations {
  const script = valueIn(layers, "w:vertAlign");
  const isScript = script === "superscript" || script === "subscript";
  // In half points.
  const offset = Number(valueIn(layers, "w:position") ?? 0);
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
    "vertical-align": isScript
      ? script === "superscript"
        ? "super"
        : "sub"
      : offset !== 0 && `${offset / 2}pt`,
    "line-height": (isScript || offset !== 0) && 0,
    "letter-spacing": length(twipsIn(layers, "w:spacing", "w:val")),
    color: color(valueIn(layers, "w:color")) ?? fill.color,
    "background-color": Object.hasOwn(HIGHLIGHT_COLORS, highlight)
      ? HIGHLIGHT_COLORS[highlight]
      : fill["background-color"],
    border: border(propertyIn(layers, "w:bdr")),
    display: isOnIn(layers, "w:vanish") && "var(--hidden-text)",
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
  const spacing = (side: "before" | "after") => length(spacingIn(layers, side, alike[side]));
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
