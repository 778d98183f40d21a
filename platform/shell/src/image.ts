/** A picture, as a PNG file in memory. */
export interface ShellImage {
  readonly png: Uint8Array;
  readonly width: number;
  readonly height: number;
}

/** The image as a `data:` URL. */
export function dataUrlOf(image: ShellImage): string {
  return `data:image/png;base64,${Buffer.from(image.png).toString("base64")}`;
}
