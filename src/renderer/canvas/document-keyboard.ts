import { TIMED_OUT, valueWithin } from "@kyr/node-kit/within-time.ts";
import { deskFor } from "../desk/use-desk.ts";
import { reportAs } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { stopAll } from "../shared/store.ts";
import { topDocument } from "./canvas-store.ts";
import { CANVAS_SLOT, type OnScreen, onScreen } from "./on-screen.ts";

/** Decides when a document gets the keyboard: when the person has chosen it, and never for the agent. */

/** The id of the pane that shows the canvas. */
export const CANVAS_PANE_ID = "canvas-pane";

/** While the pane has it and the focus, what is typed waits for the document. The shell knows it, too. */
const HOLDS_KEYS = "data-holds-keys";

/** The last choice for which something was typed. The shell sets it. */
const KEPT_KEYS = "data-kept-keys";

/** How long a document that doesn't take what was typed for it can keep its place. */
const LONGEST_WAIT_MS = 10_000;

/** What the person has chosen, until it has what they have typed for it. */
interface Choice {
  /** In milliseconds since 1970. */
  readonly madeAt: number;
  /** Undefined while the choice isn't carried out yet. */
  docPath?: string | undefined;
  /** The document gets the keyboard, or only what was typed for it. */
  isPassed?: boolean;
  readonly ended: PromiseWithResolvers<void>;
}

/** The last gets the keyboard; before it are only those for which something was typed. */
const choices: Choice[] = [];

/** The document that gets what was typed for it. */
let receiver: OnScreen["document"];

/** Hands the keyboard over as soon as a chosen document has loaded. Returns the function that stops it. */
export function startDocumentKeyboard(): () => void {
  const forMainProcess = { focus: focusDocument, write, untilTyped: () => untilTyped("all") };
  Object.assign(globalThis, { __kyrDocumentKeyboard: forMainProcess });
  return stopAll(onScreen.subscribe(handOver));
}

/** Focuses the text on screen, unless the person has turned to something else since the pane held their keys. */
function focusDocument(): void {
  const { activeElement } = document;
  const isLeft = activeElement === document.body || activeElement?.id === CANVAS_PANE_ID;
  if (isLeft && !waitingPane()) onScreen.get()?.viewer?.focus?.();
}

/** Writes what the person had typed for the text on screen before they turned to something else. */
function write(text: string, edge?: "start" | "end"): void {
  const { viewer, document } = onScreen.get() ?? {};
  if (document === receiver) viewer?.write?.(text, edge);
}

/**
 * Takes the person to the document that they are choosing: what they type from now on is meant for it.
 * `chosen` resolves when it is on top, or isn't going to be.
 */
export async function enterDocument(chosen: Promise<unknown>): Promise<void> {
  const earlier = choices.at(-1);
  if (earlier && !hasWords(earlier)) end(earlier);
  const madeAt = performance.timeOrigin + performance.now();
  const choice: Choice = { madeAt, ended: Promise.withResolvers() };
  choices.push(choice);
  const pane = document.getElementById(CANVAS_PANE_ID);
  pane?.setAttribute(HOLDS_KEYS, String(madeAt));
  pane?.focus({ preventScroll: true });
  await chosen;
  if (!choices.includes(choice)) return;
  choice.docPath = topDocument.get()?.docPath;
  if (choice.docPath === undefined || deskFor.get() !== undefined) giveUp(choice);
  else handOver();
}

/** Whether something was typed for a document that doesn't have it yet. */
export function isTextWaiting(): boolean {
  return choices.some(hasWords);
}

/**
 * Resolves when the document on screen has what was typed for it, so that it may leave. With "all", the person is
 * choosing another one, and documents that they have typed for come on screen before.
 */
export async function untilTyped(which: "on-screen" | "all" = "on-screen"): Promise<void> {
  const awaited = choices.filter(
    (choice) => hasWords(choice) && (which === "all" || choice.docPath !== undefined),
  );
  // One comes on screen after the other, so the time of each begins when the one before has ended.
  for (const choice of awaited) {
    if ((await valueWithin(choice.ended.promise, LONGEST_WAIT_MS)) === TIMED_OUT) end(choice);
  }
}

/** How many choices of another document or screen have begun. One that waits for a save gives way to a later one. */
let begun = 0;

/**
 * Begins to carry out the person's choice of another document or place, once documents that were chosen before have
 * what was typed for them. Resolves to a function that tells whether this is still the latest choice.
 */
export async function beginChoice(): Promise<() => boolean> {
  await untilTyped("all");
  return countChoice();
}

/** Like `beginChoice`, but at once: for a choice before which no typed text is waiting. */
export function countChoice(): () => boolean {
  begun++;
  return latestChoice();
}

/** Returns a function that tells whether no other choice has begun since. */
export function latestChoice(): () => boolean {
  const number = begun;
  return () => number === begun;
}

function hasWords(choice: Choice): boolean {
  const pane = document.getElementById(CANVAS_PANE_ID);
  return choice !== choices.at(-1) || pane?.getAttribute(KEPT_KEYS) === String(choice.madeAt);
}

function end(choice: Choice): void {
  const at = choices.indexOf(choice);
  if (at >= 0) choices.splice(at, 1);
  choice.ended.resolve();
}

/** Whether the keyboard is in the pane that shows the canvas, and not in a native viewer. */
export function isInPane(): boolean {
  const pane = document.getElementById(CANVAS_PANE_ID);
  return document.hasFocus() && pane?.contains(document.activeElement) === true;
}

/** Whether the person was last in the pane, or in a native viewer, for which nothing in this page has the focus. */
export function isInDocument(): boolean {
  const pane = document.getElementById(CANVAS_PANE_ID);
  return (
    document.activeElement === document.body || pane?.contains(document.activeElement) === true
  );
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
  const mount = onScreen.get();
  const isReady = mount?.isLoaded && !mount.isTurning;
  for (const choice of choices.filter((each) => each.docPath !== undefined && !each.isPassed)) {
    const hasFailed = mount?.hasFailedToLoad || mount?.viewerFailure !== undefined;
    if (!mount || mount.document?.docPath !== choice.docPath || hasFailed) {
      giveUp(choice);
    } else if (isReady && !waitingPane() && !hasWords(choice)) {
      end(choice);
    } else if (isReady) {
      choice.isPassed = true;
      receiver = mount.document;
      desktop()
        .passKeyboard(mount.viewer ? null : CANVAS_SLOT, choice.madeAt)
        .catch(reportAs("passKeyboard"))
        .finally(() => end(choice));
    }
  }
}

function giveUp(choice: Choice): void {
  if (choice === choices.at(-1)) leaveToTab();
  else end(choice);
}

/** The pane, unless the person has turned to something else. A dialog takes the focus from it only for a while. */
function waitingPane(): HTMLElement | null {
  return document.querySelector(`[${HOLDS_KEYS}]`);
}

/**
 * Notes that the person has turned from a document that still loads to the floating chat. That is hidden for a moment
 * while it opens, and the pane would get the keyboard again and hold their message for the document.
 */
export function leaveForChat(): void {
  waitingPane()?.removeAttribute(HOLDS_KEYS);
}

/** Gives up waiting for the document, for which there may be nothing to wait. Without tabs, the desk is there. */
export function leaveToTab(): void {
  const choice = choices.at(-1);
  if (choice) end(choice);
  const pane = waitingPane();
  pane?.removeAttribute(HOLDS_KEYS);
  const tab = pane?.querySelector<HTMLElement>('[role="tab"][aria-selected="true"]');
  (tab ?? pane?.querySelector("button"))?.focus();
}
