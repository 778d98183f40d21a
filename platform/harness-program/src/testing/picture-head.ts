import type { Picture } from "../tools/tool.ts";

/** The head of a PNG of this width, which is all of it that is looked at. */
export function pictureHead(width: number): Picture {
  const head = Buffer.alloc(33);
  head.write("\x89PNG\r\n\x1a\n\0\0\0\rIHDR", "latin1");
  head.writeUInt32BE(width, 16);
  head.writeUInt32BE(600, 20);
  return { type: "image", mimeType: "image/png", data: head.toString("base64") };
}
