import type { CitationTarget } from "@kyr/desktop-protocol/records.ts";
import { BODY_ELEMENTS } from "@kyr/docx-model/pointers.ts";
import { openFixture } from "@kyr/inkwright-engine/testing/documents.ts";
import { paragraph } from "@kyr/inkwright-engine/testing/docx-fixture.ts";
import { expect, test, vi } from "vitest";
import { inkwrightCitations } from "./inkwright-citations.ts";
import type { DocumentPlace, InkwrightEditor } from "./inkwright-engine.ts";

/**
 * The last paragraph is empty, so a citation of it has a place but no range: it can be moved to,
 * but not highlighted. Indexes 8 and 9 lie beyond the end.
 */
const document = await openFixture(["One", "Two", "Three", []].map((text) => paragraph(text)));
const FAINT = { color: "#FFD600", opacity: 0.14 };
const pointerOf = (index: number) => `${BODY_ELEMENTS}/${index}`;
const cite = (index: number) => ({ pageIndex: 0, rects: [], pointer: pointerOf(index) });

/**
 * `activeIndex` counts within `indexes`, not within the document: among([8, 1, 2], 1) makes
 * paragraph 1 the active one.
 */
function among(indexes: number[], activeIndex: number): CitationTarget {
  return { ...cite(indexes[activeIndex]!), marks: { citations: indexes.map(cite), activeIndex } };
}

/** A display over an editor that records its highlights. `refuse` gives the reason for each request. */
function display() {
  // Entries are compared by identity, so two highlights of one passage stay apart and each removal
  // takes only its own.
  const shown = new Set<[string, unknown]>();
  const refuse = vi.fn<() => string | undefined>();
  const editor = {
    currentDocument: () => document,
    navigateTo: vi.fn<InkwrightEditor["navigateTo"]>(async () => ({ ok: true })),
    addVisualHighlight: (async (location, style) => {
      const reason = refuse();
      if (reason) return { ok: false, reason };
      const entry: [string, unknown] = [(location as DocumentPlace).pointer, style];
      shown.add(entry);
      return { ok: true, highlight: { remove: () => shown.delete(entry) } };
    }) satisfies InkwrightEditor["addVisualHighlight"],
  };
  // The sleep resolves at once. With the real one, 24 waits of 250 ms would take 6 seconds.
  const [whenLoaded, sleep] = [vi.fn(async () => {}), vi.fn(async () => {})];
  const locate = async (_: object, place: DocumentPlace) => place;
  const citations = inkwrightCitations(editor, "a.docx", whenLoaded, locate, sleep);
  return { ...citations, ...editor, refuse, whenLoaded, sleep, shown: () => [...shown] };
}

test("the active passage is moved to, the others are faint, and each request replaces the last", async () => {
  const { show, shown, navigateTo } = display();
  // Both requests are made before either has run. The queue finishes the first, and the second
  // then clears its highlight, so paragraph 0 is left with the faint one only.
  await Promise.all([show(cite(0)), show(among([0, 1, 2, 3], 1))]);
  expect(navigateTo).toHaveBeenLastCalledWith({
    pointer: pointerOf(1),
    range: { begin: 0, end: 3 },
  });
  expect(shown()).toEqual([
    [pointerOf(0), FAINT],
    [pointerOf(1), undefined],
    [pointerOf(2), FAINT],
  ]);
  await show(cite(3));
  expect([navigateTo.mock.lastCall, shown()]).toEqual([[{ pointer: pointerOf(3) }], []]);
});

test("a passage that is gone keeps nobody from another one of the document", async () => {
  const { show, shown, navigateTo } = display();
  // Paragraph 8 doesn't exist, but it isn't the active passage, so it is left out instead of
  // failing the request.
  await show(among([8, 1, 2], 1));
  expect(navigateTo).toHaveBeenCalledWith({ pointer: pointerOf(1), range: { begin: 0, end: 3 } });
  expect(shown()).toEqual([
    [pointerOf(1), undefined],
    [pointerOf(2), FAINT],
  ]);
});

test("a request that names no block, or fails before it highlights, leaves the highlights", async () => {
  const { show, shown, navigateTo, whenLoaded } = display();
  await show(cite(0));
  await show({ pageIndex: 0, rects: [] });
  await expect(show(among([1, 8, 9], 1))).rejects.toThrow(
    `the cited passage is not in a.docx: ${pointerOf(8)}`,
  );
  // Without a pointer the error names the block by its text, cut from 99 characters to 80.
  await expect(show({ pageIndex: 0, rects: [], blockText: "x".repeat(99) })).rejects.toThrow(
    `: "${"x".repeat(80)}"`,
  );
  navigateTo.mockResolvedValueOnce({ ok: false, reason: "hidden" });
  await expect(show(cite(1))).rejects.toThrow(
    `could not navigate to the cited passage in a.docx (hidden): ${pointerOf(1)}`,
  );
  whenLoaded.mockRejectedValueOnce(new Error("late"));
  await expect(show(cite(1))).rejects.toThrow("late");
  // Each of these requests ended before the step that clears the old highlights, so the first one
  // is still there.
  expect(shown()).toEqual([[pointerOf(0), undefined]]);
});

// 24 refusals cost 24 waits, and the 25th attempt succeeds. A 25th refusal finds the retries used
// up and fails without another wait, which also removes the highlight already made. Other reasons
// aren't retried at all.
test.each([
  { reason: "unsupported-location", refusals: 24, waits: 24, left: 2 },
  { reason: "unsupported-location", refusals: 25, waits: 24, left: 0 },
  { reason: "location-not-found", refusals: 1, waits: 0, left: 0 },
])("$refusals refusals as $reason leave $left highlights", async (each) => {
  const { show, shown, refuse, sleep } = display();
  // The first answer goes to passage 0, which is accepted, so the refusals all meet passage 1.
  refuse.mockReturnValueOnce(undefined);
  for (let n = 0; n < each.refusals; n++) refuse.mockReturnValueOnce(each.reason);
  const failure = await show(among([0, 1], 0)).catch((error) => error.message);
  const message = `could not highlight the cited passage in a.docx (${each.reason}): ${pointerOf(1)}`;
  expect(failure).toBe(each.left ? undefined : message);
  expect([sleep.mock.calls.length, shown().length]).toEqual([each.waits, each.left]);
});

test("destroying during a request leaves no highlight", async () => {
  const { show, shown, refuse, destroy } = display();
  // The second highlight request destroys the citations while it runs, and is still accepted. Its
  // highlight arrives after destroy has cleared the first one, so the failing request has to
  // remove it. The queued request then fails at its first check.
  refuse.mockReturnValueOnce(undefined).mockImplementationOnce(() => void destroy());
  for (const request of [show(among([0, 1, 2], 0)), show(cite(0))]) {
    await expect(request).rejects.toThrow("cannot show a citation in destroyed a.docx");
  }
  expect(shown()).toEqual([]);
});
