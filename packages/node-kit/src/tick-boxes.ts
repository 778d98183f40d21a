import { withSymbols } from "./symbol-characters.ts";

/** The text with its boxes as those of a form's fields are read: "☒ Pets" reads "[x] Pets". */
export function withReadableBoxes(text: string): string {
  return text.replaceAll("☐", "[ ]").replace(/[☑☒]/g, "[x]");
}

/** A text that was read so, with the boxes that the document has. One without such boxes has brackets. */
export function withBoxesOf(document: string, text: string): string {
  const shown = withSymbols(document);
  if (!/[☐☑☒]/.test(shown)) return text;
  const [ticked] = /[☑☒]/.exec(shown) ?? ["☒"];
  return text.replaceAll("[ ]", "☐").replaceAll("[x]", ticked);
}
