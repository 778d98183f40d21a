import { afterEach, expect, test, vi } from "vitest";
import { chordOfShortcut, type KeyPress, keyChord, shortcutLabel } from "./key-chord.ts";

afterEach(() => vi.unstubAllGlobals());

type Held = "Control" | "Meta" | "Alt" | "Shift" | "AltGraph";

/** A key press as Chromium reports it. */
function press(held: Held[], key: string, code: string, keyCode: number): KeyPress {
  return {
    key,
    code,
    keyCode,
    ctrlKey: held.includes("Control"),
    metaKey: held.includes("Meta"),
    altKey: held.includes("Alt"),
    shiftKey: held.includes("Shift"),
    getModifierState: (name) => held.includes(name as Held),
  };
}

test.each<[layout: string, chord: string, ...Parameters<typeof press>]>([
  ["us", "Control+c", ["Control"], "c", "KeyC", 67],
  ["us", "Control+Shift+z", ["Control", "Shift"], "Z", "KeyZ", 90],
  ["us", "Control++", ["Control", "Shift"], "+", "Equal", 187],
  ["us", "Control+Shift+ArrowLeft", ["Control", "Shift"], "ArrowLeft", "ArrowLeft", 37],
  ["us", "F3", [], "F3", "F3", 114],
  ["German", "Control+z", ["Control"], "z", "KeyY", 90],
  ["German", "Control+-", ["Control"], "-", "Slash", 189],
  ["German", "Control+ß", ["Control"], "ß", "Minus", 219],
  ["German", "@", ["AltGraph"], "@", "KeyQ", 81],
  ["French", "Control+a", ["Control"], "a", "KeyQ", 65],
  ["French", "Control+0", ["Control"], "à", "Digit0", 48],
  ["French", "Control+0", ["Control", "Shift"], "0", "Digit0", 48],
  ["French", "Control+-", ["Control"], "-", "Digit6", 54],
  ["French", "Control+,", ["Control"], ",", "KeyM", 188],
  ["Polish", "ć", ["AltGraph"], "ć", "KeyC", 67],
  ["Polish, where AltGr is Control and Alt", "ć", ["Control", "Alt", "AltGraph"], "ć", "KeyC", 67],
  ["Turkish", "Control+ö", ["Control"], "ö", "Comma", 188],
  ["Dvorak", "Control+'", ["Control"], "'", "KeyQ", 222],
  ["Dvorak", "Control+w", ["Control"], "w", "Comma", 87],
  ["Russian", "Control+c", ["Control"], "с", "KeyC", 67],
  ["Russian", "Control+Shift+z", ["Control", "Shift"], "Я", "KeyZ", 90],
  ["Russian", "Control+,", ["Control"], "б", "Comma", 188],
  ["Russian", "с", [], "с", "KeyC", 67],
  ["Greek", "Control+q", ["Control"], ";", "KeyQ", 186],
  ["Hebrew", "Control+w", ["Control"], "'", "KeyW", 87],
  ["Hebrew", "Control+,", ["Control"], "ת", "Comma", 188],
  ["Hebrew", "Control+/", ["Control"], ".", "Slash", 191],
  ["Arabic", "Control+b", ["Control"], "لا", "KeyB", 66],
  ["Hindi", "Control+=", ["Control"], "ृ", "Equal", 187],
  ["Persian", "Control+0", ["Control"], "۰", "Digit0", 48],
])("%s: %s", (_layout, chord, ...event) => {
  expect(keyChord(press(...event))).toBe(chord);
});

test("on macOS, Option and a key type a character, unless Command is held too", () => {
  vi.stubGlobal("navigator", { platform: "MacIntel" });
  expect(keyChord(press(["Alt"], "ą", "KeyA", 65))).toBe("ą");
  expect(keyChord(press(["Alt"], "ArrowLeft", "ArrowLeft", 37))).toBe("Alt+ArrowLeft");
  expect(keyChord(press(["Meta", "Alt"], "ˆ", "KeyI", 73))).toBe("Meta+Alt+i");
});

test.each([
  ["Mod+Shift+L", "Control+Shift+l", "Ctrl+Shift+L", "Meta+Shift+l", "⇧⌘L"],
  ["CmdOrCtrl+Plus", "Control++", "Ctrl++", "Meta++", "⌘+"],
  ["Mod++", "Control++", "Ctrl++", "Meta++", "⌘+"],
  ["Mod+Shift+=", "Control+=", "Ctrl+Shift+=", "Meta+=", "⇧⌘="],
  ["Ctrl+Cmd+F", "Control+Meta+f", "Ctrl+Meta+F", "Control+Meta+f", "⌃⌘F"],
  ["F11", "F11", "F11", "F11", "F11"],
])("the shortcut %s", (shortcut, chord, label, macChord, macLabel) => {
  expect([chordOfShortcut(shortcut, false), shortcutLabel(shortcut, false)]).toEqual([
    chord,
    label,
  ]);
  expect([chordOfShortcut(shortcut, true), shortcutLabel(shortcut, true)]).toEqual([
    macChord,
    macLabel,
  ]);
});
