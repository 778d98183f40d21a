const seen = new Set<string>();

/**
 * Warns the developer about a misuse the first time that it happens in the page, and never again.
 */
export function warnOnce(key: string, message: string): void {
  if (seen.has(key)) return;
  seen.add(key);
  console.warn(message);
}
