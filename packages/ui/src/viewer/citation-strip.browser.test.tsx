/*
 * Renders the strip in a real browser, because the tests depend on layout and computed styles. One
 * checks that the reply button stays within a strip 220 pixels wide, the other how tracked changes
 * in a quote look and are read out.
 */
import { expect, test } from "vitest";
import { page } from "vitest/browser";
import { renderScreen } from "../testing/render-screen.tsx";
import { CitationStrip } from "./citation-strip.tsx";

test("the way back to the reply stays in view in a narrow pane", async () => {
  const citations = [{ quote: "The deposit is paid back in full.", replyNumber: 12 }];
  await renderScreen(
    <div style={{ width: 220 }}>
      <CitationStrip citations={citations} activeIndex={0} onSelect={() => {}} onReply={() => {}} />
    </div>,
  );
  const strip = page.getByTestId("citation-strip").element().getBoundingClientRect();
  const reply = page
    .getByRole("button", { name: /^Reply 12/ })
    .element()
    .getBoundingClientRect();
  // The strip may wrap the button onto a further row, so its bottom edge matters as much as its
  // right one.
  expect(reply.right).toBeLessThanOrEqual(strip.right);
  expect(reply.bottom).toBeLessThanOrEqual(strip.bottom);
});

test("tracked changes in a quote are struck out and underlined, and named to screen readers", async () => {
  // The last insertion is never closed, as when a quote is cut off inside one. It must still be
  // marked, up to the end of the text.
  const quote = "Notice is {--ninety--}{++sixty++} ~~working~~ days, unless {++the tena…";
  await renderScreen(
    <CitationStrip
      citations={[{ quote, replyNumber: 1 }]}
      activeIndex={0}
      onSelect={() => {}}
      onReply={() => {}}
    />,
  );
  // The elements come in document order, so the deletion is first. The closing quotation mark
  // lands inside the last insertion, because the quotes are added before the marks are parsed.
  const [deleted, ...inserted] = document.querySelectorAll("del, ins, s");
  expect([deleted, ...inserted].map((element) => element?.textContent)).toEqual([
    " deleted: ninety",
    " inserted: sixty",
    " struck out: working",
    " inserted: the tena…”",
  ]);
  expect(getComputedStyle(deleted!).textDecorationLine).toBe("line-through");
  expect(getComputedStyle(inserted[0]!).textDecorationLine).toBe("underline");
  const shown = page.getByTitle(
    "Notice is [deleted: ninety][inserted: sixty] [struck out: working] days, unless [inserted: the tena…]",
  );
  expect(shown.element().textContent).not.toContain("{");
});
