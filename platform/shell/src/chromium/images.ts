/*
 * Gets PNG pictures through a DevTools session, either as a screenshot of a target or by running a
 * canvas script in its document. Pictures cross over as base64 on the way in, and both paths end
 * in one helper that reads the size from the PNG bytes.
 */
import type { ShellImage } from "../image.ts";
import { callText } from "../page-scripts/script-text.ts";
import type { DevToolsSession } from "./devtools.ts";
import { runScript } from "./script-runner.ts";
import { PAGE_LIMITS, type Transfers } from "./transfers.ts";

/** Takes a screenshot of a target. */
export async function captureImage(session: DevToolsSession): Promise<ShellImage> {
  const { data } = await session.send("Page.captureScreenshot", { format: "png" });
  return imageOf(Buffer.from(data, "base64"));
}

/** Scales an image in a target's document, so that its longer side has this many pixels. */
export async function resizeImage(
  session: DevToolsSession,
  transfers: Transfers,
  picture: Uint8Array,
  longerSide: number,
): Promise<ShellImage> {
  const source = callText(resizePicture, { base64: picture.toBase64(), longerSide });
  return imageOf(
    (await runScript({ session, limits: PAGE_LIMITS }, source, transfers)) as Uint8Array,
  );
}

function imageOf(png: Uint8Array): ShellImage {
  // A PNG starts with an 8-byte signature and its IHDR chunk, which has the width at byte 16 and
  // the height at byte 20, both big-endian. The offset matters because a Buffer may be a view into
  // a larger one.
  const header = new DataView(png.buffer, png.byteOffset);
  return { png, width: header.getUint32(16), height: header.getUint32(20) };
}

/** Runs in the window's document. */
async function resizePicture(options: { base64: string; longerSide: number }): Promise<Uint8Array> {
  const picture = await createImageBitmap(new Blob([Uint8Array.fromBase64(options.base64)]));
  const scale = options.longerSide / Math.max(picture.width, picture.height);
  // With a longer side of 100, 400 by 200 becomes 100 by 50. A picture of 1000 by 1 would round to
  // a height of 0, so each side is at least 1.
  const width = Math.max(1, Math.round(picture.width * scale));
  const height = Math.max(1, Math.round(picture.height * scale));
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext("2d")!;
  context.imageSmoothingQuality = "high";
  context.drawImage(picture, 0, 0, width, height);
  const png = await canvas.convertToBlob({ type: "image/png" });
  return new Uint8Array(await png.arrayBuffer());
}
