/** No font has this letter. */
const UNKNOWN_LETTER = "\u{10fffd}";

/**
 * The letters of a text that this machine can't draw, because none of its fonts has them. They would be seen as empty
 * boxes.
 */
export function lettersWithoutFont(text: string): string[] {
  const letters = [...new Set(text.replace(/[\s\p{M}\p{Cc}\p{Cf}]/gu, ""))];
  if (!("OffscreenCanvas" in globalThis)) return letters;
  const context = new OffscreenCanvas(24, 24).getContext("2d", { willReadFrequently: true })!;
  context.font = "16px sans-serif";
  const draw = (letter: string) => {
    context.clearRect(0, 0, 24, 24);
    context.fillText(letter, 2, 18);
    return String(context.getImageData(0, 0, 24, 24).data);
  };
  const emptyBox = draw(UNKNOWN_LETTER);
  return letters.filter((letter) => draw(letter) === emptyBox);
}
