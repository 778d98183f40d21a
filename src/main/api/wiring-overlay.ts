/*
 * Keeps the selected agent and the overlay now shown, and broadcasts both whenever either is set.
 * The two setters change one half each and share one broadcast, so every such event carries the
 * whole state and a page needs no earlier one to understand it. App actions only pass through as
 * events and touch neither value.
 */
import type { DesktopEvent } from "@kyr/desktop-protocol/events.ts";
import type { ChatOverlay, DesktopApi } from "@kyr/desktop-protocol/methods.ts";
import type { ChatOverlayView } from "../window/chat-overlay-view.ts";
import { inWindowPixels } from "../window/window-pixels.ts";

/** What the methods about the floating chat need. */
export interface OverlayServices {
  chatOverlay: Pick<ChatOverlayView, "place">;
  /**
   * A function, because the zoom can change between two placements and the current one is needed
   * each time.
   */
  pageZoomFactor(): number;
  broadcast(event: DesktopEvent): void;
}

type OverlayMethods = Pick<DesktopApi, "setChatOverlay" | "setSelectedAgent" | "requestAppAction">;

/** The desktop methods by which the window's page and the chat overlay's page work together. */
export function createOverlayMethods(services: OverlayServices): OverlayMethods {
  const { chatOverlay, broadcast } = services;
  let selectedAgentId: string | undefined;
  // The last overlay that was placed without an error, in the page's own units; null when none is
  // shown.
  let shown: ChatOverlay | null = null;

  // Without a selected agent the key is left out altogether, and without an overlay the event says
  // kind null and unread false.
  const broadcastOverlay = () =>
    broadcast({
      type: "chat-overlay-changed",
      ...(selectedAgentId !== undefined && { agentId: selectedAgentId }),
      kind: shown?.kind ?? null,
      unread: shown?.unread ?? false,
    });

  return {
    async setChatOverlay(overlay) {
      // Null skips the conversion and reaches the view as null, which takes the overlay away.
      // Placing comes first: if it throws, the remembered overlay stays as it was and no event is
      // sent.
      chatOverlay.place(overlay && inWindowPixels(overlay, services.pageZoomFactor()));
      shown = overlay;
      broadcastOverlay();
    },

    async setSelectedAgent(agentId) {
      selectedAgentId = agentId;
      broadcastOverlay();
    },

    requestAppAction: async (action) => broadcast({ type: "app-action-requested", action }),
  };
}
