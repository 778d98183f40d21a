import { deskFor } from "../desk/use-desk.ts";
import { reportAs } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { stopAll } from "../shared/store.ts";
import { topDocument } from "./canvas-store.ts";
import { CANVAS_SLOT, onScreen } from "./on-screen.ts";

/** Decides when a document gets the keyboard: when the person has chosen it, and never for the agent. */

/** The id of the pane that shows the canvas. */
export const CANVAS_PANE_ID = "canvas-pane";

/** While the pane has it and the focus, what is typed waits for the document. The shell knows it, too. */
const HOLDS_KEYS = "data-holds-keys";

/** What the person has chosen last, until it has the keyboard. */
interface Choice {
  /** In milliseconds since 1970. */
  readonly madeAt: number;
  /** Undefined while the choice isn't carried out yet. */
  docPath?: string | undefined;
}

let awaited: Choice | undefined;

/** Hands the keyboard over as soon as a chosen document has loaded. Returns the function that stops it. */
export function startDocumentKeyboard(): () => void {
  Object.assign(globalThis, { __kyrFocusDocument: focusDocument });
  return stopAll(onScreen.subscribe(handOver));
}

/** Focuses the text on screen, unless the person has turned to something else since the pane held their keys. */
function focusDocument(): void {
  const { activeElement } = document;
  const isLeft = activeElement === document.body || activeElement?.id === CANVAS_PANE_ID;
  if (isLeft && !waitingPane()) onScreen.get()?.viewer?.focus?.();
}

/**
 * Takes the person to the document that they are choosing: what they type from now on is meant for it.
 * `chosen` resolves when it is on top, or isn't going to be.
 */
export async function enterDocument(chosen: Promise<unknown>): Promise<void> {
  const choice: Choice = { madeAt: performance.timeOrigin + performance.now() };
  awaited = choice;
  const pane = document.getElementById(CANVAS_PANE_ID);
  pane?.setAttribute(HOLDS_KEYS, String(choice.madeAt));
  pane?.focus({ preventScroll: true });
  await chosen;
  if (awaited !== choice) return;
  choice.docPath = topDocument.get()?.docPath;
  if (choice.docPath === undefined || deskFor.get() !== undefined) leaveToTab();
  else handOver();
}

/** Whether the keyboard is in the pane that shows the canvas, and not in a native viewer. */
export function isInPane(): boolean {
  const pane = document.getElementById(CANVAS_PANE_ID);
  return document.hasFocus() && pane?.contains(document.activeElement) === true;
}

/**
 * Takes the keyboard from a viewer or a page that is about to go. It would otherwise return to the field
 * that had it before, such as the chat's, where Enter would send the rest of a sentence.
 */
export async function takeKeyboard(): Promise<void> {
  if (!(await desktop().canvasKeyboard()).hasFocus) return;
  document.getElementById(CANVAS_PANE_ID)?.focus({ preventScroll: true });
}

function handOver(): void {
  if (awaited?.docPath === undefined) return;
  const mount = onScreen.get();
  const hasFailed = mount?.hasFailedToLoad || mount?.viewerFailure !== undefined;
  if (mount?.document?.docPath !== awaited.docPath || hasFailed) {
    leaveToTab();
    return;
  }
  if (!mount.isLoaded) return;
  const slot = mount.viewer ? null : CANVAS_SLOT;
  if (waitingPane()) {
    desktop().passKeyboard(slot, awaited.madeAt).catch(reportAs("passKeyboard"));
  }
  awaited = undefined;
}

/** The pane, unless the person has turned to something else. A dialog takes the focus from it only for a while. */
function waitingPane(): HTMLElement | null {
  return document.querySelector(`[${HOLDS_KEYS}]`);
}

/** Gives up waiting for the document, for which there may be nothing to wait. Without tabs, the desk is there. */
export function leaveToTab(): void {
  awaited = undefined;
  const pane = waitingPane();
  pane?.removeAttribute(HOLDS_KEYS);
  const tab = pane?.querySelector<HTMLElement>('[role="tab"][aria-selected="true"]');
  (tab ?? pane?.querySelector("button"))?.focus();
}
