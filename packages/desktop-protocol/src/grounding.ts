import type { LinkRect } from "@kyr/agent-protocol/domain.ts";

/** One citation to look up, with the claim to grade it for. */
export interface GroundingQuery {
  blockId: string;
  /** The sentence that cites the block; left out, nothing is graded. */
  claim?: string;
  /** Every citation of that sentence, this one included: they are judged together. */
  sentence?: { docPath: string; blockId: string }[];
}

/** How well a passage supports its claim; all numbers are probabilities. */
export type SupportVerdict =
  | { error: string; retryAfterMs?: number }
  | {
      /** The probability that the cited passages support the claim. */
      p: number;
      /**
       * The probability that the claim relies on this passage; set only when several were judged.
       */
      relevance?: number;
    };

export type CitationMiss =
  | "unknown-id"
  | "ambiguous-id"
  | "no-bundle"
  | "no-irlite"
  | "stale"
  | "no-geometry"
  | "id-too-short";

/** Where a cited block lies, or why it was not found. */
export type CitationResolution =
  | {
      ok: true;
      /** Counted from 0. */
      pageIndex: number;
      /** The block's bounding rectangle; empty when its position is unknown. */
      rects: LinkRect[];
      pointer?: string;
      blockText?: string;
      /** The row around a table's cell, with a "|" between the cells. */
      row?: string;
      /** The text by which the viewer finds the block on its page, once the PDF has changed. */
      textOnPage?: string;
      passage?: { text: string };
      support?: SupportVerdict;
      /** The verdict covers all citations of the sentence. */
      judgedTogether?: true;
    }
  | { ok: false; miss: CitationMiss };

/** How a citation is shown. */
export type GroundingState =
  | "supported"
  | "unsupported"
  | "unclear"
  /** Found, but not graded. */
  | "located"
  /** Its id names no block, or several. */
  | "mismatch"
  | "unverified";

const SUPPORTED_AT = 0.7;
const UNSUPPORTED_BELOW = 0.1;
const NOT_RELEVANT_BELOW = 0.3;
const RELEVANT_AT = 0.5;

/** Whether a passage was judged irrelevant to the claim. */
export function isNotRelevant(support: SupportVerdict | undefined): boolean {
  if (!support || "error" in support) return false;
  return support.relevance !== undefined && support.relevance < NOT_RELEVANT_BELOW;
}

export function groundingStateOf(resolution: CitationResolution): GroundingState {
  if (!resolution.ok) {
    const { miss } = resolution;
    return miss === "unknown-id" || miss === "ambiguous-id" ? "mismatch" : "unverified";
  }
  const { support } = resolution;
  if (!support || "error" in support) return "located";
  if (isNotRelevant(support)) return "unsupported";
  const { p, relevance = 1 } = support;
  if (p >= SUPPORTED_AT) return relevance < RELEVANT_AT ? "unclear" : "supported";
  return p < UNSUPPORTED_BELOW ? "unsupported" : "unclear";
}
