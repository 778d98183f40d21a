import { type PackageState, partBytes } from "../package/package.ts";
import { relationshipById } from "../package/relationships.ts";
import { child, descendant, descendants, type XmlElement } from "../xml/tree.ts";
import { imageInfoOf } from "./image-info.ts";
import { twipsOf } from "./properties.ts";

/** A size in points. */
export interface Extent {
  width: number;
  height: number;
}

/** Drawings measure in English Metric Units. */
export const EMU_PER_POINT = 12_700;

/** What only some programs can draw. For the others, there is a picture of it. */
const INK = new Set<string | undefined>(["wpi", "aink"]);

/** The copy that the engine reads when an object is stored in two alternative forms. */
export function chosenCopy(object: XmlElement): XmlElement {
  if (object.name !== "mc:AlternateContent") return object;
  const [choice, fallback] = [child(object, "mc:Choice"), child(object, "mc:Fallback")];
  const copies = INK.has(choice?.attributes.Requires) ? [fallback, choice] : [choice, fallback];
  return copies.find((copy) => copy !== undefined) ?? object;
}

/** The text boxes of a drawing, without those nested in them. */
export function textBoxesOf(object: XmlElement): XmlElement[] {
  return descendants(chosenCopy(object), ({ name }) => name === "w:txbxContent");
}

/** The id of the relationship to the picture that a drawing shows. */
export function pictureIdOf(object: XmlElement): string | undefined {
  const blip = descendant(object, "a:blip")?.attributes;
  return blip
    ? (blip["r:embed"] ?? blip["r:link"])
    : descendant(object, "v:imagedata")?.attributes["r:id"];
}

/**
 * The bytes of the picture in a drawing of this part. Only pictures inside the package are shown, so a
 * document can't make the page fetch anything.
 */
export function pictureBytes(
  drawing: XmlElement,
  state: PackageState,
  part: string,
): Uint8Array | undefined {
  const object = chosenCopy(drawing);
  const stored = (id: string | undefined) => {
    const link = relationshipById(state, part, id);
    return link && !link.external ? partBytes(state, link.target) : undefined;
  };
  // Some programs store a picture twice: as a PDF, and for others as a bitmap.
  const fill = descendant(object, "pic:blipFill");
  const copies = fill ? descendants(fill, ({ name }) => name === "a:blip") : [];
  const shown =
    copies.length > 1 &&
    copies
      .map(({ attributes }) => stored(attributes["r:embed"]))
      .find((each) => each && imageInfoOf(each));
  return shown || stored(pictureIdOf(object));
}

/** Whether a drawing is just a picture. */
export function isPicture(object: XmlElement): boolean {
  return pictureIdOf(object) !== undefined && textBoxesOf(object).length === 0;
}

/** How much of a picture is cut off at each side, as a share of its height or width. */
export interface Cut {
  top: number;
  right: number;
  bottom: number;
  left: number;
}

/** What a drawing cuts off its picture, if anything. */
export function cutOf(object: XmlElement): Cut | undefined {
  const sides = descendant(object, "a:srcRect")?.attributes;
  const share = (side: string) => shareIn(sides?.[side]);
  const cut = { top: share("t"), right: share("r"), bottom: share("b"), left: share("l") };
  const leavesSome = cut.top + cut.bottom < 1 && cut.left + cut.right < 1;
  return leavesSome && Object.values(cut).some(Boolean) ? cut : undefined;
}

/** Reads a share in thousandths of a percent, or with a percent sign as in the strict format. */
function shareIn(value = "0"): number {
  return Number.parseFloat(value) / (value.endsWith("%") ? 100 : 100_000) || 0;
}

/** How much the colours of a drawing's picture cover, if it is washed out or transparent, such as behind text. */
export function opacityOf(object: XmlElement): number | undefined {
  const transparency = descendant(object, "a:alphaModFix")?.attributes.amt;
  if (transparency !== undefined) return shareIn(transparency);
  const { bright, contrast } = descendant(object, "a:lum")?.attributes ?? {};
  const { gain = "1", blacklevel = "0" } = descendant(object, "v:imagedata")?.attributes ?? {};
  // In the older format, "f" stands behind a number of 65536ths.
  const fraction = (value: string) => Number.parseFloat(value) / (value.endsWith("f") ? 65_536 : 1);
  // White stays white if a picture has gained as much brightness as it has lost contrast.
  const faded = Math.max(
    Math.min(shareIn(bright), -shareIn(contrast)),
    Math.min(2 * fraction(blacklevel), 1 - fraction(gain)),
  );
  return faded > 0 ? 1 - Math.min(1, faded) : undefined;
}

/** By how many degrees a drawing turns its picture clockwise. */
export function turnOf(object: XmlElement): number {
  return Number(child(descendant(object, "pic:spPr"), "a:xfrm")?.attributes.rot) / 60_000 || 0;
}

/** The size of the upright box around something that is turned by this many degrees. */
export function turnedSize({ width, height }: Extent, turn: number): Extent {
  const angle = (turn * Math.PI) / 180;
  const [sine, cosine] = [Math.abs(Math.sin(angle)), Math.abs(Math.cos(angle))];
  return { width: width * cosine + height * sine, height: height * cosine + width * sine };
}

/** The size of a drawing; zero where it states none. */
export function extentOf(object: XmlElement): Extent {
  const extent = descendant(object, "wp:extent")?.attributes;
  if (extent) {
    const points = (value = "") => (Number(value) || 0) / EMU_PER_POINT;
    return { width: points(extent.cx), height: points(extent.cy) };
  }
  const [shape] = descendants(
    object,
    (each) => each.name.startsWith("v:") && "style" in each.attributes,
  );
  const style = shape?.attributes.style ?? "";
  const length = (pattern: RegExp) => (twipsOf(pattern.exec(style)?.[1]?.trim()) ?? 0) / 20;
  return { width: length(/(?:^|;)\s*width:([^;]+)/), height: length(/(?:^|;)\s*height:([^;]+)/) };
}
