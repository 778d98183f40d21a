import { subjectsOf } from "../text/words.ts";
import { type Passage, placeOf } from "./passages.ts";
import type { Request } from "./turn.ts";

/** A pattern for how the names of documents end. */
export const EXTENSION = String.raw`\.(?:pdf|docx?|md|markdown|txt|rtf|odt)`;

const DOCUMENT_NAME = new RegExp(`${EXTENSION}$`, "i");

/** The documents that a listing names, one a line. */
export function pathsIn(listing: string): string[] {
  const lines = listing.split("\n").map((line) => line.trim().replace(/^[-•]\s+/, ""));
  return lines.filter((line) => DOCUMENT_NAME.test(line));
}

/** The passages that an answer may come from: those of the documents that are meant, if any are. */
export function inScope(passages: readonly Passage[], { text, selected }: Request) {
  const named = passages.filter(({ target }) => isNamed(placeOf(target).path, text));
  if (named.length > 0) return named;
  const chosen = passages.filter(({ target }) => isAmong(placeOf(target).path, selected));
  return chosen.length > 0 ? chosen : passages;
}

/** The paths that have most words in common with a text; all of them when none has any. */
export function closestPaths(paths: readonly string[], text: string): string[] {
  const wanted = new Set(subjectsOf(text));
  const counts = paths.map((path) => subjectsOf(path).filter((stem) => wanted.has(stem)).length);
  const most = Math.max(...counts);
  return paths.filter((_, index) => counts[index] === most);
}

/**
 * The passages elsewhere that have the name of a document which the request names without its ending. A
 * person's paper bears their name, and so does their row in a list.
 */
export function alsoNamed(passages: readonly Passage[], { text }: Request): Passage[] {
  const names = new Set(passages.map(({ target }) => nameOf(placeOf(target).path)));
  const meant = [...names].filter((name) => !hasWords(text, name) && isNamed(name, text));
  return passages.filter(
    ({ target, text: words }) =>
      !isNamed(placeOf(target).path, text) &&
      meant.some((name) => hasWords(words, withoutEnding(name))),
  );
}

/** Whether a text has a document's file name, or all of one that is more than a single word. */
function isNamed(path: string, text: string): boolean {
  const name = nameOf(path);
  const plain = withoutEnding(name);
  return hasWords(text, name) || (/[ _\d-]/.test(plain) && hasWords(text, plain));
}

function nameOf(path: string): string {
  return path.slice(path.lastIndexOf("/") + 1);
}

function withoutEnding(name: string): string {
  return name.replace(/\.\w+$/, "");
}

/** Whether a text has these words, and not only as the beginning or end of longer ones. */
function hasWords(text: string, words: string): boolean {
  return new RegExp(`(?<![\\p{L}\\d])${RegExp.escape(words)}(?![\\p{L}\\d])`, "iu").test(text);
}

function isAmong(path: string, documents: readonly string[]): boolean {
  return documents.some((one) => (one.endsWith("/") ? path.startsWith(one) : path === one));
}
