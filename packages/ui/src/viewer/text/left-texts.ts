import type { LeftEditor } from "./source-editor.ts";

/** The most characters of text that are kept in all. */
const MOST_CHARACTERS = 10_000_000;

/** What the editors of each mount have left, the latest one last. */
const leftTexts = new Map<string, LeftEditor>();

/** The mounts whose documents can come back; all until that is known. */
let kept: ReadonlySet<string> | undefined;

/** Forgets the texts of all mounts but these. */
export function forgetOtherTexts(mountKeys: ReadonlySet<string>): void {
  kept = mountKeys;
  for (const key of leftTexts.keys()) if (!mountKeys.has(key)) leftTexts.delete(key);
}

/** Forgets all texts, for another person. */
export function forgetTexts(): void {
  leftTexts.clear();
}

/** What the last editor of this mount has left. It stays, as its successor may leave before it has loaded. */
export function leftText(mountKey: string | undefined): LeftEditor | undefined {
  return mountKey === undefined ? undefined : leftTexts.get(mountKey);
}

/** Keeps what an editor leaves. The texts that were left longest ago make room for it. */
export function leaveText(mountKey: string | undefined, left: LeftEditor): void {
  if (mountKey === undefined || kept?.has(mountKey) === false) return;
  leftTexts.delete(mountKey);
  leftTexts.set(mountKey, left);
  let characters = 0;
  for (const [key, { state }] of [...leftTexts].reverse()) {
    characters += state.doc.length;
    if (characters > MOST_CHARACTERS) leftTexts.delete(key);
  }
}
