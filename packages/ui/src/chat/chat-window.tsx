import type { ChatMessage } from "@kyr/desktop-protocol/records.ts";
import { memo, useMemo, useState } from "react";
import { WorkingMark } from "../components/brand-mark.tsx";
import { createDrafts, type Drafts } from "../lib/draft.ts";
import { KEYBOARD_SCROLLABLE } from "../lib/keyboard-scrollable.ts";
import { useDocumentDrop } from "../lib/use-document-drop.ts";
import { type ChatComposerProps, ChatComposerRegion } from "./composer/chat-composer-region.tsx";
import { endsWithFirstAnswer } from "./composer/sample-suggestions.tsx";
import { type DocumentAddition, useAddedDocuments } from "./composer/use-added-documents.ts";
import { CitationProvider, type LinkServices } from "./markdown/citation-provider.tsx";
import type { MessageHandlers } from "./messages/message-block.tsx";
import { Transcript } from "./messages/transcript.tsx";
import { sectionsOf } from "./messages/transcript-sections.ts";
import { useBacklog } from "./messages/use-backlog.ts";
import { scrollSignal, useScrollFollowing } from "./messages/use-scroll-following.ts";
import { TurnAnnouncement } from "./turn-announcement.tsx";
import { useReturnToComposer } from "./use-return-to-composer.ts";

/** Everything a chat window shows and does. Callbacks should keep their identity between renders. */
export interface ChatWindowProps extends ChatComposerProps, MessageHandlers, LinkServices {
  readonly jobId: string;
  readonly messages: readonly ChatMessage[];
  /** Adds dropped files to the job's folder. Without it, drops are not accepted. */
  readonly onDropDocuments?: (files: File[]) => DocumentAddition;
  /** Hold what the person is writing in the job's chat; without them it lasts as long as the window. */
  readonly drafts?: Drafts;
  /** Whether another page tells screen readers how the turns end. */
  readonly isAnnouncedElsewhere?: boolean;
}

/** The gutters are as wide as a scroll bar, so the composer lines up with the transcript. */
const GUTTERS = "px-1.5 [scrollbar-gutter:stable_both-edges]";
const COLUMN = "mx-auto max-w-184";

/** One job's conversation with the composer under it. Every effect leaves through a callback. */
export function ChatWindow(props: ChatWindowProps) {
  const [ownDrafts] = useState(createDrafts);
  // What was begun for one job, such as the question about full access, must not go on for another.
  return <JobWindow key={props.jobId} drafts={ownDrafts} {...props} />;
}

type JobWindowProps = ChatWindowProps & { readonly drafts: Drafts };

function JobWindow({ messages, onDropDocuments, ...given }: JobWindowProps) {
  const { composerRef, returning } = useReturnToComposer(given);
  const props = { ...given, ...returning };
  const { busy = false, focusedCitation } = props;
  const sections = useMemo(() => sectionsOf(messages), [messages]);
  const focusedPart =
    focusedCitation &&
    messages.findLast(({ id }) => id === focusedCitation.messageId)?.parts[
      focusedCitation.partIndex
    ];
  const focus = focusedPart && focusedCitation;
  const from = useBacklog(sections, focus);
  const { areaRef, handleScroll, follow } = useScrollFollowing(
    `${scrollSignal(messages, busy)}:${from}`,
    focus?.requestId,
  );
  const added = useAddedDocuments();
  const { over, dropZoneProps } = useDocumentDrop(
    onDropDocuments && ((files) => void added.addDocuments(() => onDropDocuments(files))),
  );
  const isSampleAtRest = props.sampleAgreement === true && !busy && props.failure === undefined;
  return (
    <div
      {...dropZoneProps}
      data-chat-window
      className="relative flex h-full min-h-0 min-w-0 flex-1 flex-col"
    >
      <h2 className="sr-only">Conversation</h2>
      {!props.isAnnouncedElsewhere && <TurnAnnouncement messages={messages} busy={busy} />}
      <section
        {...KEYBOARD_SCROLLABLE}
        aria-label="Conversation"
        ref={areaRef}
        data-testid="chat-scroll"
        onScroll={handleScroll}
        className={`${GUTTERS} mask-b-from-[calc(100%-0.75rem)] relative min-h-0 flex-1 select-text overflow-y-auto overflow-x-hidden outline-ring -outline-offset-2 focus-visible:outline-2`}
      >
        <div className={`${COLUMN} flex flex-col py-4 text-[15px] leading-[1.65]`}>
          <CitationProvider {...props} focusedPart={focusedPart}>
            <Transcript {...props} sections={sections} from={from} busy={busy} />
          </CitationProvider>
          {busy && <WorkingIndicator spaced={sections.some(({ blocks }) => blocks.length > 0)} />}
        </div>
      </section>
      <div className={`${GUTTERS} shrink-0 overflow-hidden pb-3`}>
        <div ref={composerRef} className={COLUMN}>
          <ChatComposerRegion
            {...props}
            added={added}
            dropOver={over}
            showsFirstAnswer={isSampleAtRest && endsWithFirstAnswer(messages)}
            onBeforeSend={follow}
          />
        </div>
      </div>
    </div>
  );
}

/** Shows that the agent is working. `spaced` sets it apart from a transcript above it. */
const WorkingIndicator = memo(function WorkingIndicator({ spaced }: { readonly spaced: boolean }) {
  return (
    <div
      role="status"
      data-testid="chat-working"
      className={`relative text-brand ${spaced ? "mt-5" : ""}`}
    >
      <WorkingMark className="size-7" />
      <span className="sr-only">Working…</span>
    </div>
  );
});
