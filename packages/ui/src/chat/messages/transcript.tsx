import { memo, useEffect, useMemo, useState } from "react";
import type { Drafts } from "../../lib/draft.ts";
import { hasSameItems } from "../../lib/has-same-items.ts";
import { MINUTE_MS } from "../../lib/relative-time.ts";
import { skippedOutOfSight, useIsMeasured } from "../../lib/skipped-layout.ts";
import { ActivityGroup } from "./activity-group.tsx";
import { MessageBlock, type MessageEnvironment, type MessageHandlers } from "./message-block.tsx";
import { blockSpacing, type TranscriptBlock } from "./transcript-blocks.ts";
import type { TranscriptSection } from "./transcript-sections.ts";

interface TranscriptProps extends MessageHandlers {
  readonly sections: readonly TranscriptSection[];
  /** The index of the first section to draw. */
  readonly from: number;
  readonly busy: boolean;
  readonly drafts: Drafts;
}

/** The blocks of a conversation. A change renders only the blocks whose parts have changed. */
export function Transcript(props: TranscriptProps) {
  const { sections, from, busy, drafts } = props;
  const { onDecision, onRetryMessage, onEditMessage } = props;
  const { onOpenModelProviders, selectionThumbnail } = props;
  const now = useNow(sections.length > 0);
  const environment = useMemo(
    () => ({
      now,
      drafts,
      onDecision,
      onRetryMessage,
      onEditMessage,
      onOpenModelProviders,
      selectionThumbnail,
    }),
    [
      now,
      drafts,
      onDecision,
      onRetryMessage,
      onEditMessage,
      onOpenModelProviders,
      selectionThumbnail,
    ],
  );
  const failedRequest = busy ? undefined : failedRequestIn(sections);
  return sections
    .slice(from)
    .map((section, offset) => (
      <Section
        key={section.key}
        section={section}
        previous={sections[from + offset - 1]?.blocks.at(-1)}
        isLast={section === sections.at(-1)}
        busy={busy}
        failedRequest={section === sections.at(-1) ? failedRequest : undefined}
        environment={environment}
      />
    ));
}

/** The id of the person's last message, when the conversation ends in an error. */
function failedRequestIn(sections: readonly TranscriptSection[]): string | undefined {
  const last = sections.at(-1)?.blocks.at(-1);
  if (last?.parts.at(-1)?.kind !== "error") return undefined;
  const messages = sections.flatMap((section) => section.messages);
  return messages.findLast(({ role }) => role === "user")?.id;
}

/** The current time, read again every minute while `running`. */
function useNow(running: boolean): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!running) return;
    // The clock stands still without messages, and starts again with every change of job.
    setNow((last) => (Date.now() - last < MINUTE_MS ? last : Date.now()));
    const timer = setInterval(() => setNow(Date.now()), MINUTE_MS);
    return () => clearInterval(timer);
  }, [running]);
  return now;
}

interface SectionProps {
  readonly section: TranscriptSection;
  /** The block above the section. */
  readonly previous: TranscriptBlock | undefined;
  readonly isLast: boolean;
  readonly busy: boolean;
  /** The id of the message that the section's last block ends in an error for. */
  readonly failedRequest: string | undefined;
  readonly environment: MessageEnvironment;
}

const Section = memo(function Section(props: SectionProps) {
  const {
    section: { blocks },
    previous,
    isLast,
    busy,
    failedRequest,
    environment,
  } = props;
  const lastBlocks = new Map(
    blocks.map((block) => [block.kind === "message" && block.message, block]),
  );
  const isMeasured = useIsMeasured();
  return (
    <div className={skippedOutOfSight(isMeasured && !isLast)}>
      {blocks.map((block, index) => {
        const message = block.kind === "message" ? block.message : undefined;
        return (
          <Block
            key={block.key}
            block={block}
            spacing={blockSpacing(block, blocks[index - 1] ?? previous)}
            isLast={message ? lastBlocks.get(message) === block : isLast && block === blocks.at(-1)}
            busy={busy}
            failedRequest={block === blocks.at(-1) ? failedRequest : undefined}
            environment={environment}
          />
        );
      })}
    </div>
  );
});

interface BlockProps {
  readonly block: TranscriptBlock;
  readonly spacing: string;
  /** A message block is the last of its message, an activity block the last of the transcript. */
  readonly isLast: boolean;
  readonly busy: boolean;
  readonly failedRequest: string | undefined;
  readonly environment: MessageEnvironment;
}

const Block = memo(function Block(props: BlockProps) {
  const { block, spacing, isLast, busy, failedRequest, environment } = props;
  return (
    <div className={spacing}>
      {block.kind === "activity" ? (
        <ActivityGroup parts={block.parts} live={busy && isLast} />
      ) : (
        <MessageBlock
          message={block.message}
          parts={block.parts}
          isLast={isLast}
          rewindDisabled={busy}
          failedRequest={failedRequest}
          environment={environment}
        />
      )}
    </div>
  );
}, showsTheSame);

/** Blocks are built anew with their section, so they are compared by what they hold. */
function showsTheSame(
  { block: a, ...before }: BlockProps,
  { block: b, ...after }: BlockProps,
): boolean {
  return (
    hasSameItems(a.parts, b.parts) &&
    (a.kind === "message" && a.message) === (b.kind === "message" && b.message) &&
    hasSameItems(Object.values(before), Object.values(after))
  );
}
