import { threadsOf } from "../../model/comments.ts";
import { revisionsOf } from "../../model/revisions.ts";
import type { PackageState } from "../../package/package.ts";
import { cached } from "../../xml/tree.ts";

/** Dark enough to read as text where a comment or change is marked, and easy to tell apart. */
const COLORS = [
  "#ba3229",
  "#1e61c6",
  "#18733f",
  "#8a3fc0",
  "#9e4f00",
  "#096f7d",
  "#b42c76",
  "#686811",
];

/** The colour of each author of a document. The object is replaced when a colour changes. */
export type AuthorColors = ReadonlyMap<string | null, string>;

/**
 * Returns a function that gives the authors of a document their colours. A colour follows from the
 * author's name, so that it is the same each time; where two names come to the same one, the later in
 * the alphabet takes the next.
 */
export function createAuthorColors(): (state: PackageState) => AuthorColors {
  let colors = new Map<string | null, string>();
  return cached((state: PackageState) => {
    const current = colorsFor(new Set([...colors.keys(), ...authorsOf(state)]));
    if ([...colors].some(([author, color]) => current.get(author) !== color)) colors = current;
    else for (const [author, color] of current) colors.set(author, color);
    return colors;
  });
}

function authorsOf(state: PackageState): (string | null)[] {
  const comments = threadsOf(state).flatMap(({ comment, replies }) => [comment, ...replies]);
  return [...revisionsOf(state), ...comments].map(({ author }) => author);
}

function colorsFor(authors: ReadonlySet<string | null>): Map<string | null, string> {
  const free = new Set(COLORS.keys());
  const sorted = [...authors].sort((a, b) => ((a ?? "") < (b ?? "") ? -1 : 1));
  return new Map(
    sorted.map((author) => {
      const first = hashOf(author ?? "") % COLORS.length;
      const choices = COLORS.map((_, step) => (first + step) % COLORS.length);
      const index = choices.find((each) => free.has(each)) ?? first;
      free.delete(index);
      return [author, COLORS[index]!];
    }),
  );
}

function hashOf(text: string): number {
  let hash = 0;
  for (let at = 0; at < text.length; at++) hash = (Math.imul(hash, 31) + text.charCodeAt(at)) >>> 0;
  return hash;
}
