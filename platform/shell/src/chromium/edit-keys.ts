import type { EditCommand } from "../application-menu.ts";
import type { HeldKey } from "../page-scripts/key-hold.ts";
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
  const modifiers = (process.platform === "darwin" ? 4 : 2) + (shift ? 8 : 0);
  const event = { key, code, modifiers, windowsVirtualKeyCode: key.toUpperCase().charCodeAt(0) };
  session.post("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [command], ...event });
  session.post("Input.dispatchKeyEvent", { type: "keyUp", ...event });
}

/** What a key types, if it does. */
export function characterOf({ key, modifiers }: HeldKey): string | undefined {
  const [control, meta] = [2, 4];
  if ((modifiers & (control | meta)) !== 0) return undefined;
  return key === "Enter" ? "\r" : [...key].length === 1 ? key : undefined;
}

/**
 * Presses keys that were held once more, in the page of this session, whether or not it has the keyboard. Resolves
 * when the page has taken them, and the main process knows of the menu's keys among them.
 */
export async function pressHeldKeys(
  session: DevToolsSession,
  keys: readonly HeldKey[],
): Promise<void> {
  const pressed = keys.flatMap((held) => {
    const { key, code, keyCode, location, isRepeated: autoRepeat, modifiers } = held;
    const text = characterOf(held);
    // By this time, the page's frames know that the key isn't a new one.
    const event = { key, code, modifiers, location, windowsVirtualKeyCode: keyCode, timestamp: 0 };
    const type = text ? "keyDown" : "rawKeyDown";
    return [
      session.send("Input.dispatchKeyEvent", { type, autoRepeat, ...(text && { text }), ...event }),
      session.send("Input.dispatchKeyEvent", { type: "keyUp", ...event }),
    ];
  });
  await Promise.all(pressed);
  // The browser answers for a key before what the page says about it has come, such as that it is one of the menu's.
  await session.send("Runtime.evaluate", { expression: "0" });
}
