/*
 * Checks that labelling a rejection leaves the error itself untouched.
 */
import { expect, test } from "vitest";
import { rejectionOriginOf, withRejectionOrigin } from "./rejection-origin.ts";

test("a failed load keeps its error and remembers where it comes from", async () => {
  const error = new Error("ERR_FAILED");
  // The inner handler runs first, so the outer label overwrites "viewer.loadURL".
  const load = withRejectionOrigin(
    withRejectionOrigin(Promise.reject(error), "viewer.loadURL"),
    "main-window.loadURL",
  );
  await expect(load).rejects.toBe(error);
  expect(rejectionOriginOf(error)).toBe("main-window.loadURL");
  // The label is kept in a `WeakMap`, which adds no property to the error.
  expect(Object.keys(error)).toEqual([]);
});

test("a load that succeeds, or fails with a text, leaves no mark", async () => {
  expect(await withRejectionOrigin(Promise.resolve(7), "viewer.loadURL")).toBe(7);
  await expect(withRejectionOrigin(Promise.reject("no"), "viewer.loadURL")).rejects.toBe("no");
  // A string cannot be a `WeakMap` key.
  expect(rejectionOriginOf("no")).toBeUndefined();
});
