import { chordOfShortcut, keyChord } from "@kyr/node-kit/key-chord.ts";

const WAYS_OUT = ["Mod+W", "Mod+N", "Mod+,"] as const;

/** The shortcut of the menu that leads away from a document, if that is what was pressed. */
export function wayOut(event: KeyboardEvent): (typeof WAYS_OUT)[number] | undefined {
  const chord = keyChord(event);
  return WAYS_OUT.find((shortcut) => chordOfShortcut(shortcut) === chord);
}
