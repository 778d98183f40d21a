import type { ChatMessage } from "@kyr/desktop-protocol/records.ts";
import { useState } from "react";

interface TurnAnnouncementProps {
  readonly messages: readonly ChatMessage[];
  readonly busy: boolean;
}

/**
 * Tells screen readers how a turn has ended, or that the agent waits for an answer itself. They say
 * nothing of a status that comes into the page together with its text.
 */
export function TurnAnnouncement({ messages, busy }: TurnAnnouncementProps) {
  const [hasWorked, setHasWorked] = useState(busy);
  if (busy && !hasWorked) setHasWorked(true);
  return (
    <p role="status" className="sr-only">
      {hasWorked && outcomeOf(messages.at(-1), busy)}
    </p>
  );
}

function outcomeOf(last: ChatMessage | undefined, busy: boolean): string | undefined {
  const part = last?.role === "assistant" ? last.parts.at(-1) : undefined;
  if (part?.kind === "permission" && !part.resolved) return `The agent asks: ${part.request.title}`;
  if (busy) return undefined;
  if (part?.kind === "error") return "The agent has failed.";
  if (part?.kind === "stopped") return "The agent was interrupted.";
  return part?.kind === "text" ? "The agent has answered." : undefined;
}
