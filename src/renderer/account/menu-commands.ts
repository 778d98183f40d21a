import { enterDocument, isInDocument } from "../canvas/document-keyboard.ts";
import { openSettings, startNewJob } from "../jobs/navigation.ts";
import { reportAs } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { createStore } from "../shared/store.ts";
import { isAdmitted } from "./sign-in.ts";

/** Whether the sign-in gate shows its own settings. */
export const gateSettingsOpen = createStore(false);

/** The application menu's Settings command. */
export function openMenuSettings(): void {
  if (isAdmitted.get()) leaveDocument(openSettings());
  else gateSettingsOpen.set(true);
}

/** The application menu's New Task command. */
export function openMenuNewTask(): void {
  if (isAdmitted.get()) leaveDocument(startNewJob());
}

/** Nothing is typed any more in a document that the person is leaving, unless they stay there. */
function leaveDocument(isLeft: Promise<unknown>): void {
  if (isInDocument()) void enterDocument(isLeft);
}

/** Installs the downloaded update. The quit settles what is not saved yet, and can be called off. */
export function restartToUpdate(): void {
  desktop().installUpdate().catch(reportAs("installUpdate"));
}
