import { imageInfoOf } from "../../model/image-info.ts";
import { redrawnPicture } from "../../model/redrawn-picture.ts";

const JPEG_QUALITY = 0.95;

/**
 * A photo may be stored as the camera was held, with a note of how to turn it, which word processors
 * ignore. This draws it upright; any other picture stays as it is, and so does a damaged one.
 */
export async function uprightPicture(bytes: Uint8Array): Promise<Uint8Array> {
  if (imageInfoOf(bytes)?.isUpright !== false) return bytes;
  return (await redrawnPicture(bytes, { type: "image/jpeg", quality: JPEG_QUALITY })) ?? bytes;
}
