import type { ConversationCitation } from "../chat/markdown/conversation-citations.ts";
import { inQuotes } from "../lib/in-quotes.ts";
import { TrackedText, trackedInWords } from "../lib/tracked-text.tsx";

export interface CitationStripProps {
  /** The conversation's citations of the document on screen, in order. */
  readonly citations: readonly Pick<ConversationCitation, "quote" | "replyNumber">[];
  readonly activeIndex: number;
  readonly onSelect: (index: number) => void;
  /** Leads back to the reply that holds the active citation. */
  readonly onReply: () => void;
}

const BUTTON_CLASS =
  "h-6 shrink-0 cursor-pointer outline-ring transition-colors focus-visible:outline-2 not-aria-disabled:hover:bg-accent aria-disabled:cursor-default aria-disabled:text-text-disabled";

/** Steps through the citations of the document on screen. */
export function CitationStrip({ citations, activeIndex, onSelect, onReply }: CitationStripProps) {
  const active = citations[activeIndex];
  if (!active) return null;
  const step = (label: string, glyph: string, index: number) => (
    <button
      type="button"
      aria-label={label}
      // Unlike `disabled`, this leaves the focus on the button that has reached the end.
      aria-disabled={!citations[index]}
      onClick={() => citations[index] && onSelect(index)}
      className={`${BUTTON_CLASS} w-6 rounded-sm text-base leading-none`}
    >
      {glyph}
    </button>
  );
  return (
    <div
      data-testid="citation-strip"
      className="flex min-h-9 shrink-0 flex-wrap items-center gap-x-2 border-b bg-surface-medium px-3 py-1 text-xs"
    >
      <span aria-live="polite" className="shrink-0 font-medium tabular-nums">
        {`Citation ${activeIndex + 1} of ${citations.length}`}
      </span>
      <div className="flex shrink-0">
        {step("Previous citation", "‹", activeIndex - 1)}
        {step("Next citation", "›", activeIndex + 1)}
      </div>
      <span
        title={trackedInWords(active.quote)}
        className="min-w-0 flex-1 truncate text-muted-foreground"
      >
        <TrackedText text={inQuotes(active.quote)} />
      </span>
      <button
        type="button"
        onClick={onReply}
        className={`${BUTTON_CLASS} rounded-full border bg-background px-2.5 font-medium`}
      >
        {`Reply ${active.replyNumber} ↗`}
      </button>
    </div>
  );
}
