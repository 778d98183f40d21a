import type { LeftEditor } from "./source-editor.ts";

/** The most characters of text that are kept in all. */
const MOST_CHARACTERS = 10_000_000;

/** What the last editor of each document has left, the latest one last. */
const leftTexts = new Map<string, LeftEditor>();

/** The documents that the person reads rendered. */
const renderedTexts = new Set<string>();

/** The documents that can come back; all until that is known. */
let kept: ReadonlySet<string> | undefined;

/** Forgets the texts of all documents but these. */
export function forgetOtherTexts(documentKeys: ReadonlySet<string>): void {
  kept = documentKeys;
  for (const key of leftTexts.keys()) if (!documentKeys.has(key)) leftTexts.delete(key);
  for (const key of renderedTexts) if (!documentKeys.has(key)) renderedTexts.delete(key);
}

/** Forgets all texts, for another person. */
export function forgetTexts(): void {
  leftTexts.clear();
  renderedTexts.clear();
}

/** Whether the person has chosen to read this document rendered. */
export function isReadRendered(documentKey: string | undefined): boolean {
  return documentKey !== undefined && renderedTexts.has(documentKey);
}

/** Notes how the person reads this document, for when it comes back. */
export function noteReading(documentKey: string | undefined, isRendered: boolean): void {
  if (documentKey === undefined) return;
  if (isRendered) renderedTexts.add(documentKey);
  else renderedTexts.delete(documentKey);
}

/** What the last editor of this document has left. It stays, as its successor may leave before it has loaded. */
export function leftText(documentKey: string | undefined): LeftEditor | undefined {
  return documentKey === undefined ? undefined : leftTexts.get(documentKey);
}

/**
 * Keeps what an editor leaves, if anything, in place of what the last one did: that lacks what was saved since.
 * The texts that were left longest ago make room for it, those without a history first.
 */
export function leaveText(documentKey: string | undefined, left: LeftEditor | undefined): void {
  if (documentKey === undefined || kept?.has(documentKey) === false) return;
  leftTexts.delete(documentKey);
  if (left) leftTexts.set(documentKey, left);
  const latestFirst = [...leftTexts].reverse();
  const worthOf = ([, { hasHistory }]: (typeof latestFirst)[number]) => Number(hasHistory);
  let room = MOST_CHARACTERS;
  for (const [key, { state }] of latestFirst.sort((a, b) => worthOf(b) - worthOf(a))) {
    if (state.doc.length > room) leftTexts.delete(key);
    else room -= state.doc.length;
  }
}
