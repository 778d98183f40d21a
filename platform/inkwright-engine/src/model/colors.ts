import type { XmlElement } from "../xml/tree.ts";

/** Red, green and blue, each from 0 to 255. */
export type Rgb = readonly [red: number, green: number, blue: number];

const WHITE: Rgb = [255, 255, 255];
const BLACK: Rgb = [0, 0, 0];

/** The least difference of brightness, from 0 to 255, between text and what is behind it. */
const LEAST_CONTRAST = 80;

/** A colour of six hexadecimal digits; nothing for "auto" and anything else. */
export function rgbOf(value: string | undefined): Rgb | undefined {
  if (!value || !/^[\da-f]{6}$/i.test(value)) return undefined;
  const [red, green, blue] = Uint8Array.fromHex(value);
  return [red!, green!, blue!];
}

/** The colour of a `w:shd` element, if it fills its area. */
export function fillOf(property: XmlElement | undefined): Rgb | undefined {
  const { "w:val": pattern = "", "w:fill": fill, "w:color": ink } = property?.attributes ?? {};
  const share = pattern === "solid" ? 100 : Number(/^pct(\d+)$/.exec(pattern)?.[1] ?? 0);
  if (pattern === "nil" || (share === 0 && !rgbOf(fill))) return undefined;
  const [back, front] = [rgbOf(fill) ?? WHITE, rgbOf(ink) ?? BLACK];
  const mixed = (index: 0 | 1 | 2) =>
    Math.round(back[index] + ((front[index] - back[index]) * share) / 100);
  return [mixed(0), mixed(1), mixed(2)];
}

/** Whether text of automatic colour is white on this fill. */
export function isDark(color: Rgb): boolean {
  return brightnessOf(color) < LEAST_CONTRAST;
}

/** Whether text of one colour can hardly be read on the other. */
export function isAlike(color: Rgb, other: Rgb): boolean {
  return Math.abs(brightnessOf(color) - brightnessOf(other)) < LEAST_CONTRAST;
}

function brightnessOf([red, green, blue]: Rgb): number {
  return 0.299 * red + 0.587 * green + 0.114 * blue;
}
