/** The text to show for a failure: an error's own message, or any other value as text. */
export function errorMessage(value: unknown): string {
  return value instanceof Error ? value.message : String(value);
}
