/** What the header of a picture file says. */
export interface ImageInfo {
  readonly extension: "png" | "jpeg" | "gif" | "bmp" | "webp";
  /** In pixels, as the picture is seen. */
  readonly width: number;
  readonly height: number;
  /** How many of them make an inch of what was scanned, if the file says so. */
  readonly dotsPerInch?: number | undefined;
  /** Set to false for a photo that is stored turned or mirrored, with a note of how it is seen. */
  readonly isUpright?: boolean;
  /** Whether a WebP picture covers all of its area. */
  readonly isOpaque?: boolean;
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
    return {
      extension: "png",
      width: view.getUint32(16),
      height: view.getUint32(20),
      dotsPerInch: pngDotsPerInch(view),
    };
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

const INCHES_PER_METRE = 1 / 0.0254;
/** The names of chunks, as numbers. */
const [DENSITY, PIXELS] = [0x70485973, 0x49444154];

function pngDotsPerInch(view: DataView): number | undefined {
  for (let at = 8; at + 17 <= view.byteLength; at += 12 + view.getUint32(at)) {
    const name = view.getUint32(at + 4);
    if (name === PIXELS) return undefined;
    const isPerMetre = name === DENSITY && view.getUint8(at + 16) === 1;
    if (isPerMetre) return view.getUint32(at + 8) / INCHES_PER_METRE;
  }
  return undefined;
}

/** Reads the density that a JPEG's first segment states, if its text begins at `at`. */
function jpegDotsPerInch(view: DataView, at: number): number | undefined {
  if (view.getUint32(at) !== 0x4a464946) return undefined;
  const perUnit = view.getUint16(at + 8);
  return [undefined, perUnit, perUnit * 2.54][view.getUint8(at + 7)];
}

function jpegSize(view: DataView) {
  const isFrameStart = (marker: number) =>
    marker >> 4 === 0xc && ![0xc4, 0xc8, 0xcc].includes(marker);
  let at = 2;
  let orientation = UPRIGHT;
  let dotsPerInch: number | undefined;
  for (let marker = view.getUint8(3); !isFrameStart(marker); marker = view.getUint8(at + 1)) {
    const length = marker === 0xff ? 1 : 2 + view.getUint16(at + 2);
    if (marker === 0xe0) dotsPerInch ??= jpegDotsPerInch(view, at + 4);
    // Other notes, such as those of an image editor, have segments of the same kind.
    if (marker === 0xe1) orientation = orientationIn(view, at + 4) ?? orientation;
    at += length;
  }
  const [height, width] = [view.getUint16(at + 5), view.getUint16(at + 7)];
  const size = orientation < LYING_FROM ? { width, height } : { width: height, height: width };
  return { ...size, dotsPerInch, isUpright: orientation === UPRIGHT };
}

/** The orientations that cameras note: the first is upright, and the last four lie on their side. */
const [UPRIGHT, LYING_FROM, LAST_ORIENTATION] = [1, 5, 8];
const ORIENTATION_TAG = 0x0112;

/** Reads the orientation, if the camera's notes begin at `at` and state it. */
function orientationIn(view: DataView, at: number): number | undefined {
  try {
    if (view.getUint32(at) !== 0x45786966) return undefined;
    const start = at + 6;
    const isLittleEndian = view.getUint16(start) === 0x4949;
    const entries = start + view.getUint32(start + 4, isLittleEndian);
    const count = view.getUint16(entries, isLittleEndian);
    for (let entry = entries + 2; entry < entries + 2 + 12 * count; entry += 12) {
      if (view.getUint16(entry, isLittleEndian) !== ORIENTATION_TAG) continue;
      const value = view.getUint16(entry + 8, isLittleEndian);
      return value >= UPRIGHT && value <= LAST_ORIENTATION ? value : UPRIGHT;
    }
  } catch {
    // The notes are cut short.
  }
  return undefined;
}

function webpSize(view: DataView, chunk: string) {
  if (chunk === "VP8X") {
    return {
      width: 1 + (view.getUint32(24, true) & 0xffffff),
      height: 1 + (view.getUint32(26, true) >>> 8),
      isOpaque: (view.getUint8(20) & 0x10) === 0,
    };
  }
  if (chunk === "VP8L") {
    const bits = view.getUint32(21, true);
    return {
      width: 1 + (bits & 0x3fff),
      height: 1 + ((bits >> 14) & 0x3fff),
      isOpaque: ((bits >> 28) & 1) === 0,
    };
  }
  return {
    width: view.getUint16(26, true) & 0x3fff,
    height: view.getUint16(28, true) & 0x3fff,
    isOpaque: true,
  };
}
