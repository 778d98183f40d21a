import { type ImageInfo, imageInfoOf } from "../../model/image-info.ts";
import { redrawnPicture } from "../../model/redrawn-picture.ts";

const JPEG: ImageEncodeOptions = { type: "image/jpeg", quality: 0.95 };

/**
 * The picture as all word processors show it. They ignore the note of a photo that it is stored as the camera
 * was held, and older ones show no WebP. Such a picture is drawn anew; any other stays as it is, and so does a
 * damaged one.
 */
export async function portablePicture(bytes: Uint8Array): Promise<Uint8Array> {
  const info = imageInfoOf(bytes);
  const format = info && betterFormat(info);
  return (format && (await redrawnPicture(bytes, format))) ?? bytes;
}

function betterFormat({ extension, isUpright, isOpaque }: ImageInfo) {
  if (extension === "webp") return isOpaque ? JPEG : { type: "image/png" };
  return isUpright === false ? JPEG : undefined;
}
