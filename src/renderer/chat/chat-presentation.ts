import type { ChatPresentation } from "@kyr/agent-ui/viewer/shared/canvas.ts";
import type { ChatOverlay } from "@kyr/desktop-protocol/methods.ts";
import type { ChatPart } from "@kyr/desktop-protocol/records.ts";
import { noticeActivity, withChat } from "../canvas/canvas.ts";
import { selectedCanvas, updateCanvas } from "../canvas/canvas-store.ts";
import { desktop } from "../shared/desktop.ts";
import { selectedAgentId } from "../shared/selection.ts";
import { createStore, derive, stopAll, watch } from "../shared/store.ts";

type OverlayRect = Omit<ChatOverlay, "kind" | "unread">;

/** Where the selected job's chat stands. It is docked whenever the canvas shows nothing. */
export const chatPresentation = derive(
  [selectedCanvas],
  (canvas): ChatPresentation => (canvas && !canvas.collapsed ? canvas.chat : "docked"),
);

/** Whether the selected job's chat stands in its own pane. */
export const chatDocked = derive([chatPresentation], (presentation) => presentation === "docked");

/** What the overlay draws of the selected job's chat; null while that is docked. */
export const overlayKind = derive(
  [chatPresentation],
  (presentation) => (({ docked: null, overlay: "card", hidden: "pill" }) as const)[presentation],
);

const isUnread = derive([selectedCanvas], (canvas) => canvas?.chat === "hidden" && canvas.unread);

/** The slot's last report, which holds until the slot has been measured for another kind. */
const slot = createStore<(OverlayRect & { kind: ChatOverlay["kind"] }) | null>(null);

const placement = derive([slot, overlayKind, isUnread], (measured, kind, unread) =>
  measured && kind ? { ...measured, unread } : null,
);

/** Docks, floats or hides the selected job's chat, if the job has a canvas. */
export function setChatPresentation(presentation: ChatPresentation): void {
  updateCanvas(selectedAgentId.get(), (canvas) => withChat(canvas, presentation));
}

/** Hides a docked chat, and docks any other. */
export function toggleChatDocked(): void {
  setChatPresentation(chatDocked.get() ? "hidden" : "docked");
}

/** Marks a job's hidden chat unread, or brings it forward when the agent waits for a decision. */
export function noticeChatActivity(agentId: string, parts: readonly ChatPart[]): void {
  updateCanvas(agentId, (canvas) => noticeActivity(canvas, parts));
}

/** Takes the place that the layout has reserved for the overlay, or null while it has none. */
export function setChatOverlayRect(rect: OverlayRect | null): void {
  const kind = overlayKind.get();
  const shown = slot.get();
  // Between the pill and the card the view stays where it is. Hidden, it would lose the keyboard to whatever had the
  // focus before in this page, and a space that the person types would press that.
  if (!rect && kind && shown && shown.kind !== kind) return;
  slot.set(rect && kind && { ...rect, kind });
}

/** Hides the overlay at once, as its slot has left the layout. */
export function withdrawChatOverlay(): void {
  slot.set(null);
}

/** Tells the main process which job is selected. It then broadcasts what the overlay shows. */
export function reportSelectedAgent(): void {
  desktop().setSelectedAgent(selectedAgentId.get()).catch(ignore);
}

/**
 * Keeps the main process informed of the selected job and of where its chat stands. Failures are
 * ignored, since the next change is sent again. Returns the function that stops it.
 */
export function startOverlayReports(): () => void {
  const reported = new Map<string, ChatPresentation>();
  const reportPresentation = () => {
    const [agentId, presentation] = [selectedAgentId.get(), chatPresentation.get()];
    if (agentId === undefined || presentation === (reported.get(agentId) ?? "docked")) return;
    reported.set(agentId, presentation);
    const action = { kind: "chat-presentation", presentation, applied: true, agentId } as const;
    desktop().requestAppAction(action).catch(ignore);
  };
  return stopAll(
    watch(placement, (overlay) => desktop().setChatOverlay(overlay).catch(ignore)),
    watch(selectedAgentId, reportSelectedAgent),
    selectedAgentId.subscribe(reportPresentation),
    chatPresentation.subscribe(reportPresentation),
  );
}

function ignore(): void {}
