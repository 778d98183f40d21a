import { textOfChatMessage } from "@kyr/agent-protocol/projection.ts";
import type { ChatMessage, ChatPart, UiDecision } from "@kyr/desktop-protocol/records.ts";
import { answerField, editField } from "@kyr/desktop-protocol/typed-words.ts";
import { type ReactNode, useId, useMemo, useRef, useState, useSyncExternalStore } from "react";
import { flushSync } from "react-dom";
import type { ThumbnailSource } from "../../lib/desk-model.ts";
import type { Drafts } from "../../lib/draft.ts";
import { CitationIdentityContext } from "../markdown/citation-contexts.ts";
import { TextPart } from "../markdown/text-part.tsx";
import { ActivityGroup } from "./activity-group.tsx";
import { ChatError } from "./chat-error.tsx";
import { MessageControls } from "./message-controls.tsx";
import { MessageEditor } from "./message-editor.tsx";
import { MessageSelection } from "./message-selection.tsx";
import { PermissionCard } from "./permission-card.tsx";

/** What the owner of a transcript does for its messages. A control whose callback is absent is left out. */
export interface MessageHandlers {
  /** Answers a question of the agent. */
  readonly onDecision: (requestId: string, decision: UiDecision) => void;
  /** Rewinds to a user message and sends it again. */
  readonly onRetryMessage?: (messageId: string) => void;
  /** Rewinds to a user message and sends another text in its place. */
  readonly onEditMessage?: (messageId: string, text: string) => void;
  /** Opens the settings at the model providers, where an error names them. */
  readonly onOpenModelProviders?: () => void;
  /** Pictures for the documents that a message is about, by their paths as the message names them. */
  readonly selectionThumbnail?: ThumbnailSource;
}

/** What all message blocks of a transcript share. */
export interface MessageEnvironment extends MessageHandlers {
  /** The time that ages are counted to. */
  readonly now: number;
  /** Hold the edits of sent messages and the answers to questions. */
  readonly drafts: Drafts;
}

interface MessageBlockProps {
  readonly message: ChatMessage;
  /** The parts of the message that belong to this block. */
  readonly parts: readonly ChatPart[];
  /** The message's last block also shows its selection, controls and editor. */
  readonly isLast: boolean;
  /** Disables Retry and Edit, and the Save of an edit. */
  readonly rewindDisabled: boolean;
  /** The id of the person's message that this block ends in an error for, so that it can be retried. */
  readonly failedRequest?: string | undefined;
  readonly environment: MessageEnvironment;
}

/** Consecutive parts of one message, in the look of its role. */
export function MessageBlock(props: MessageBlockProps) {
  const { message, parts, isLast, failedRequest, environment } = props;
  const content = parts.map((part) => {
    const partIndex = message.parts.indexOf(part);
    return (
      <IdentifiedPart key={partIndex} messageId={message.id} partIndex={partIndex}>
        <ChatPartView part={part} failedRequest={failedRequest} {...environment} />
      </IdentifiedPart>
    );
  });
  if (message.role === "user") {
    return (
      <>
        <Speaker name="You" />
        <UserMessage {...props}>{content}</UserMessage>
      </>
    );
  }
  if (message.role === "system") {
    return <div className="text-muted-foreground text-xs italic">{content}</div>;
  }
  return (
    <>
      <Speaker name="Agent" />
      <div data-testid={isLast ? `message-${message.id}` : undefined} className="group/message">
        <div className="flex flex-col gap-2">{content}</div>
        {isLast && <MessageControls message={message} now={environment.now} align="start" />}
      </div>
    </>
  );
}

function UserMessage(props: MessageBlockProps & { readonly children: ReactNode }) {
  const { message, isLast, rewindDisabled, environment, children } = props;
  const { now, drafts, onRetryMessage, onEditMessage, selectionThumbnail } = environment;
  const editRef = useRef<HTMLButtonElement>(null);
  const wordsId = useId();
  const edit = drafts(editField(message.id));
  const hasNewWords = useSyncExternalStore(edit.subscribe, () => edit.read() !== "");
  const [isOpen, setOpen] = useState(false);
  const isEdited = (isOpen || hasNewWords) && isLast && onEditMessage !== undefined;

  function cancelEdit() {
    flushSync(() => {
      setOpen(false);
      edit.set("");
    });
    editRef.current?.focus();
  }

  return (
    <div
      data-testid={isLast && !isEdited ? `message-${message.id}` : undefined}
      className="group/message flex flex-col items-end gap-1"
    >
      {isLast && message.selection && (
        <MessageSelection paths={message.selection} thumbnail={selectionThumbnail} />
      )}
      {isEdited ? (
        <MessageEditor
          sentText={textOfChatMessage(message)}
          draft={edit}
          saveDisabled={rewindDisabled}
          onChange={(words) => {
            // It stays open when all words are deleted here, but not when another page cancels it.
            setOpen(words === "");
            edit.set(words);
          }}
          onCancel={cancelEdit}
          onSave={(text) => onEditMessage(message.id, text)}
        />
      ) : (
        <>
          <div
            id={wordsId}
            className="max-w-[85%] rounded-xl rounded-br-xs bg-brand-tint px-3.5 py-2 text-sm leading-normal [&_br]:hidden [&_p]:whitespace-pre-wrap"
          >
            {children}
          </div>
          {isLast && (
            <MessageControls
              message={message}
              now={now}
              align="end"
              onRetry={onRetryMessage}
              onEdit={onEditMessage && (() => setOpen(true))}
              editRef={editRef}
              describedBy={wordsId}
              disabled={rewindDisabled}
            />
          )}
        </>
      )}
    </div>
  );
}

/** Who speaks is seen by the look of a message. Screen readers read it first. */
function Speaker({ name }: { readonly name: string }) {
  return <span className="sr-only select-none">{`${name}: `}</span>;
}

interface IdentifiedPartProps {
  readonly messageId: string;
  readonly partIndex: number;
  readonly children: ReactNode;
}

function IdentifiedPart({ messageId, partIndex, children }: IdentifiedPartProps) {
  const identity = useMemo(() => ({ messageId, partIndex }), [messageId, partIndex]);
  return <CitationIdentityContext value={identity}>{children}</CitationIdentityContext>;
}

interface ChatPartViewProps extends MessageEnvironment, Pick<MessageBlockProps, "failedRequest"> {
  readonly part: ChatPart;
}

function ChatPartView({
  part,
  failedRequest,
  drafts,
  onDecision,
  onRetryMessage,
  onOpenModelProviders,
}: ChatPartViewProps) {
  switch (part.kind) {
    case "text":
      return <TextPart part={part} />;
    case "thinking":
    case "tool-call":
      return <ActivityGroup parts={[part]} />;
    case "permission":
      return (
        <PermissionCard
          key={part.request.id}
          request={part.request}
          resolved={part.resolved}
          draft={drafts(answerField(part.request.id))}
          onDecision={(decision) => onDecision(part.request.id, decision)}
        />
      );
    case "error":
      return (
        <ChatError
          message={part.message}
          onRetry={
            failedRequest === undefined || !onRetryMessage
              ? undefined
              : () => onRetryMessage(failedRequest)
          }
          onOpenModelProviders={onOpenModelProviders}
        />
      );
    case "stopped":
      return (
        <div
          data-testid="chat-stopped"
          className="flex items-center gap-1.5 text-muted-foreground text-xs"
        >
          <span aria-hidden className="size-2 rounded-[1px] bg-current" />
          Stopped
        </div>
      );
    default:
      throw new Error(`unhandled ChatPart kind: ${JSON.stringify(part satisfies never)}`);
  }
}
