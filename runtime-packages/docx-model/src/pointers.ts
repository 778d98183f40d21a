import type { NoteKind } from "./model.ts";

/** The pointer of the body's list of blocks, in the layout of the engine's saved document. */
export const BODY_ELEMENTS = "/container/document/body/elements";

/** The pointer of a block of the n-th footnote or endnote, which the paragraph at `anchor` references. */
export function notePointer(anchor: string, note: NoteKind, index: number, block: number): string {
  return `${anchor}#${note}${index}/elements/${block}`;
}
