/*
 * Renders a citation link in one of three forms, and rings the one in focus. `CitationMark` starts
 * the presence check and the grading, then picks the form: a struck-out note for a missing
 * document, a graded button for a place, or a file chip for a whole document. The grade reaches
 * the button as a resolution, from which its colour, glyph, spoken name and hover card all follow.
 * `CitationOutline` is independent of this: it compares its offset with the focus of the
 * surrounding text part and scrolls when a request arrives.
 */
import type { CitationLinkTarget } from "@kyr/agent-protocol/citation-link.ts";
import {
  type CitationResolution,
  type GroundingState,
  groundingStateOf,
} from "@kyr/desktop-protocol/grounding.ts";
import {
  type ReactNode,
  useContext,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { CitationCard, GLYPH_TONE, GroundingGlyph } from "./citation-card.tsx";
import {
  type CitationClickHandler,
  CitationSourceLabelContext,
  PartCitationFocusContext,
} from "./citation-contexts.ts";
import { useCitationGrounding, useCitationPresence } from "./citation-grounding.ts";
import { isNumeral } from "./claim-links.ts";
import { FILE_CHIP_LAYOUT, FileChip, FileLinkGlyph } from "./file-chip.tsx";
import { chipTitle } from "./file-links.ts";
import { confidenceOf, levelReason, levelWord } from "./grounding-texts.ts";
import { useHoverCard } from "./use-hover-card.ts";

interface CitationMarkProps {
  readonly label: string;
  readonly item: CitationLinkTarget;
  /** The link names a place in the document, not just the document. */
  readonly namesALocation: boolean;
  /** The sentence that the citation backs. */
  readonly claim?: string;
  readonly onCitationClick: CitationClickHandler;
}

/**
 * The maximum width is what clips a long label, and `PlaceMark` later measures whether that
 * happened.
 */
const MARK_LAYOUT =
  "inline-flex h-4 min-w-4 max-w-[min(100%,24rem)] items-center justify-center gap-0.5 rounded-sm align-[0.1em] font-medium text-[0.65rem] not-italic leading-4 tabular-nums";

/** The number of a mark is no part of the sentence, and would be taken for a figure where that is pasted. */
const markLayoutOf = (label: string) =>
  isNumeral(label) ? `${MARK_LAYOUT} select-none` : MARK_LAYOUT;

/**
 * Shared by missing documents and mismatched claims. The hover colour is added separately, since a
 * missing mark cannot be clicked.
 */
const DESTRUCTIVE_TONE = "bg-destructive/12 text-support-error-strong";

/** One citation: a small graded mark for a place, a file chip for a whole document. */
export function CitationMark(props: CitationMarkProps) {
  const { label, item, namesALocation, claim, onCitationClick } = props;
  const docPath = item.document.documentId;
  const presence = useCitationPresence(docPath);
  // Both hooks run before the first return, as React needs the same hooks in every render. A link
  // without a block makes no request here and gets no resolution.
  const resolution = useCitationGrounding(docPath, item.block, claim);
  // Absence wins over any grade. "unknown" falls through, so a mark stays usable while the check
  // runs or after it has failed.
  if (presence === "missing") return <MissingMark {...props} />;
  if (namesALocation) return <PlaceMark {...props} resolution={resolution} />;
  // Voice control finds a button by the words that it shows.
  const pathHoldsLabel = docPath.toLowerCase().includes(label.toLowerCase());
  return (
    <FileChip
      path={docPath}
      label={label}
      title={chipTitle(label, docPath)}
      name={pathHoldsLabel ? `Open ${docPath}` : `Open ${docPath}: ${label}`}
      link="true"
      onClick={() => onCitationClick({ pageIndex: item.pageIndex, rects: item.rects }, docPath)}
    />
  );
}

function MissingMark({ label, item, namesALocation }: CitationMarkProps) {
  const docPath = item.document.documentId;
  // A missing citation keeps the shape it would have had as a mark or as a chip.
  const shape = namesALocation
    ? `${markLayoutOf(label)} px-1`
    : `${FILE_CHIP_LAYOUT} border-destructive/30`;
  // A plain span rather than a button, because there is no document to open.
  return (
    <span
      role="note"
      title={`${chipTitle(label, docPath)} — not in this workspace`}
      aria-label={`Citation ${label}: ${docPath} is not in this workspace`}
      data-citation-presence="missing"
      data-file-link={namesALocation ? undefined : "true"}
      className={`${shape} ${DESTRUCTIVE_TONE} cursor-default`}
    >
      {!namesALocation && <FileLinkGlyph path={docPath} />}
      <span className="truncate line-through">{label}</span>
    </span>
  );
}

function PlaceMark(props: CitationMarkProps & { readonly resolution?: CitationResolution }) {
  const { label, item, claim, resolution, onCitationClick } = props;
  const { document, page, pageIndex, rects, lines, block } = item;
  const docPath = document.documentId;
  const title = `${docPath} · p.${page}`;
  // No resolution yet and no block to grade both count as "unverified".
  const state = resolution ? groundingStateOf(resolution) : "unverified";
  // Only a supported citation has its passage named, so a mismatch is never announced with the
  // source label of a passage.
  const passage = state === "supported" && resolution?.ok ? resolution.passage : undefined;
  const sourceLabelOf = useContext(CitationSourceLabelContext);
  const sourceLabel = passage && sourceLabelOf?.(docPath, passage.text);
  // Label "2" on page 3 of lease.pdf is spoken as "Citation 2: lease.pdf · p.3" before grading. A
  // known source label replaces the "Citation 2" part.
  const prefix = sourceLabel ? `${sourceLabel}. ` : `Citation ${label}: `;

  const isGraded = block !== undefined;
  // `style` doubles as the open flag: the card, its description id and the measurement below all
  // depend on it.
  const { style, anchor, card } = useHoverCard(isGraded);
  const cardId = useId();
  const labelRef = useRef<HTMLSpanElement>(null);
  const [isClipped, setClipped] = useState(false);
  // Only the card needs this measurement, and measuring forces a layout.
  useLayoutEffect(() => {
    const element = labelRef.current;
    // The effect has no dependency list, so it measures after every render while the card is open.
    // This does not loop, because setting an unchanged boolean causes no further update. The card
    // repeats the label only if it was clipped.
    if (style && element) setClipped(element.scrollWidth > element.clientWidth);
  });

  // The glyph's room is kept while the grade is awaited, so that its arrival moves no text.
  const padding = isGraded && state === "unverified" ? "px-[9px]" : "px-1";
  // Only a mismatch changes the colour of the mark; the remaining states are told apart by their
  // glyph.
  const tone =
    state === "mismatch"
      ? `${DESTRUCTIVE_TONE} hover:bg-destructive/20`
      : "bg-brand-tint text-brand hover:bg-brand/20";
  // The card is a sibling of the button, so its content does not become part of the button's own
  // content. The id ties the two together for screen readers.
  return (
    <>
      <button
        {...anchor}
        type="button"
        title={isGraded ? undefined : title}
        aria-label={prefix + groundingTitle(title, state, resolution)}
        aria-describedby={style && cardId}
        data-citation-grounding={isGraded ? state : undefined}
        onClick={() =>
          onCitationClick(
            { pageIndex, rects, ...(lines && { lines }), ...(block && { block }) },
            docPath,
          )
        }
        className={`${markLayoutOf(label)} ${padding} ${tone} cursor-pointer outline-none ring-ring transition-colors focus-visible:ring-2`}
      >
        <span ref={labelRef} className="truncate">
          {label}
        </span>
        <GroundingGlyph state={state} className={GLYPH_TONE[state]} />
      </button>
      {style && (
        <CitationCard
          id={cardId}
          handlers={card}
          style={style}
          state={state}
          source={title}
          label={isClipped ? label : undefined}
          claim={claim}
          resolution={resolution}
        />
      )}
    </>
  );
}

function groundingTitle(
  title: string,
  state: GroundingState,
  resolution?: CitationResolution,
): string {
  // Before a grade exists there is no level or reason to add, so the place stands alone.
  if (state === "unverified") return title;
  const confidence = confidenceOf(state, resolution);
  // The confidence is put in parentheses after the level, and the parentheses disappear with it
  // when there is none.
  const grade = levelWord(state).toLowerCase() + (confidence ? ` (${confidence})` : "");
  return `${title} — ${grade}: ${levelReason(state, resolution)}`;
}

interface CitationOutlineProps {
  /** Where the link starts in its part's source. */
  readonly offset: number | undefined;
  readonly children: ReactNode;
}

/** Rings the focused citation, and scrolls to it for every request. */
export function CitationOutline({ offset, children }: CitationOutlineProps) {
  const focus = useContext(PartCitationFocusContext);
  // Offsets are unique only within one text part, which suffices because this context carries a
  // focus only inside the part that holds it. Both offsets must count from the start of the same
  // source.
  const requestId = focus && focus.offset === offset ? focus.requestId : undefined;
  const takesKeyboard = focus?.takesKeyboard;
  const isActive = requestId !== undefined;
  const ref = useRef<HTMLSpanElement>(null);
  // Keyed by the request and not by the focus object, so asking for the same citation again
  // scrolls again, while an ordinary render does not.
  useEffect(() => {
    if (requestId === undefined) return;
    // Runs after the commit, when the active classes have replaced "contents". An element with
    // `display: contents` has no box to scroll to.
    ref.current?.scrollIntoView({ block: "center", behavior: "smooth" });
    // The negative tab index set below makes the span focusable from code without adding a tab
    // stop. `preventScroll` keeps the focus from jumping ahead of the smooth scroll.
    if (takesKeyboard) ref.current?.focus({ preventScroll: true });
  }, [requestId, takesKeyboard]);
  // While inactive, the wrapper generates no box, so the mark is laid out as if it were not
  // wrapped.
  return (
    <span
      ref={ref}
      data-citation-offset={offset}
      data-citation-active={isActive}
      tabIndex={isActive ? -1 : undefined}
      className={isActive ? "rounded-sm outline-none ring-2 ring-primary/70" : "contents"}
    >
      {children}
    </span>
  );
}
