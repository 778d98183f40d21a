import type { ChatMessage } from "@kyr/desktop-protocol/records.ts";
import { useState } from "react";

interface TurnAnnouncementProps {
  readonly messages: readonly ChatMessage[];
  readonly busy: boolean;
}

/** Tells screen readers when the agent has answered, or waits for an answer itself. Failures tell of themselves. */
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
  return part?.kind === "text" && !busy ? "The agent has answered." : undefined;
}
