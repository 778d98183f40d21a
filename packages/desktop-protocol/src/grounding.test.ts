import { expect, test } from "vitest";
import { type CitationMiss, groundingStateOf, type SupportVerdict } from "./grounding.ts";

test.each<[SupportVerdict | undefined, string]>([
  [undefined, "located"],
  [{ error: "busy" }, "located"],
  [{ p: 0.7 }, "supported"],
  [{ p: 0.7, relevance: 0.5 }, "supported"],
  [{ p: 0.7, relevance: 0.49 }, "unclear"],
  [{ p: 0.95, relevance: 0.3 }, "unclear"],
  [{ p: 0.95, relevance: 0.2 }, "unsupported"],
  [{ p: 0.1 }, "unclear"],
  [{ p: 0.09 }, "unsupported"],
])("a block with the verdict %j is %s", (support, state) => {
  expect(groundingStateOf({ ok: true, pageIndex: 0, rects: [], support })).toBe(state);
});

test.each<[CitationMiss, string]>([
  ["unknown-id", "mismatch"],
  ["ambiguous-id", "mismatch"],
  ["stale", "unverified"],
])("the miss %s is %s", (miss, state) => {
  expect(groundingStateOf({ ok: false, miss })).toBe(state);
});
