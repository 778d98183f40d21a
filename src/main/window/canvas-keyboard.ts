import { TIMED_OUT, valueWithin } from "@kyr/node-kit/within-time.ts";
import type { ScriptTarget, ShellPage } from "@kyr/shell/page.ts";

/** The browser counts a page as active for 5 s after each key or press in it. */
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
  if (viewer?.isFocused()) {
    // While somebody types, a viewer can be too busy to answer.
    const isActive = await ask(viewer, "navigator.userActivation.isActive");
    return isActive === false ? "idle" : "active";
  }
  // The window's page is asked, because the agent's could lie. A key or press in it counts for both.
  const activity = `document.hasFocus() && document.activeElement instanceof HTMLIFrameElement
    ? navigator.userActivation.isActive
    : null`;
  const isActive = window ? await ask(window, activity) : null;
  if (isActive === null) return null;
  return isActive ? "active" : "idle";
}

async function ask(frame: ScriptTarget, script: string): Promise<unknown> {
  const answer = await valueWithin(frame.runScript(script), ANSWER_BUDGET_MS).catch(() => null);
  return answer === TIMED_OUT ? null : answer;
}
