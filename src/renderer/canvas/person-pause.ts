import { LONGEST_BREAK_MS } from "@kyr/desktop-protocol/viewer-attention.ts";
import { desktop } from "../shared/desktop.ts";
import { selectedAgentId } from "../shared/selection.ts";
import { isTextWaiting } from "./document-keyboard.ts";
import { onScreen } from "./on-screen.ts";

/** What nobody has asked for comes on screen in a pause of the person who works on what is there. */

/** The main process gives the page 10 s to show something. */
const LONGEST_WAIT_MS = 7000;
const LOOK_MS = 100;

const soon = () => new Promise((resolve) => setTimeout(resolve, LOOK_MS));

/** Whether the person is typing or pressing something on the job's canvas. */
export async function isPersonAtWork(agentId: string): Promise<boolean> {
  if (selectedAgentId.get() !== agentId) return false;
  if (isTextWaiting()) return true;
  const { viewer, lastEdit = Number.NEGATIVE_INFINITY } = onScreen.get() ?? {};
  if (viewer) return performance.now() - lastEdit < LONGEST_BREAK_MS;
  return (await desktop().canvasKeyboard()).isActive;
}

/** Resolves when the person has paused in the whole window, or when that isn't awaited any more. */
export async function waitForQuietWindow(isAwaited: () => boolean): Promise<void> {
  while (isAwaited() && (await desktop().canvasKeyboard()).isWindowActive) await soon();
}

/** Returns whether the person has paused in time: by default, before the agent must be given an answer. */
export async function waitForPause(
  agentId: string,
  longestWaitMs = LONGEST_WAIT_MS,
): Promise<boolean> {
  const end = performance.now() + longestWaitMs;
  while (await isPersonAtWork(agentId)) {
    if (performance.now() > end) return false;
    await soon();
  }
  return true;
}
