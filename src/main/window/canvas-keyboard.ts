import { CANVAS_SCHEME } from "@kyr/desktop-protocol/canvas-messages.ts";
import { LONGEST_BREAK_MS } from "@kyr/desktop-protocol/viewer-attention.ts";
import { TIMED_OUT, valueWithin } from "@kyr/node-kit/within-time.ts";
import type { PageFrame, ShellPage } from "@kyr/shell/page.ts";

export type CanvasKeyboard = "active" | "idle" | null;

const ANSWER_BUDGET_MS = 1000;

/**
 * Whether the person is working in a native viewer or in a page of the agent, which have frames of their
 * own; null when the keyboard is in neither.
 */
export async function canvasKeyboard(
  window: ShellPage | undefined,
  viewer: ShellPage | undefined,
): Promise<CanvasKeyboard> {
  if (viewer?.isFocused()) return activityIn(viewer.frames()[0]);
  const isInFrame = `document.hasFocus() && document.activeElement instanceof HTMLIFrameElement`;
  const answer = window && valueWithin(window.runScript(isInFrame), ANSWER_BUDGET_MS);
  if (!window || (await answer?.catch(() => false)) !== true) return null;
  return activityIn(window.frames().find(({ url }) => url.startsWith(`${CANVAS_SCHEME}:`)));
}

/** While somebody types, a viewer can be too busy to answer. */
async function activityIn(frame: PageFrame | undefined): Promise<CanvasKeyboard> {
  const since = frame ? await valueWithin(frame.sincePress(), ANSWER_BUDGET_MS) : Infinity;
  return since === TIMED_OUT || since < LONGEST_BREAK_MS ? "active" : "idle";
}
