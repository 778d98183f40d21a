/** The text with its boxes as those of a form's fields are read: "☒ Pets" reads "[x] Pets". */
export function withReadableBoxes(text: string): string {
  return text.replaceAll("☐", "[ ]").replace(/[☑☒]/g, "[x]");
}

/** A text that was read so, with the boxes that the document has. One without such boxes has brackets. */
export function withBoxesOf(document: string, text: string): string {
  const [box] = /[☐☑☒]/.exec(document) ?? [];
  if (!box) return text;
  const [ticked] = /[☑☒]/.exec(document) ?? ["☒"];
  return text.replaceAll("[ ]", "☐").replaceAll("[x]", ticked);
}
