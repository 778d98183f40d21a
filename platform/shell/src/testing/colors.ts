import type { ShellWindow } from "../window.ts";

/** The colours that a window shows at points of its page, as red, green and blue. */
export async function colorsAt(
  window: ShellWindow,
  points: readonly (readonly [number, number])[],
): Promise<number[][]> {
  const { png, height } = await window.capture();
  // The window may have a strip of its own above the pages.
  const top = height - ((await window.page.runScript("innerHeight")) as number);
  const picture = JSON.stringify(Buffer.from(png).toString("base64"));
  return (await window.page.runScript(`(async () => {
    const picture = await createImageBitmap(new Blob([Uint8Array.fromBase64(${picture})]));
    const context = new OffscreenCanvas(picture.width, picture.height).getContext("2d");
    context.drawImage(picture, 0, 0);
    return ${JSON.stringify(points)}.map(([x, y]) => [...context.getImageData(x, y + ${top}, 1, 1).data.slice(0, 3)]);
  })()`)) as number[][];
}
