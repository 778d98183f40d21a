import { withDirtyCheckThen } from "../canvas/dirty-check.ts";
import { openSettings, startNewJob } from "../jobs/navigation.ts";
import { reportAs } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { createStore } from "../shared/store.ts";
import { isAdmitted } from "./sign-in.ts";

/** Whether the sign-in gate shows its own settings. */
export const gateSettingsOpen = createStore(false);

/** The application menu's Settings command. */
export function openMenuSettings(): void {
  if (isAdmitted.get()) openSettings();
  else gateSettingsOpen.set(true);
}

/** The application menu's New Task command. */
export function openMenuNewTask(): void {
  if (isAdmitted.get()) startNewJob();
}

/** Installs the downloaded update, once the document on screen may be left. */
export function restartToUpdate(): void {
  void withDirtyCheckThen(() => desktop().installUpdate().catch(reportAs("installUpdate")));
}
