/*
 * Shows how many citations a document has and lets the user pick one from a list. The badge holds
 * the open state of a popover, and a click on it toggles that state and also decides what the
 * popover is placed against. The list keeps no state and can be rendered without the badge; a
 * chosen citation goes back through the callback, which the badge wraps to close the popover
 * first.
 */
import { Dialog } from "@kyr/core/dialogs/dialog.tsx";
import { Popover, PopoverContent } from "@kyr/core/popover/popover.tsx";
import { useRef, useState } from "react";
import type { ConversationCitation } from "../chat/markdown/conversation-citations.ts";
import { inQuotes } from "../lib/in-quotes.ts";
import { TrackedText } from "../lib/tracked-text.tsx";
import { CARD_FOCUS_RING, CHIP, CITED_TONE } from "./card-parts.tsx";

/** The name of every list of a document's citations. */
export const CITED_LABEL = "Cited in this conversation";

interface CitationListProps {
  /**
   * Rendered in the given order, with each `id` as the React key, so ids must be unique within the
   * list.
   */
  citations: readonly ConversationCitation[];
  /** Without it the citations are disabled. */
  onOpen?: (citation: ConversationCitation) => void;
}

/** The number of a document's citations, which opens their list under the card. */
export function CitedBadge({ citations, onOpen }: Required<CitationListProps>) {
  const [isOpen, setOpen] = useState(false);
  // Holds the element that the popover is positioned against. It is null until the first click.
  const anchor = useRef<HTMLElement>(null);
  const open = (citation: ConversationCitation) => {
    // The popover is controlled, so a choice inside it closes nothing by itself; without this the
    // list would stay open after the citation is handed on.
    setOpen(false);
    onOpen(citation);
  };
  return (
    <Popover type="dialog" isOpen={isOpen} onOpenChange={setOpen}>
      <button
        type="button"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        className={`${CHIP} ${CITED_TONE} ${CARD_FOCUS_RING} pointer-events-auto cursor-pointer outline-offset-1 transition-colors hover:bg-interactive-hovered`}
        onClick={({ currentTarget }) => {
          // Lines the list up with the whole card instead of the small badge, which is only the
          // fallback outside a card. It is set before the state changes, so the popover finds its
          // anchor when it opens.
          anchor.current = currentTarget.closest<HTMLElement>("[data-page-card]") ?? currentTarget;
          setOpen(!isOpen);
        }}
      >
        Cited {citations.length}
      </button>
      <PopoverContent
        triggerRef={anchor}
        placement="bottom start"
        offset={-12}
        containerPadding={8}
      >
        <Dialog
          aria-label={CITED_LABEL}
          size="content"
          className="max-h-[60vh] w-80 max-w-[calc(100vw-16px)] overflow-y-auto p-1.5"
        >
          <CitationList citations={citations} onOpen={open} />
        </Dialog>
      </PopoverContent>
    </Popover>
  );
}

/** A heading, and one button for each citation with its claim and its place. */
export function CitationList({ citations, onOpen }: CitationListProps) {
  return (
    <>
      <h3 className="px-2 py-1.5 font-semibold text-[11px] text-muted-foreground tracking-wider">
        CITED IN THIS CONVERSATION
      </h3>
      {citations.map((citation) => (
        <button
          key={citation.id}
          type="button"
          disabled={!onOpen}
          onClick={() => onOpen?.(citation)}
          className="block w-full rounded-md px-2 py-1.5 text-left outline-ring -outline-offset-2 transition-colors focus-visible:outline-2 enabled:cursor-pointer enabled:hover:bg-accent"
        >
          <span className="wrap-anywhere line-clamp-3 text-[13px] leading-snug">
            <TrackedText text={inQuotes(citation.quote)} />
          </span>
          <span className="mt-0.5 block text-muted-foreground text-xs">
            Reply {citation.replyNumber}
            {citation.location && ` · ${citation.location}`}
          </span>
        </button>
      ))}
    </>
  );
}
