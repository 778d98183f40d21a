/** A text between curly double quotes. One that is a single quotation already gets no second pair. */
export function inQuotes(text: string): string {
  return /^“[^“”]*”$/.test(text) ? text : `“${text}”`;
}
