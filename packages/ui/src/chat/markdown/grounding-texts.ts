/*
 * Puts a citation's grade into words: a short label, a confidence and a reason. The state selects
 * the wording, while the resolution supplies the probability, error or miss that fills it in. The
 * state is not derived or checked here, so callers must pass one that belongs to the same
 * resolution. Without a resolution, the confidence is absent and the reasons fall back to general
 * wording.
 */
import {
  type CitationMiss,
  type CitationResolution,
  type GroundingState,
  isNotRelevant,
} from "@kyr/desktop-protocol/grounding.ts";

/**
 * The Record type makes the compiler demand a word for each state.
 */
const LEVEL_WORDS: Record<GroundingState, string> = {
  supported: "Supported",
  unsupported: "Not supported",
  unclear: "Unclear",
  located: "Located",
  mismatch: "Not found",
  unverified: "Not checked",
};

/** A citation's grade in a word or two. */
export function levelWord(state: GroundingState): string {
  return LEVEL_WORDS[state];
}

/** How sure the judge is of its verdict; nothing where there is no verdict. */
export function confidenceOf(
  state: GroundingState,
  resolution: CitationResolution | undefined,
): string | undefined {
  const support = resolution?.ok ? resolution.support : undefined;
  // A failed check carries an error instead of probabilities, so it has to leave before p is read.
  if (!support || "error" in support) return undefined;
  if (state === "supported") return percent(support.p);
  if (state === "unclear") return "low confidence";
  if (state !== "unsupported") return undefined;
  // For a negative verdict the confidence is the complement: p 0.05 gives 95%. If irrelevance
  // decided it, relevance takes the place of p; otherwise p 0.9 with relevance 0.2 would read 10%
  // instead of 80%.
  return percent(1 - (isNotRelevant(support) ? support.relevance! : support.p));
}

/** Formats a confidence as a percentage, never as certainty. */
function percent(probability: number): string {
  // Rounding down avoids overstating: 0.789 becomes 78%. The cap turns 1 into 99%.
  return `${Math.min(99, Math.floor(probability * 100))}% confidence`;
}

/** Why a citation has its grade, as a clause without capital or full stop. */
export function levelReason(
  state: GroundingState,
  resolution: CitationResolution | undefined,
): string {
  const support = resolution?.ok ? resolution.support : undefined;
  // At most one of support and miss is set, since they come from opposite outcomes of the lookup.
  const miss = resolution?.ok === false ? resolution.miss : undefined;
  switch (state) {
    case "supported":
      return "a judgment model read this passage as stating what the sentence citing it says";
    case "unsupported":
      return isNotRelevant(support)
        ? "a judgment model read this passage as stating nothing the sentence citing it relies on"
        : "a judgment model read this passage as not stating what the sentence citing it says";
    case "unclear":
      return "a judgment model could not tell whether this passage states what the sentence citing it says";
    case "located":
      // The error text is shown as it came, inside the clause, so it should read well in
      // parentheses.
      return support && "error" in support
        ? `this passage is in the document; its support for the answer could not be checked (${support.error})`
        : "this passage is in the document; whether it supports the answer was not checked";
    case "mismatch":
      return mismatchReason(miss);
    case "unverified":
      return unverifiedReason(miss);
  }
}

function mismatchReason(miss: CitationMiss | undefined): string {
  if (miss === "unknown-id") return "this passage is not in the document";
  if (miss === "ambiguous-id") return "this names more than one passage";
  return "this citation could not be matched";
}

function unverifiedReason(miss: CitationMiss | undefined): string {
  switch (miss) {
    case "stale":
      return "this document changed after the answer was written, so its passages could not be checked";
    case "no-bundle":
    case "no-irlite":
    case "no-geometry":
      return "this document has not been prepared in a way that lets a passage be checked";
    case "id-too-short":
      return "this citation does not carry enough of an id to check";
    // Also covers an undefined miss, as when there is no resolution yet.
    default:
      return "this citation has not been checked";
  }
}
