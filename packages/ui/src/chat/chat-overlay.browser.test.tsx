/*
 * Drives the floating chat's parts in a real browser. The first test presses the pill and the card
 * by mouse and keyboard; the second mounts the slot beside a sidebar and follows what it reports
 * as its kind, the sidebar and the pane change. Each step there starts from the layout the step
 * before it left, so their order matters.
 */
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { accessibilityViolations, renderScreen } from "../testing/render-screen.tsx";
import { ChatOverlayCard, ChatPill } from "./chat-overlay.tsx";
import { ChatOverlaySlot } from "./chat-overlay-slot.tsx";
import { button } from "./testing/render-chat.tsx";

test("the pill announces news and summons the card, which can be minimized", async () => {
  const [onSummon, onHide] = [vi.fn(), vi.fn()];
  await renderScreen(
    <>
      <ChatPill title="Lease" unread onSummon={onSummon} />
      <ChatOverlayCard title="Lease" onHide={onHide}>
        Chat
      </ChatOverlayCard>
    </>,
  );
  await button("Show the chat for Lease — new message").click();
  await userEvent.keyboard("{Tab}{Enter}");
  expect([onSummon.mock.calls, onHide.mock.calls]).toEqual([[[]], [[]]]);
  expect(await accessibilityViolations()).toEqual([]);
});

test("the slot is withdrawn during every change, and reported only at its final place", async () => {
  await page.viewport(1200, 700);
  const onRect = vi.fn();
  const layout = (kind: "pill" | "card", sidebar: number, pane = 800) => (
    <div style={{ display: "flex", height: 600 }}>
      <div className="motion-sidebar" style={{ width: sidebar }} />
      <div style={{ position: "relative", width: pane }}>
        <ChatOverlaySlot
          kind={kind}
          layoutToken={String(sidebar)}
          onRect={(rect) => onRect(rect)}
        />
      </div>
    </div>
  );
  const screen = await renderScreen(layout("pill", 200));
  const reportsAfter = async (next: ReturnType<typeof layout>, ...rects: unknown[]) => {
    onRect.mockClear();
    await screen.rerender(next);
    await expect.poll(() => onRect.mock.calls.flat().slice(0, rects.length)).toEqual(rects);
  };
  // The sidebar's 200 and the 16 of left-4 give x 216; 600 - 16 - 36 gives y 548.
  await expect
    .poll(() => onRect.mock.lastCall)
    .toEqual([{ x: 216, y: 548, width: 320, height: 36 }]);
  const card = { x: 216, y: 264, width: 416, height: 320 };
  await reportsAfter(layout("card", 200), null, card);
  await reportsAfter(layout("card", 40), null, { ...card, x: 56 });
  // The token stays the same here, so the effect doesn't run again and no null comes first: the
  // observer alone reports 58% of 500, which is 290.
  await reportsAfter(layout("card", 40, 500), { ...card, x: 56, width: 290 });
  // A slot without width has no place, so this null is a measurement and not a withdrawal.
  await reportsAfter(layout("card", 40, 0), null);
});
