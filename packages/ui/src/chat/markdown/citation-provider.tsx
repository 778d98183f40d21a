import type { ChatPart } from "@kyr/desktop-protocol/records.ts";
import { type ReactNode, useMemo } from "react";
import {
  type CitationChecks,
  CitationChecksContext,
  CitationClickContext,
  type CitationClickHandler,
  CitationFocusContext,
  type CitationSourceLabel,
  CitationSourceLabelContext,
  ExternalDocumentLinkContext,
  ExternalLinkContext,
  type FocusedCitation,
  type LinkHandler,
} from "./citation-contexts.ts";
import { useGroundingBatch } from "./citation-grounding.ts";
import type { ResolveGrounding } from "./grounding-batch.ts";

/** What the owner of a transcript supplies for the links in it. */
export interface LinkServices {
  readonly onCitationClick: CitationClickHandler;
  readonly citationSourceLabel?: CitationSourceLabel;
  /** The citation to ring and scroll to. */
  readonly focusedCitation?: FocusedCitation;
  /** Without it, links to the web are plain text. */
  readonly onOpenExternalLink?: LinkHandler;
  /** Opens a linked local file that the app can show. */
  readonly onOpenExternalDocument?: LinkHandler;
  /** Without it, every cited document counts as present. */
  readonly checkPath?: CitationChecks["checkPath"];
  /** Another function discards all grades, so pass a new one only when they may be stale. */
  readonly resolveGrounding?: ResolveGrounding;
}

interface CitationProviderProps extends LinkServices {
  /** The part that holds `focusedCitation`. */
  readonly focusedPart: ChatPart | undefined;
  readonly children: ReactNode;
}

/** Connects the citation marks and links below to their handlers and checks. */
export function CitationProvider(props: CitationProviderProps) {
  const { focusedCitation, focusedPart: part, checkPath } = props;
  const grounding = useGroundingBatch(props.resolveGrounding);
  const checks = useMemo(
    () => ({ checkPath, grounding, streaming: false }),
    [checkPath, grounding],
  );
  const focus = useMemo(
    () => focusedCitation && { ...focusedCitation, part },
    [focusedCitation, part],
  );
  return (
    <CitationClickContext value={props.onCitationClick}>
      <CitationSourceLabelContext value={props.citationSourceLabel}>
        <ExternalLinkContext value={props.onOpenExternalLink}>
          <ExternalDocumentLinkContext value={props.onOpenExternalDocument}>
            <CitationFocusContext value={focus}>
              <CitationChecksContext value={checks}>{props.children}</CitationChecksContext>
            </CitationFocusContext>
          </ExternalDocumentLinkContext>
        </ExternalLinkContext>
      </CitationSourceLabelContext>
    </CitationClickContext>
  );
}
