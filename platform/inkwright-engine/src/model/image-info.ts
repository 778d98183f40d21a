/** What the header of a picture file says. */
export interface ImageInfo {
  readonly extension: "png" | "jpeg" | "gif" | "bmp" | "webp";
  /** In pixels. */
  readonly width: number;
  readonly height: number;
}

/** Reads the format and size of a picture; undefined for an unknown format. */
export function imageInfoOf(bytes: Uint8Array): ImageInfo | undefined {
  try {
    const info = readHeader(new DataView(bytes.buffer, bytes.byteOffset, bytes.length), bytes);
    return info && info.width > 0 && info.height > 0 ? info : undefined;
  } catch {
    // The header is cut short.
    return undefined;
  }
}

function readHeader(view: DataView, bytes: Uint8Array): ImageInfo | undefined {
  const start = String.fromCharCode(...bytes.subarray(0, 16));
  if (start.startsWith("\x89PNG"))
    return { extension: "png", width: view.getUint32(16), height: view.getUint32(20) };
  if (start.startsWith("GIF8"))
    return { extension: "gif", width: view.getUint16(6, true), height: view.getUint16(8, true) };
  if (start.startsWith("BM"))
    return {
      extension: "bmp",
      width: view.getInt32(18, true),
      height: Math.abs(view.getInt32(22, true)),
    };
  if (start.startsWith("\xff\xd8")) return { extension: "jpeg", ...jpegSize(view) };
  if (start.slice(8, 12) === "WEBP")
    return { extension: "webp", ...webpSize(view, start.slice(12)) };
  return undefined;
}

function jpegSize(view: DataView) {
  const isFrameStart = (marker: number) =>
    marker >> 4 === 0xc && ![0xc4, 0xc8, 0xcc].includes(marker);
  let at = 2;
  for (let marker = view.getUint8(3); !isFrameStart(marker); marker = view.getUint8(at + 1)) {
    at += marker === 0xff ? 1 : 2 + view.getUint16(at + 2);
  }
  return { width: view.getUint16(at + 7), height: view.getUint16(at + 5) };
}

function webpSize(view: DataView, chunk: string) {
  if (chunk === "VP8X") {
    return {
      width: 1 + (view.getUint32(24, true) & 0xffffff),
      height: 1 + (view.getUint32(26, true) >>> 8),
    };
  }
  if (chunk === "VP8L") {
    const bits = view.getUint32(21, true);
    return { width: 1 + (bits & 0x3fff), height: 1 + ((bits >> 14) & 0x3fff) };
  }
  return { width: view.getUint16(26, true) & 0x3fff, height: view.getUint16(28, true) & 0x3fff };
}
