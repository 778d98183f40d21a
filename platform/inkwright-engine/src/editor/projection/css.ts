import { fillOf, isDark, rgbOf } from "../../model/colors.ts";
import type { XmlElement } from "../../xml/tree.ts";

// Every value from a document goes through one of these functions, so that a file can't inject CSS.

/** CSS declarations by property. Those without a value are left out. */
export type Declarations = Record<string, string | number | false | undefined>;

const BORDER_STYLES: Record<string, string> = {
  double: "double",
  dotted: "dotted",
  dashed: "dashed",
  dashSmallGap: "dashed",
  dotDash: "dashed",
};

/** The text of a `style` attribute. */
export function css(declarations: Declarations): string {
  let text = "";
  for (const [property, value] of Object.entries(declarations)) {
    if (value !== undefined && value !== false) text += `${property}:${value};`;
  }
  return text;
}

/** A length in twips as CSS; nothing for none or zero. */
export function length(twips: number | undefined): string | undefined {
  return twips ? `${Math.round(twips * 5) / 100}pt` : undefined;
}

/** Six hexadecimal digits as a CSS colour; nothing for "auto" and anything else. */
export function color(value: string | undefined): string | undefined {
  return rgbOf(value) && `#${value}`;
}

/** The declarations for a `w:shd` element. Text of automatic colour turns white on a dark fill. */
export function shading(property: XmlElement | undefined): Declarations {
  const fill = fillOf(property);
  return fill
    ? { "background-color": `rgb(${fill.join(" ")})`, color: isDark(fill) && "#fff" }
    : {};
}

/** A border element as the value of a CSS border; nothing when it draws no line. */
export function border(property: XmlElement | undefined): string | undefined {
  const { "w:val": kind = "nil", "w:sz": eighths, "w:color": ink } = property?.attributes ?? {};
  if (kind === "nil" || kind === "none") return undefined;
  const style = Object.hasOwn(BORDER_STYLES, kind) ? BORDER_STYLES[kind] : "solid";
  const pixels = Math.max(
    style === "double" ? 3 : 1,
    Math.min(16, Math.round((Number(eighths) || 0) / 6)),
  );
  return `${pixels}px ${style} ${color(ink) ?? "#000"}`;
}
