import { expect, test } from "vitest";
import {
  type DiskObservation,
  type DiskSyncEvent,
  type DiskSyncState,
  stepDiskSync,
} from "./disk-sync.ts";

const TRACKING: DiskSyncState = { phase: "tracking" };
const MISSING: DiskSyncState = { phase: "missing" };
const CONFLICT: DiskSyncState = { phase: "conflict", disk: "first", isAsked: true };

const observed = (observation: DiskObservation, dirty = false): DiskSyncEvent => ({
  type: "observed",
  observation,
  dirty,
});
const MOVED: DiskObservation = { kind: "moved", disk: "second" };

test.each<[DiskSyncEvent, string, string]>([
  [observed({ kind: "not-open" }), "tracking none", "missing none"],
  [observed({ kind: "missing" }), "missing announce-missing", "missing none"],
  [observed({ kind: "unchanged" }), "tracking none", "tracking none"],
  [observed(MOVED), "tracking reload", "tracking reload"],
  [observed(MOVED, true), "conflict second ask", "conflict second ask"],
  [{ type: "refused", disk: "second" }, "conflict second ask", "conflict second ask"],
])("%j while tracking, while missing, and in a conflict", (event, fromTracking, fromMissing) => {
  const steps = [TRACKING, MISSING, CONFLICT].map((from) => {
    const { state, effect } = stepDiskSync(from, event);
    return [...Object.values(state), effect.type].join(" ");
  });
  expect(steps).toEqual([fromTracking, fromMissing, "conflict first true none"]);
});

test("a version that can't be opened is read once", () => {
  const failed = { type: "unreadable", disk: "second", reason: "damaged" } as const;
  const { state, effect } = stepDiskSync(TRACKING, failed);
  expect(effect).toEqual({ type: "announce-unreadable", reason: "damaged" });
  expect(stepDiskSync(state, observed(MOVED))).toEqual({ state, effect: { type: "none" } });
  const later = observed({ kind: "moved", disk: "third" });
  expect(stepDiskSync(state, later).effect).toEqual({ type: "reload", disk: "third" });
  expect(stepDiskSync(state, observed({ kind: "unchanged" })).state).toEqual(TRACKING);
  expect(stepDiskSync(state, observed(MOVED, true)).state).toMatchObject({ isUnreadable: true });
});

test("only a conflict can be resolved", () => {
  expect(stepDiskSync(CONFLICT, { type: "resolved", choice: "keep" })).toEqual({
    state: TRACKING,
    effect: { type: "save", overwrite: "first" },
  });
  expect(stepDiskSync(CONFLICT, { type: "resolved", choice: "reload" }).effect.type).toBe(
    "discard",
  );
  expect(() => stepDiskSync(MISSING, { type: "resolved", choice: "keep" })).toThrow(
    "a disk conflict was answered while none was open (missing)",
  );
});
