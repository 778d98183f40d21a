/** A photo of 40 by 20 pixels with a red strip at its left, which the camera notes as its top. */
export async function turnedPhoto(): Promise<File> {
  const canvas = new OffscreenCanvas(40, 20);
  const context = canvas.getContext("2d")!;
  context.fillStyle = "red";
  context.fillRect(0, 0, 10, 20);
  const photo = await (await canvas.convertToBlob({ type: "image/jpeg" })).bytes();
  // Two JPEG segments: the camera's note, and one of an image editor.
  const notes = Uint8Array.fromHex(
    "ffe1002245786966000049492a0008000000010012010300010000000600000000000000ffe10006687474703a",
  );
  const parts = [photo.subarray(0, 2), notes, photo.subarray(2)];
  return new File(parts, "photo.jpg", { type: "image/jpeg" });
}
