/*
 * Turns whatever a caller caught into a headline and optional detail to display. The value is
 * narrowed in steps: a non-Error is stringified, an Error without an entry in the table shows its
 * own message, and an IpcError with an entry gets that entry's wording.
 */
import type { IpcErrorCode } from "./ipc.ts";
import { IpcError } from "./ipc-errors.ts";

export interface ErrorPresentation {
  headline: string;
  detail?: string;
}

/** How the failures that concern a file are worded; `where` is " (path)", or empty. */
const PRESENTATIONS: Readonly<
  Partial<Record<IpcErrorCode, (error: IpcError, where: string) => ErrorPresentation>>
> = {
  "not-found": (_, where) => ({
    headline: "That file is not in this workspace.",
    detail: `Nothing is at this path${where}.`,
  }),
  "permission-denied": (_, where) => ({
    headline: "That file cannot be read.",
    detail: `This app is not allowed to open it${where}.`,
  }),
  "wrong-kind": (_, where) => ({
    headline: "That is not a file.",
    detail: `The path names a folder${where}.`,
  }),
  "outside-workspace": ({ message }) => ({
    headline: "That path is outside this task's workspace.",
    detail: message,
  }),
};

/** The user-facing wording of a failure. */
export function presentIpcError(value: unknown): ErrorPresentation {
  if (!(value instanceof Error)) return { headline: String(value) };
  const present = value instanceof IpcError ? PRESENTATIONS[value.code] : undefined;
  if (!present) return { headline: value.message };
  // An entry is looked up only after the `instanceof` check, so the cast holds here.
  const error = value as IpcError;
  // The space belongs to the suffix: "a.pdf" gives "at this path (a.pdf).", no path gives "at this
  // path."
  return present(error, error.path === undefined ? "" : ` (${error.path})`);
}
