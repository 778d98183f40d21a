/**
 * The text in a normal form. Thousands of accents on one letter would take minutes to sort, so an invisible
 * character ends each series of them.
 */
export function normalized(text: string, form: "NFC" | "NFKD"): string {
  return text.replace(/[\p{M}\p{Lm}]{30}/gu, "$&\u034f").normalize(form);
}
