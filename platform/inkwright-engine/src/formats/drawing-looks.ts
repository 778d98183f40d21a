/*
 * Reads from the XML of drawings how word art and text boxes look. `wordArtIn` knows VML shapes
 * with a text path, while `boxFrameOf` takes DrawingML properties first and falls back to VML
 * attributes. Both find their VML shape with `shapeWith` and read its colours with `colorNamed`.
 * What has no readable colour gets a default or is left out.
 */
import { type Rgb, rgbOf } from "../model/colors.ts";
import { chosenCopy, EMU_PER_POINT, extentOf, textBoxesOf } from "../model/drawings.ts";
import { twipsOf } from "../model/properties.ts";
import { child, descendant, descendants, type XmlElement } from "../xml/tree.ts";
import { type Frame, NO_FRAME, type Stroke } from "./looks.ts";

/** Text that fills the area of its drawing, such as "Draft" across a page. */
export interface WordArt {
  readonly text: string;
  /** Without a "#". */
  readonly color: string;
  /** In half points, so that it fills about its area. */
  readonly size: number;
  /** By how many degrees it is turned clockwise. */
  readonly angle: number;
}

/**
 * Stands in where the extent gives a size of zero.
 */
const USUAL_ART_SIZE = 100;

const SILVER: Rgb = [192, 192, 192];
const NAMED_COLORS = new Map<string, Rgb>([
  ["black", [0, 0, 0]],
  ["white", [255, 255, 255]],
  ["silver", SILVER],
  ["gray", [128, 128, 128]],
  ["red", [255, 0, 0]],
  ["blue", [0, 0, 255]],
]);

/** The colours of a theme that nearly every document has. */
const THEME_COLORS = new Map<string | undefined, Rgb>([
  ["bg1", [255, 255, 255]],
  ["lt1", [255, 255, 255]],
  ["tx1", [0, 0, 0]],
  ["dk1", [0, 0, 0]],
]);

/** The text of a drawing that consists of it. */
export function wordArtIn(drawing: XmlElement): WordArt | undefined {
  const shape = shapeWith(drawing, "v:textpath");
  const text = descendant(shape, "v:textpath")?.attributes.string;
  if (!shape || !text) return undefined;
  // A missing, unreadable or out-of-range opacity counts as 1, so the text is opaque.
  const opacity = Number.parseFloat(descendant(shape, "v:fill")?.attributes.opacity ?? "1");
  const share = opacity > 0 && opacity <= 1 ? opacity : 1;
  // Blends the colour with white in place of transparency: 192 at an opacity of 0.5 becomes 255 -
  // 63 * 0.5, rounded to 224.
  const color = (colorNamed(shape.attributes.fillcolor) ?? SILVER).map((part) =>
    Math.round(255 - (255 - part) * share),
  );
  // The name must follow the start or a semicolon, so that a longer property ending in "rotation"
  // doesn't match.
  const angle = /(?:^|;)\s*rotation:\s*(-?[\d.]+)/.exec(shape.attributes.style ?? "")?.[1];
  const { width, height } = extentOf(drawing);
  // Takes a letter as half as wide as high. "Draft" in 400 by 100 points could be 160 high by its
  // width, so the height of 100 limits it, which is 200 half points.
  const size = Math.round(2 * Math.min(height, (2 * width) / text.length)) || USUAL_ART_SIZE;
  return { text, color: Uint8Array.from(color).toHex(), size, angle: Number(angle ?? 0) };
}

/** The fill and the border of a text box. */
export function boxFrameOf(drawing: XmlElement): Frame {
  const object = chosenCopy(drawing);
  if (textBoxesOf(object).length !== 1) return NO_FRAME;
  const properties = descendant(object, "wps:spPr");
  if (properties) {
    const line = child(properties, "a:ln");
    // A missing width gives 0, which `frameOf` raises to its minimum.
    const width = (Number(line?.attributes.w) || 0) / EMU_PER_POINT;
    return frameOf(solidColorOf(properties), line && solidColorOf(line), width);
  }
  const { fillcolor, filled, stroked, strokecolor, strokeweight } =
    shapeWith(object, "v:textbox")?.attributes ?? {};
  // Unless turned off, a VML border is black and 15 twips, or 0.75 points, wide where nothing is
  // stated.
  return frameOf(
    isOff(filled) ? undefined : colorNamed(fillcolor),
    isOff(stroked) ? undefined : (colorNamed(strokecolor) ?? [0, 0, 0]),
    (twipsOf(strokeweight) ?? 15) / 20,
  );
}

function frameOf(fill: Rgb | undefined, color: Rgb | undefined, width: number): Frame {
  const stroke: Stroke | undefined = color && { width: Math.max(0.5, width), space: 0, color };
  return { fill, top: stroke, bottom: stroke, left: stroke, right: stroke };
}

function shapeWith(drawing: XmlElement, content: string): XmlElement | undefined {
  // A shape type may hold a text path too, but usually has no style, so this passes over it.
  const isShape = ({ name, attributes }: XmlElement) => /^v:/.test(name) && "style" in attributes;
  const shapes = isShape(drawing) ? [drawing] : descendants(drawing, isShape);
  return shapes.find((shape) => child(shape, content));
}

function solidColorOf(properties: XmlElement): Rgb | undefined {
  // Looks at direct children, so the fill of a border isn't taken for that of the box.
  const fill = child(properties, "a:solidFill");
  const stated = rgbOf(child(fill, "a:srgbClr")?.attributes.val);
  return stated ?? THEME_COLORS.get(child(fill, "a:schemeClr")?.attributes.val);
}

/** Reads a colour such as "silver" or "#1f3864 [3204]". */
function colorNamed(value = ""): Rgb | undefined {
  // "#1f3864 [3204]" isn't a known name, so its six digits are read and the rest is ignored.
  return NAMED_COLORS.get(value.split(" ")[0]!) ?? rgbOf(/^#([\da-f]{6})/i.exec(value)?.[1]);
}

/**
 * A missing attribute means on.
 */
function isOff(value: string | undefined): boolean {
  return value === "f" || value === "false";
}
