/** Which pictures a provider takes. */
interface PictureRules {
  most: number;
  formats: readonly string[];
}

/** What a provider would say against these pictures, which are PNG or GIF; undefined when it takes them. */
export function pictureFault(
  pictures: readonly { type: string; data: string }[],
  { most, formats }: PictureRules,
): string | undefined {
  if (pictures.length > most) return `too many images: ${pictures.length}`;
  const longest = pictures.length > 20 ? 2000 : 8000;
  for (const { type, data } of pictures) {
    const bytes = Buffer.from(data, "base64");
    const isGif = bytes.toString("latin1", 0, 4) === "GIF8";
    const format = isGif ? "gif" : "png";
    if (!formats.includes(format)) return `image: unknown format (${format})`;
    if (type && type !== `image/${format}`) return `the image is no ${type}`;
    if (data.length > 5 * 1024 * 1024) return "image exceeds 5 MB maximum";
    const width = isGif ? bytes.readUInt16LE(6) : bytes.readUInt32BE(16);
    const height = isGif ? bytes.readUInt16LE(8) : bytes.readUInt32BE(20);
    if (Math.max(width, height) > longest)
      return `image dimensions exceed max size: ${longest} pixels`;
  }
  return undefined;
}
