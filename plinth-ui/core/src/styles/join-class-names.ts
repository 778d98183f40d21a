/**
 * Joins class names with spaces. Takes texts, lists, and maps from names to whether they apply;
 * whatever is empty or no name is left out.
 */
export function joinClassNames(...parts: unknown[]): string {
  return parts
    .filter(Boolean)
    .flatMap((part) => namesIn(part))
    .join(" ");
}

function namesIn(part: unknown): string[] {
  if (typeof part === "string") return [part];
  if (Array.isArray(part)) return [joinClassNames(...part)];
  if (typeof part !== "object" || part === null) return [];
  return Object.entries(part).flatMap(([name, applies]) => (applies ? [name] : []));
}
