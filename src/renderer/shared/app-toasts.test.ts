/*
 * Checks how reportIpcError treats a failure equal to one already on show.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { reportIpcError, toasts } from "./app-toasts.ts";

test("a failure that repeats has one toast, the newest", () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  onTestFinished(() => log.mockRestore());
  for (const reason of ["read-only", "disk full", "read-only"]) {
    // A plain Error has no IPC code, so ipcErrorToast puts its headline in the body, which is the
    // field compared below.
    reportIpcError("saveOpenDocument", new Error(reason));
  }
  expect(toasts.get().map(({ body }) => body)).toEqual(["disk full", "read-only"]);
});
