import type { Span } from "../../formats/outline.ts";
import { OBJECT_CHARACTER } from "../../model/pieces.ts";
import { insertPicture } from "./pages.ts";
import type { Command, Snapshot } from "./selection.ts";
import { pasteLines } from "./typing.ts";

/** What is pasted: lines of text, in which an object character stands for each of the pictures. */
export interface Clipping {
  readonly lines: readonly (readonly Span[])[];
  readonly pictures: readonly ClippedPicture[];
}

/** A picture to paste. */
export interface ClippedPicture {
  readonly bytes: Uint8Array;
  /** How wide it was shown, in points. */
  readonly width?: number;
}

/** Puts text and pictures in the place of the selection. */
export function pasteClipping({ lines, pictures }: Clipping): Command {
  const commands: Command[] = [];
  let text: Span[][] = [];
  for (const line of lines) {
    text.push([]);
    for (const span of line) {
      const [first, ...others] = span.text.split(OBJECT_CHARACTER);
      if (first) text.at(-1)!.push({ ...span, text: first });
      for (const following of others) {
        const { bytes, width } = pictures[commands.length / 2]!;
        commands.push(pasteLines(text), insertPicture(bytes, width));
        text = [following ? [{ ...span, text: following }] : []];
      }
    }
  }
  commands.push(pasteLines(text));
  return (snapshot, editing) =>
    commands.reduce<Snapshot | undefined>(
      (current, command) => current && command(current, editing),
      snapshot,
    );
}
