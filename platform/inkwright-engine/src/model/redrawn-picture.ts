/**
 * A picture as the browser draws it, in another format and, if given, another width in pixels; nothing if it
 * can't, or if there is no browser.
 */
export async function redrawnPicture(
  bytes: Uint8Array,
  format: ImageEncodeOptions,
  width?: number,
): Promise<Uint8Array | undefined> {
  try {
    const bitmap = await createImageBitmap(
      new Blob([bytes as Uint8Array<ArrayBuffer>]),
      width ? { resizeWidth: width, resizeQuality: "high" } : {},
    );
    const canvas = new OffscreenCanvas(bitmap.width, bitmap.height);
    canvas.getContext("2d")!.drawImage(bitmap, 0, 0);
    bitmap.close();
    return await (await canvas.convertToBlob(format)).bytes();
  } catch {
    return undefined;
  }
}
