import { textOfChatMessage } from "@kyr/agent-protocol/projection.ts";
import type { ChatMessage } from "@kyr/desktop-protocol/records.ts";
import { CopyIcon, PencilIcon, RetryIcon } from "@kyr/icons/icons-24.tsx";
import type { Ref } from "react";
import { IconButton } from "../../components/icon-button.tsx";
import { relativeTime } from "../../lib/relative-time.ts";
import { useCopied } from "../../lib/use-copied.ts";

interface MessageControlsProps {
  readonly message: ChatMessage;
  readonly now: number;
  readonly onRetry?: (messageId: string) => void;
  readonly onEdit?: (messageId: string) => void;
  readonly editRef?: Ref<HTMLButtonElement>;
  /** Disables Retry and Edit. */
  readonly disabled?: boolean;
  readonly align: "start" | "end";
  /** The id of the person's words. Whoever goes from button to button has to know what would be asked again. */
  readonly describedBy?: string;
}

/** A message's age and actions, visible while the message is pointed at or they have the focus. */
export function MessageControls(props: MessageControlsProps) {
  const { message, now, onRetry, onEdit, editRef, disabled, align, describedBy } = props;
  const { copied, copy } = useCopied();
  return (
    <div
      data-testid={`message-controls-${message.id}`}
      className={`flex items-center gap-0.5 opacity-0 transition-opacity focus-within:opacity-100 group-hover/message:opacity-100 ${align === "end" ? "justify-end" : "justify-start"}`}
    >
      {/* A message that only carries the agent's question has no time of its own. */}
      {message.createdAt !== 0 && (
        <span className="mr-1 text-[11px] text-muted-foreground">
          {relativeTime(message.createdAt, now)}
        </span>
      )}
      {onRetry && (
        <IconButton
          label="Retry"
          aria-describedby={describedBy}
          disabled={disabled}
          onClick={() => onRetry(message.id)}
        >
          <RetryIcon size={14} />
        </IconButton>
      )}
      {onEdit && (
        <IconButton
          ref={editRef}
          label="Edit"
          aria-describedby={describedBy}
          disabled={disabled}
          onClick={() => onEdit(message.id)}
        >
          <PencilIcon size={14} />
        </IconButton>
      )}
      <IconButton
        label={copied ? "Copied" : "Copy"}
        onClick={() => copy(textOfChatMessage(message))}
      >
        <CopyIcon size={14} className={copied ? "text-success" : undefined} />
      </IconButton>
    </div>
  );
}
