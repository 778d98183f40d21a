import { CANVAS_SCHEME } from "@kyr/desktop-protocol/canvas-messages.ts";
import { LONGEST_BREAK_MS } from "@kyr/desktop-protocol/viewer-attention.ts";
import { TIMED_OUT, valueWithin } from "@kyr/node-kit/within-time.ts";
import type { ShellPage } from "@kyr/shell/page.ts";

export type CanvasKeyboard = "active" | "idle" | null;

/** The agent is told within 10 s whether the person pauses, and a page that hangs is asked three times. */
const ANSWER_BUDGET_MS = 2000;

/**
 * Whether the person is working in the agent's page or the native viewer on the canvas, which have frames
 * of their own; null when they aren't, and the keyboard is elsewhere. Somebody who only clicks may leave
 * it elsewhere.
 */
export async function canvasKeyboard(
  window: ShellPage | undefined,
  viewer: ShellPage | undefined,
): Promise<CanvasKeyboard> {
  const canvasPage = window?.frames().find(({ url }) => url.startsWith(`${CANVAS_SCHEME}:`));
  const frame = canvasPage ?? viewer?.frames()[0];
  const since = frame ? await valueWithin(frame.sincePress(), ANSWER_BUDGET_MS) : Infinity;
  // While somebody types, a viewer can be too busy to answer. A page that hangs must not stay for that.
  const isActive = since === TIMED_OUT ? !canvasPage : since < LONGEST_BREAK_MS;
  if (isActive) return "active";
  const hasKeyboard = canvasPage ? await isInFrame(window!) : viewer?.isFocused();
  return hasKeyboard ? "idle" : null;
}

async function isInFrame(window: ShellPage): Promise<boolean> {
  const script = "document.hasFocus() && document.activeElement instanceof HTMLIFrameElement";
  const answer = valueWithin(window.runScript(script), ANSWER_BUDGET_MS);
  return (await answer.catch(() => false)) === true;
}
