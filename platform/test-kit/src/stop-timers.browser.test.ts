/*
 * A faked timeout of 1 ms must stay pending while a click and a poll take far longer in real time,
 * and fire once the test advances the clock.
 */
import { expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { stopTimers } from "./stop-timers.ts";

test("stopped timers stay so during a slow click and a polled assertion", async () => {
  const button = document.body.appendChild(document.createElement("button"));
  const onTimeout = vi.fn();
  stopTimers();
  setTimeout(onTimeout, 1);
  await userEvent.click(button, { delay: 200 });
  let attempts = 0;
  // Fails twice before it passes, so real time passes between the attempts.
  await expect.poll(() => ++attempts).toBe(3);
  expect(onTimeout).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(onTimeout).toHaveBeenCalledOnce();
});
