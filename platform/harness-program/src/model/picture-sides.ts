/** Providers refuse pictures with longer sides, in pixels. */
const MAX_SIDE = 8000;

/** Whether a picture's head says that its sides are too long. Without a word there, they count as fine. */
export function isTooWideOrHigh(bytes: Buffer, mimeType: string): boolean {
  try {
    return Math.max(...sidesOf(bytes, mimeType)) > MAX_SIDE;
  } catch {
    // The head is cut off or damaged. The provider has the last word then.
    return false;
  }
}

function sidesOf(bytes: Buffer, mimeType: string): number[] {
  if (mimeType === "image/png") return [bytes.readUInt32BE(16), bytes.readUInt32BE(20)];
  if (mimeType === "image/gif") return [bytes.readUInt16LE(6), bytes.readUInt16LE(8)];
  return mimeType === "image/jpeg" ? jpegSides(bytes) : webpSides(bytes);
}

/** Goes from segment to segment to the one that begins the picture. */
function jpegSides(bytes: Buffer): number[] {
  for (let at = 2; ; ) {
    const marker = bytes.readUInt8(at + 1);
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    if (isFrame) return [bytes.readUInt16BE(at + 5), bytes.readUInt16BE(at + 7)];
    // Segments may be preceded by any number of filling bytes.
    at += marker === 0xff ? 1 : 2 + bytes.readUInt16BE(at + 2);
  }
}

function webpSides(bytes: Buffer): number[] {
  const kind = bytes.toString("latin1", 12, 16);
  if (kind === "VP8X") return [1 + bytes.readUIntLE(24, 3), 1 + bytes.readUIntLE(27, 3)];
  if (kind === "VP8 ") return [bytes.readUInt16LE(26) & 0x3fff, bytes.readUInt16LE(28) & 0x3fff];
  const bits = bytes.readUInt32LE(21);
  return [1 + (bits & 0x3fff), 1 + ((bits >> 14) & 0x3fff)];
}
