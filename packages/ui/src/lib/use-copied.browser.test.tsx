/*
 * Checks on a stopped clock how long `useCopied` reports a copy, with a clipboard that refuses the
 * first write and accepts the later ones.
 */
import { stopTimers } from "@kyr/test-kit/stop-timers.ts";
import { afterEach, expect, test, vi } from "vitest";
import { renderHook } from "vitest-browser-react";
import { useCopied } from "./use-copied.ts";

afterEach(() => {
  vi.restoreAllMocks();
});

test("a copy is confirmed for 1.5 s from the first success, and a refused one not at all", async () => {
  stopTimers();
  vi.spyOn(navigator.clipboard, "writeText")
    .mockResolvedValue()
    .mockRejectedValueOnce(new Error("denied"));
  const { result, act } = await renderHook(useCopied);
  const copiedAfter = async (ms: number) => {
    await act(async () => result.current.copy("text"));
    await act(() => vi.advanceTimersByTimeAsync(ms));
    return result.current.copied;
  };
  // The third copy succeeds while `copied` is already true, so the timer isn't restarted and ends
  // 1000 + 500 ms after the second.
  expect([await copiedAfter(0), await copiedAfter(1000), await copiedAfter(500)]).toEqual([
    false,
    true,
    false,
  ]);
});
