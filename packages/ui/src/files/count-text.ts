/** A count in the locale's number format, with "+" when it is incomplete. */
export function countText(count: number, truncated: boolean): string {
  return `${count.toLocaleString()}${truncated ? "+" : ""}`;
}

/** A count with its noun, such as "1 file" or "1+ files". */
export function countedNoun(count: number, truncated: boolean, noun: string): string {
  return `${countText(count, truncated)} ${noun}${count === 1 && !truncated ? "" : "s"}`;
}
