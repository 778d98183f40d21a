/*
 * Draws the hover card of a citation and the small glyph of its grade. The state picks colour,
 * word and glyph, while the resolution supplies the passage. Whether a confidence can be given
 * decides the body: with one, the card shows the answer's claim; without one, it explains the
 * grade in a sentence.
 */
import {
  type CitationResolution,
  type GroundingState,
  isNotRelevant,
} from "@kyr/desktop-protocol/grounding.ts";
import type { ReactNode } from "react";
import { createPortal } from "react-dom";
import { KEYBOARD_SCROLLABLE } from "../../lib/keyboard-scrollable.ts";
import { TrackedText } from "../../lib/tracked-text.tsx";
import { confidenceOf, levelReason, levelWord } from "./grounding-texts.ts";
import type { CardPlacement, HoverCardHandlers } from "./use-hover-card.ts";

/** The colour class of each grade. A citation that has not been checked has none. */
export const GLYPH_TONE: Record<GroundingState, string | undefined> = {
  supported: "text-success",
  unsupported: "text-destructive",
  mismatch: "text-destructive",
  unclear: "text-brand/70",
  located: "text-brand/70",
  unverified: undefined,
};

interface CitationCardProps {
  readonly id: string;
  readonly handlers: HoverCardHandlers;
  /**
   * The card is fixed to the viewport, so its place has to come from the caller.
   */
  readonly style: CardPlacement;
  readonly state: GroundingState;
  /** The cited document and page. */
  readonly source: string;
  /** The mark's label, where the mark can't show all of it. */
  readonly label?: string;
  /**
   * Shown only beside a confidence, and cut after three lines.
   */
  readonly claim?: string;
  /**
   * Without a successful resolution the card has no passage to quote, but still shows the grade
   * and the source.
   */
  readonly resolution?: CitationResolution;
}

/** How a citation was graded, with the words of the answer and of the cited passage. */
export function CitationCard(props: CitationCardProps) {
  const { id, handlers, style, state, source, label, claim, resolution } = props;
  // Doubles as the switch between the two bodies: the reason appears only when this is empty, the
  // claim and the note on joint judging only when it is not.
  const confidence = confidenceOf(state, resolution);
  // Narrows to a successful resolution, the only kind whose passage and support are read below.
  const found = resolution?.ok ? resolution : undefined;
  // The portal takes the card out of the mark's own markup, so that an ancestor there that clips
  // its overflow can't cut it off. React events still bubble to the component that rendered it,
  // not to `main`.
  return createPortal(
    <div
      {...handlers}
      id={id}
      role="tooltip"
      data-citation-card={state}
      style={style}
      className="motion-fade-enter wrap-anywhere fixed z-50 flex select-text flex-col overflow-hidden rounded-lg border bg-popover text-popover-foreground text-xs leading-normal shadow-lg"
    >
      <div className="flex items-center justify-between gap-3 px-3 pt-2.5 pb-2">
        <span
          className={`flex items-center gap-1.5 font-semibold ${GLYPH_TONE[state] ?? "text-muted-foreground"}`}
        >
          <GroundingGlyph state={state} />
          {levelWord(state)}
        </span>
        {confidence && (
          <span
            data-citation-confidence=""
            className="text-[11px] text-muted-foreground tabular-nums"
          >
            {confidence}
          </span>
        )}
      </div>
      <div
        {...KEYBOARD_SCROLLABLE}
        className="flex max-h-72 min-h-0 flex-col gap-2.5 overflow-y-auto px-3 pb-3 outline-ring -outline-offset-2"
      >
        {label && (
          <p data-citation-card-label="" className="font-medium">
            {label}
          </p>
        )}
        {!confidence && (
          <p className="text-text-secondary">{sentenceCase(levelReason(state, resolution))}</p>
        )}
        {confidence && claim && (
          <CardField label="Answer">
            <blockquote className="line-clamp-3 text-text-secondary">
              <TrackedText text={claim} />
            </blockquote>
          </CardField>
        )}
        {confidence && found?.judgedTogether && (
          <p className="text-muted-foreground">
            {isNotRelevant(found.support)
              ? "This passage doesn't support this sentence."
              : "Judged together with this sentence's other citations."}
          </p>
        )}
        {found?.passage && (
          <CardField label="Passage">
            <blockquote
              data-citation-card-passage=""
              className="border-border-strong border-l-2 pl-2.5"
            >
              <TrackedText text={found.passage.text} />
            </blockquote>
          </CardField>
        )}
      </div>
      <div className="shrink-0 truncate border-t bg-surface-medium px-3 py-1.5 font-mono text-[10px] text-muted-foreground">
        {source}
      </div>
    </div>,
    document.querySelector("main") ?? document.body,
  );
}

/**
 * Turns a bare clause into a sentence: "no text found" becomes "No text found." The clause must
 * come without a full stop, or it ends with two.
 */
function sentenceCase(clause: string): string {
  return `${clause.charAt(0).toUpperCase()}${clause.slice(1)}.`;
}

/**
 * A small heading above its content, used for both the answer and the passage so that they look
 * alike.
 */
function CardField({ label, children }: { readonly label: string; readonly children: ReactNode }) {
  return (
    <div className="flex flex-col gap-1">
      <span className="font-mono font-semibold text-[9.5px] text-muted-foreground uppercase tracking-[0.11em]">
        {label}
      </span>
      {children}
    </div>
  );
}

/**
 * Shared by two grades that also have the same colour, so the glyph alone doesn't tell them apart.
 * The dot is a stroke of almost no length, which the round line caps make visible.
 */
const EXCLAMATION_MARK = <path d="M5 2.1v3.3M5 8.05v.01" />;

/**
 * Drawn on the 10 by 10 grid of the glyph's view box. There is no entry for `unverified`, so that
 * state must be sorted out before the lookup.
 */
const DRAWINGS = {
  supported: <path d="M1.4 5.3 3.9 7.8 8.6 2.5" />,
  unclear: <circle cx={5} cy={5} r={2.6} />,
  located: <circle cx={5} cy={5} r={2.1} fill="currentColor" stroke="none" />,
  unsupported: EXCLAMATION_MARK,
  mismatch: EXCLAMATION_MARK,
};

interface GroundingGlyphProps {
  readonly state: GroundingState;
  /**
   * Added to the glyph's own size classes. The colour is that of the surrounding text, unless a
   * class given here sets another.
   */
  readonly className?: string;
}

/** The small sign of a grade. A citation that has not been checked has none. */
export function GroundingGlyph({ state, className = "" }: GroundingGlyphProps) {
  // Also narrows the type, so that `DRAWINGS[state]` has an entry for each state left.
  if (state === "unverified") return null;
  return (
    <svg
      aria-hidden="true"
      data-grounding-glyph={state}
      className={`size-2 shrink-0 ${className}`}
      viewBox="0 0 10 10"
      fill="none"
      stroke="currentColor"
      strokeWidth={1.75}
      strokeLinecap="round"
      strokeLinejoin="round"
    >
      {DRAWINGS[state]}
    </svg>
  );
}
