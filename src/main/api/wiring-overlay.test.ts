/*
 * Checks the overlay methods against a mocked view and a list of the events sent. The zoom factor
 * is fixed at 1.5, so the page's measures and those of the window differ.
 */
import type { DesktopEvent } from "@kyr/desktop-protocol/events.ts";
import { expect, test, vi } from "vitest";
import { createOverlayMethods } from "./wiring-overlay.ts";

/**
 * The odd width makes rounding visible, since 101 × 1.5 is no whole number.
 */
const CARD = { kind: "card", unread: true, x: 10, y: 20, width: 101, height: 40 } as const;

function overlayMethods() {
  const events: DesktopEvent[] = [];
  const place = vi.fn();
  const methods = createOverlayMethods({
    chatOverlay: { place },
    pageZoomFactor: () => 1.5,
    broadcast: (event) => events.push(event),
  });
  return { ...methods, events, place };
}

test("places the overlay in window pixels, and broadcasts the state that each call left", async () => {
  const { setChatOverlay, setSelectedAgent, events, place } = overlayMethods();
  await setChatOverlay(CARD);
  await setSelectedAgent("a");
  await setChatOverlay(null);
  await setSelectedAgent(undefined);
  // Each measure is multiplied by 1.5: x 10 to 15, y 20 to 30, height 40 to 60, and width 101 to
  // 151.5, rounded to 152. Selecting an agent places nothing, hence two calls for four steps.
  expect(place.mock.calls).toEqual([[{ ...CARD, x: 15, y: 30, width: 152, height: 60 }], [null]]);
  const type = "chat-overlay-changed";
  // The strict comparison also fails on an agentId that is present but undefined; the key must be
  // missing when no agent is selected.
  expect(events).toStrictEqual([
    { type, kind: "card", unread: true },
    { type, agentId: "a", kind: "card", unread: true },
    { type, agentId: "a", kind: null, unread: false },
    { type, kind: null, unread: false },
  ]);
});

test("an overlay that could not be placed changes nothing", async () => {
  const { setChatOverlay, setSelectedAgent, events, place } = overlayMethods();
  place.mockImplementation(() => {
    throw new Error("not attached");
  });
  await expect(setChatOverlay(CARD)).rejects.toThrow("not attached");
  // The next event tells what was remembered: still no overlay, as the failed card was neither
  // stored nor announced.
  await setSelectedAgent("a");
  expect(events).toEqual([
    { type: "chat-overlay-changed", agentId: "a", kind: null, unread: false },
  ]);
});
