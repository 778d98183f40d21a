import { imageInfoOf } from "../../model/image-info.ts";

const JPEG_QUALITY = 0.95;

/**
 * A photo may be stored as the camera was held, with a note of how to turn it, which word processors
 * ignore. This draws it upright; any other picture stays as it is, and so does a damaged one.
 */
export async function uprightPicture(bytes: Uint8Array): Promise<Uint8Array> {
  if (imageInfoOf(bytes)?.isUpright !== false) return bytes;
  const photo = new Blob([bytes as Uint8Array<ArrayBuffer>]);
  const bitmap = await createImageBitmap(photo).catch(() => undefined);
  if (!bitmap) return bytes;
  const canvas = new OffscreenCanvas(bitmap.width, bitmap.height);
  canvas.getContext("2d")!.drawImage(bitmap, 0, 0);
  bitmap.close();
  const upright = await canvas.convertToBlob({ type: "image/jpeg", quality: JPEG_QUALITY });
  return upright.bytes();
}
