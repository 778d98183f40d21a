/*
 * Passes each resolution through groundingStateOf and on to the three text functions, so that a
 * row checks word, confidence and reason for one and the same state.
 */
import { type CitationResolution, groundingStateOf } from "@kyr/desktop-protocol/grounding.ts";
import { expect, test } from "vitest";
import { found } from "../testing/chat-records.ts";
import { confidenceOf, levelReason, levelWord } from "./grounding-texts.ts";

// The figures cover the cap (1 gives 99), rounding down (0.789 gives 78), and inversion for a
// negative verdict (0.05 gives 95). With p 0.9 and relevance 0.2, relevance decides and gives 80.
test.each<[CitationResolution, string, string | undefined, string]>([
  [found({ p: 1 }), "Supported", "99% confidence", "as stating what"],
  [found({ p: 0.789 }), "Supported", "78% confidence", "as stating what"],
  [found({ p: 0.05 }), "Not supported", "95% confidence", "as not stating"],
  [found({ p: 0.9, relevance: 0.2 }), "Not supported", "80% confidence", "relies on"],
  [found({ p: 0.5 }), "Unclear", "low confidence", "could not tell"],
  [found({ error: "timeout" }), "Located", undefined, "could not be checked (timeout)"],
  [found(), "Located", undefined, "was not checked"],
  [{ ok: false, miss: "ambiguous-id" }, "Not found", undefined, "more than one passage"],
  [{ ok: false, miss: "stale" }, "Not checked", undefined, "changed after the answer"],
  [{ ok: false, miss: "no-geometry" }, "Not checked", undefined, "has not been prepared"],
])("%j reads %s", (resolution, word, confidence, reason) => {
  const state = groundingStateOf(resolution);
  expect([levelWord(state), confidenceOf(state, resolution)]).toEqual([word, confidence]);
  // Only a telling fragment is compared.
  expect(levelReason(state, resolution)).toContain(reason);
});
