import { withDirtyCheckThen } from "../canvas/dirty-check.ts";
import { openSettings, startNewJob } from "../jobs/navigation.ts";
import { authStatus } from "../shared/account-status.ts";
import { reportAs } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { createStore, derive } from "../shared/store.ts";

/** Whether the person may use the app: they are signed in, or need not be. */
export const isAdmitted = derive(
  [authStatus],
  (status) => status !== null && (status.signedIn || !status.required),
);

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
