/** Dark enough to read as text on white, and easy to tell apart. */
const COLORS = [
  "#c2352b",
  "#1f62c9",
  "#1b7f46",
  "#8a3fc0",
  "#b35a00",
  "#0b7c8c",
  "#bd2f7c",
  "#6b6b12",
];

/** Returns a function that gives each author a colour, in the order in which they are first met. */
export function createAuthorColors(): (author: string | null) => string {
  const colors = new Map<string | null, string>();
  return (author) => {
    if (!colors.has(author)) colors.set(author, COLORS[colors.size % COLORS.length]!);
    return colors.get(author)!;
  };
}
