/*
 * Renders the frame with pages made from data URLs, whose scripts post messages to the app on
 * their own, and checks which of them reach the onMessage mock. The first test covers the filter
 * on sender and shape. The others cover the limits on message count and busy time from both sides:
 * pages that must be closed, and one that must survive a blocked window.
 */
import { expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { renderScreen } from "../testing/render-screen.tsx";
import { CanvasFrame } from "./canvas-frame.tsx";

test("only well-formed messages of the frame's own window get through, also from a form", async () => {
  // The resize with a height of -1 is sent first and must be dropped. The submit and message
  // handlers are in place before the ready message goes out, so the test can send "go" as soon as
  // that one has arrived.
  const html = `<form></form><script>
    parent.postMessage({ type: "canvas:resize", pageId: "p", height: -1 }, "*");
    onsubmit = (event) => {
      event.preventDefault();
      parent.postMessage({ type: "canvas:error", pageId: "p", message: "submitted" }, "*");
    };
    onmessage = () => document.forms[0].requestSubmit();
    parent.postMessage({ type: "canvas:ready", pageId: "p" }, "*");
  </script>`;
  const onMessage = vi.fn();
  const url = `data:text/html,${encodeURIComponent(html)}`;
  await renderScreen(<CanvasFrame url={url} title="Plan" onMessage={onMessage} />);
  await expect.poll(() => onMessage.mock.calls.length).toBe(1);
  // The app's own window is the source here, not the frame's, so this message must be missing from
  // the list below although its shape is right.
  window.postMessage({ type: "canvas:error", pageId: "p", message: "forged" }, "*");
  document.querySelector("iframe")!.contentWindow!.postMessage("go", "*");
  await expect
    .poll(() => onMessage.mock.calls.flat())
    .toEqual([
      { type: "canvas:ready", pageId: "p" },
      { type: "canvas:error", pageId: "p", message: "submitted" },
    ]);
});

// The columns are the messages sent at once, the length of an extra array in each, the
// milliseconds the handler takes, and the most calls allowed. At 20 ms each, 40 waiting messages
// use up the 800 ms of busy time, so 50 leaves some slack. The 499 is below the 500 messages of
// the count limit.
test.each([
  ["many messages", 1000, 0, 0, 500],
  ["messages that take long", 1000, 0, 20, 50],
  ["large messages", 1, 1e6, 0, 499],
])("a page that floods the app with %s is closed", async (_, atOnce, size, duration, most) => {
  const html = `<script>
    const more = Array.from({ length: ${size} }, () => ({}));
    const message = { type: "canvas:resize", pageId: "p", height: 1, more };
    const send = () => parent.postMessage(message, "*");
    for (let count = 0; count < ${atOnce}; count++) send();
    setInterval(send, 50);
  </script>`;
  const onMessage = vi.fn(() => {
    const end = performance.now() + duration;
    // It has to block the thread, because the frame measures the time until onMessage returns.
    while (performance.now() < end);
    return undefined;
  });
  const url = `data:text/html,${encodeURIComponent(html)}`;
  await renderScreen(<CanvasFrame url={url} title="Plan" onMessage={onMessage} />);
  await expect.element(page.getByText(/sent too many messages/)).toBeVisible();
  expect(onMessage.mock.calls.length).toBeLessThanOrEqual(most);
  expect(document.querySelector("iframe")).toBeNull();
});

test("a lively page outlives a standstill of the window", async () => {
  const html = `<script>
    const send = () => parent.postMessage({ type: "canvas:resize", pageId: "p", height: 1 }, "*");
    setInterval(() => { for (let count = 0; count < 10; count++) send(); }, 50);
  </script>`;
  const onMessage = vi.fn();
  // A page of another site goes on in its own process.
  const url = `data:text/html,${encodeURIComponent(html)}`;
  await renderScreen(<CanvasFrame url={url} title="Plan" onMessage={onMessage} />);
  await expect.poll(() => onMessage.mock.calls.length).toBeGreaterThan(0);
  // At 10 messages every 50 ms, about 800 pile up in these 4 seconds. The first one that waited
  // counts for 500 ms at most, which is below the limit of 800.
  const end = performance.now() + 4000;
  while (performance.now() < end);
  // Read before the test gives up the thread, so none of the waiting messages is counted yet.
  const before = onMessage.mock.calls.length;
  await expect.poll(() => onMessage.mock.calls.length).toBeGreaterThan(before + 600);
  expect(document.querySelector("iframe")).not.toBeNull();
});
