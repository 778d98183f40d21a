import { CANVAS_SCHEME } from "@kyr/desktop-protocol/canvas-messages.ts";
import type { CanvasKeyboard } from "@kyr/desktop-protocol/results.ts";
import { LONGEST_BREAK_MS } from "@kyr/desktop-protocol/viewer-attention.ts";
import { TIMED_OUT, valueWithin } from "@kyr/node-kit/within-time.ts";
import type { ShellPage } from "@kyr/shell/page.ts";

/** The agent is told within 10 s whether the person pauses, and a page that hangs is asked three times. */
const ANSWER_BUDGET_MS = 2000;

export async function canvasKeyboard(
  window: ShellPage | undefined,
  viewer: ShellPage | undefined,
  floatingChat: ShellPage | undefined,
): Promise<CanvasKeyboard> {
  const canvasPage = window?.frames().find(({ url }) => url.startsWith(`${CANVAS_SCHEME}:`));
  const frame = canvasPage ?? viewer?.frames()[0];
  const [since, ...sinceElsewhere] = await Promise.all(
    [frame, window?.frames()[0], floatingChat?.frames()[0]].map(
      (each) => each && valueWithin(each.sincePress(), ANSWER_BUDGET_MS),
    ),
  );
  // While somebody types, a viewer can be too busy to answer. A page that hangs must not stay for that.
  const isActive = since === TIMED_OUT ? !canvasPage : isJustNow(since);
  return {
    isActive,
    isWindowActive: isActive || sinceElsewhere.some(isJustNow),
    hasFocus: canvasPage ? await isInFrame(window!) : (viewer?.isFocused() ?? false),
  };
}

const isJustNow = (since: unknown) => typeof since === "number" && since < LONGEST_BREAK_MS;

async function isInFrame(window: ShellPage): Promise<boolean> {
  const script = "document.hasFocus() && document.activeElement instanceof HTMLIFrameElement";
  const answer = valueWithin(window.runScript(script), ANSWER_BUDGET_MS);
  return (await answer.catch(() => false)) === true;
}
