import { baseName } from "@kyr/agent-ui/lib/base-name.ts";
import type { ToastRecord } from "@kyr/agent-ui/toasts/toast-stack.tsx";
import { IpcError } from "@kyr/desktop-protocol/ipc-errors.ts";
import { presentIpcError } from "@kyr/desktop-protocol/present-ipc-error.ts";
import { createStore } from "./store.ts";

/** A toast as its producer describes it. */
export type NewToast = Omit<ToastRecord, "id">;

/** Desktop methods whose failures are shown by their own screens. */
const ACTIONS_WITH_DEDICATED_ERROR_UI: ReadonlySet<string> = new Set([
  "getAuthStatus",
  "startSignin",
  "signOut",
  "prepareSampleAgreement",
]);

/** The main window's toasts, the oldest first. */
export const toasts = createStore<readonly ToastRecord[]>([]);

/** Shows a toast above those that are there. Returns its id. */
export function pushToast(toast: NewToast): string {
  const id = `${Date.now()}-${Math.random().toString(36).slice(2)}`;
  toasts.update((list) => [...list, { id, ...toast }]);
  return id;
}

/** Removes the toast with this id. */
export function dismissToast(id: string): void {
  toasts.update((list) => list.filter((toast) => toast.id !== id));
}

/**
 * Logs a failed desktop call and shows it as a toast. `action` is the method's name. A failure that
 * repeats, as an autosave's does at every pause, takes the place of its earlier toast.
 */
export function reportIpcError(action: string, error: unknown): void {
  console.error(`[renderer] ${action} failed`, error);
  if (ACTIONS_WITH_DEDICATED_ERROR_UI.has(action)) return;
  const toast = ipcErrorToast(error);
  toasts.update((list) => list.filter((shown) => !saysTheSame(shown, toast)));
  pushToast(toast);
}

function saysTheSame(one: NewToast, other: NewToast): boolean {
  return one.title === other.title && one.body === other.body && one.detail === other.detail;
}

/** A rejection handler that reports the failure of a desktop method: `.catch(reportAs("markSeen"))`. */
export function reportAs(action: string): (error: unknown) => void {
  return (error) => reportIpcError(action, error);
}

/** The toast for a failed desktop call, by the error's code. */
export function ipcErrorToast(error: unknown): NewToast {
  const { headline, detail } = presentIpcError(error);
  const code = error instanceof IpcError ? error.code : "unknown";
  if (code === "unknown") return { kind: "error", title: "Something went wrong", body: headline };
  if (code === "outside-workspace") return { kind: "error", title: headline, detail };
  return { kind: "error", title: headline, body: detail };
}

/** Warns that agents can't reach the document on screen. */
export function liveHostUnavailableToast(reason: string): NewToast {
  return {
    kind: "error",
    title: "Agents will edit a copy",
    body: "They cannot reach the document you have open, so your unsaved changes will not be included.",
    detail: reason,
  };
}

/** Says that the data of an earlier version could not be moved. */
export function userDataStrandedToast(path: string): NewToast {
  return {
    kind: "error",
    title: "Your earlier data is still on disk",
    body: `Tessary now uses a new folder. Move or remove the old one at ${path} to stop seeing this.`,
  };
}

/** Says where to find edits that could not be saved before the app ended. */
export function recoveredEditsToast(path: string, copy: string): NewToast {
  return {
    kind: "error",
    title: `Your last edits to ${baseName(path)} were not saved`,
    body: `Tessary ended before they could be. The document with these edits is at ${copy}.`,
    isLasting: true,
  };
}
