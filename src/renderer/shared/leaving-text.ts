import { LONGEST_MOVE_MS, type TypedPiece } from "@kyr/desktop-protocol/viewer-attention.ts";
import { valueWithin } from "@kyr/node-kit/within-time.ts";
import { EarlyText } from "./early-text.ts";

/** Takes what is typed here after the person has left this page, until the keyboard has followed them. */
let leaving: EarlyText | undefined;

/** Notes that the person is leaving this page for a document in another: what they type next is meant for that. */
export function leaveForDocument(): void {
  leaving ??= new EarlyText(document.body);
  leaving.focus();
  // The main process asks for it.
  Object.assign(globalThis, { __kyrTypedSinceLeaving: typedSinceLeaving });
}

/** What was typed here since the person left. Resolves when the keyboard has gone. */
export async function typedSinceLeaving(): Promise<TypedPiece[]> {
  const typed = leaving;
  if (!typed) return [];
  if (document.hasFocus()) {
    const left = new Promise((resolve) => {
      window.addEventListener("blur", resolve, { once: true });
    });
    await valueWithin(left, LONGEST_MOVE_MS);
  }
  typed.field.remove();
  leaving = undefined;
  return typed.take();
}
