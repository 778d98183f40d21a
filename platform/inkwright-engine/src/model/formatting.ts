import type { FigureHeight } from "@kyr/node-kit/raised-figures.ts";
import { child, type XmlElement } from "../xml/tree.ts";
import { isOnIn, type Layers, valueIn } from "./layers.ts";
import { fontSizeOf, propertyValue, switchOf } from "./properties.ts";

/** The direct formatting of text. `null` means that the text says nothing, so its style decides. */
export interface Formatting {
  font: string | null;
  bold: boolean | null;
  italic: boolean | null;
  /** In points. */
  fontSize: number | null;
  /** "#RRGGBB", or "none" for the automatic colour. */
  color: string | null;
  /** A key of `HIGHLIGHT_COLORS`, or "none". */
  highlight: string | null;
  underline: boolean | null;
  strikeout: boolean | null;
  verticalAlign: "superscript" | "subscript" | "baseline" | null;
}

/** The only highlight colours that the format has, by name. */
export const HIGHLIGHT_COLORS: Readonly<Record<string, string>> = {
  yellow: "#FFFF00",
  green: "#00FF00",
  cyan: "#00FFFF",
  magenta: "#FF00FF",
  blue: "#0000FF",
  red: "#FF0000",
  darkBlue: "#000080",
  darkCyan: "#008080",
  darkGreen: "#008000",
  darkMagenta: "#800080",
  darkRed: "#800000",
  darkYellow: "#808000",
  darkGray: "#808080",
  lightGray: "#C0C0C0",
  black: "#000000",
  white: "#FFFFFF",
};

/** Reads a `w:rPr` element. Text marked as that of a complex script has some properties of its own. */
export function formattingOf(properties: XmlElement | undefined): Formatting {
  const isComplex =
    switchOf(child(properties, "w:rtl")) || switchOf(child(properties, "w:cs")) || false;
  const own = (name: string) => (isComplex ? `${name}Cs` : name);
  const fonts = child(properties, "w:rFonts")?.attributes;
  const color = propertyValue(properties, "w:color");
  const underline = propertyValue(properties, "w:u");
  return {
    font: (isComplex ? fonts?.["w:cs"] : (fonts?.["w:ascii"] ?? fonts?.["w:hAnsi"])) ?? null,
    bold: switchOf(child(properties, own("w:b"))),
    italic: switchOf(child(properties, own("w:i"))),
    fontSize: fontSizeOf(propertyValue(properties, own("w:sz"))) ?? null,
    color: color === undefined ? null : color === "auto" ? "none" : `#${color.toUpperCase()}`,
    highlight: propertyValue(properties, "w:highlight") ?? null,
    underline: underline === undefined ? null : underline !== "none",
    strikeout: switchOf(child(properties, "w:strike")),
    verticalAlign: verticalAlignOf(properties),
  };
}

/** Some programs write raised text as text of a smaller size that is moved up. */
function verticalAlignOf(properties: XmlElement | undefined): Formatting["verticalAlign"] {
  const align = propertyValue(properties, "w:vertAlign");
  if (align === "superscript" || align === "subscript" || align === "baseline") return align;
  const offset = Number(propertyValue(properties, "w:position") ?? 0);
  if (!offset || !child(properties, "w:sz")) return null;
  return offset > 0 ? "superscript" : "subscript";
}

/** Whether text with these `w:rPr` layers is struck out. */
export function isStruckOutIn(layers: Layers): boolean {
  return isOnIn(layers, "w:strike") || isOnIn(layers, "w:dstrike");
}

/** Whether text with these `w:rPr` layers is raised or lowered. */
export function figureHeightIn(layers: Layers): FigureHeight | undefined {
  const value = valueIn(layers, "w:vertAlign");
  return value === "superscript" || value === "subscript" ? value : undefined;
}

/** What formatting does to the meaning of a text. */
export interface TextMarks {
  isStruckOut: boolean;
  height: FigureHeight | undefined;
}

/** The marks of text with these `w:rPr` layers, of which `direct` is its own. */
export function marksOf(layers: Layers, direct: XmlElement | undefined): TextMarks {
  return { isStruckOut: isStruckOutIn(layers), height: heightOf(layers, direct) };
}

/** As `figureHeightIn`, for text that may be raised only by its own size and position. */
export function heightOf(layers: Layers, direct: XmlElement | undefined): FigureHeight | undefined {
  const own = verticalAlignOf(direct);
  return own === "superscript" || own === "subscript" ? own : figureHeightIn(layers);
}
