import { LONGEST_BREAK_MS } from "@kyr/desktop-protocol/viewer-attention.ts";
import { desktop } from "../shared/desktop.ts";
import { selectedAgentId } from "../shared/selection.ts";
import { isInConflict, onScreen } from "./on-screen.ts";

/** What the agent puts on screen waits for a pause of the person who works on what is there. */

/** The main process gives the page 10 s to show something. */
const LONGEST_WAIT_MS = 7000;
const LOOK_MS = 100;

/** Whether the person is typing or pressing something on the job's canvas. */
export async function isPersonAtWork(agentId: string): Promise<boolean> {
  // A dialog about a conflict has the keyboard.
  if (selectedAgentId.get() !== agentId || isInConflict()) return false;
  const { viewer, lastEdit = Number.NEGATIVE_INFINITY } = onScreen.get() ?? {};
  if (viewer) return performance.now() - lastEdit < LONGEST_BREAK_MS;
  return (await desktop().canvasKeyboard()).isActive;
}

/** Returns whether the person has paused in time: by default, before the agent must be given an answer. */
export async function waitForPause(
  agentId: string,
  longestWaitMs = LONGEST_WAIT_MS,
): Promise<boolean> {
  const end = performance.now() + longestWaitMs;
  while (await isPersonAtWork(agentId)) {
    if (performance.now() > end) return false;
    await new Promise((resolve) => setTimeout(resolve, LOOK_MS));
  }
  return true;
}
