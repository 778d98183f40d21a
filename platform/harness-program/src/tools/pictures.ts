import { isTooWideOrHigh } from "../model/picture-sides.ts";
import type { Picture } from "./tool.ts";

/** Providers refuse pictures over 5 MiB in a request, and Base64 adds a third. */
const MAX_PICTURE_BYTES = 3_900_000;

/** The formats that all providers take, by how their files begin. */
const FORMATS: readonly (readonly [mimeType: string, start: RegExp])[] = [
  ["image/png", /^\x89PNG\r\n/],
  ["image/jpeg", /^\xff\xd8\xff/],
  ["image/gif", /^GIF8/],
  ["image/webp", /^RIFF....WEBP/s],
];

/**
 * A picture for the model. Throws for one that providers refuse, because they would then refuse every
 * further request of the conversation. The format is that of the bytes, whatever the file is called.
 */
export function pictureOf(bytes: Buffer, name: string): Picture {
  const start = bytes.toString("latin1", 0, 12);
  const [mimeType] = FORMATS.find(([, pattern]) => pattern.test(start)) ?? [];
  if (bytes.length > MAX_PICTURE_BYTES || (mimeType && isTooWideOrHigh(bytes, mimeType))) {
    throw new Error(`${name} is too large to be looked at.`);
  }
  if (mimeType) return { type: "image", data: bytes.toString("base64"), mimeType };
  throw new Error(`${name} is no picture that can be looked at: only PNG, JPEG, GIF and WebP are.`);
}
