import { TIMED_OUT, valueWithin } from "@kyr/node-kit/within-time.ts";
import type { ScriptTarget, ShellPage } from "@kyr/shell/page.ts";

/** The browser counts a frame as active for 5 s after each key or press in it. */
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
  const pages = window?.frames().filter(({ isMainFrame }) => !isMainFrame) ?? [];
  const activity = "document.hasFocus() ? navigator.userActivation.isActive : null";
  const answers = await Promise.all(pages.map((page) => ask(page, activity)));
  if (answers.includes(true)) return "active";
  return answers.includes(false) ? "idle" : null;
}

async function ask(frame: ScriptTarget, script: string): Promise<unknown> {
  const answer = await valueWithin(frame.runScript(script), ANSWER_BUDGET_MS).catch(() => null);
  return answer === TIMED_OUT ? null : answer;
}
