/*
 * Looks an editing command up in a table of keys and posts it as one key press, a key-down and a
 * key-up that share key, code and modifiers.
 */
import type { EditCommand } from "../application-menu.ts";
import type { DevToolsSession } from "./devtools.ts";

const EDIT_KEYS: Record<EditCommand, { key: string; code: string; shift?: true }> = {
  undo: { key: "z", code: "KeyZ" },
  redo: { key: "Z", code: "KeyZ", shift: true },
  cut: { key: "x", code: "KeyX" },
  copy: { key: "c", code: "KeyC" },
  paste: { key: "v", code: "KeyV" },
  selectAll: { key: "a", code: "KeyA" },
};

/** Sends the keys of an editing command to the focused frame, together with the command itself. */
export function pressEditKeys(session: DevToolsSession, command: EditCommand): void {
  const { key, code, shift } = EDIT_KEYS[command];
  // The protocol's modifier bits are 2 for Control, 4 for Meta and 8 for Shift, so redo sends 12
  // on macOS and 10 elsewhere.
  const modifiers = (process.platform === "darwin" ? 4 : 2) + (shift ? 8 : 0);
  // Both "z" and "Z" give key code 90.
  const event = { key, code, modifiers, windowsVirtualKeyCode: key.toUpperCase().charCodeAt(0) };
  session.post("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [command], ...event });
  session.post("Input.dispatchKeyEvent", { type: "keyUp", ...event });
}
