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
  expect(reply.right).toBeLessThanOrEqual(strip.right);
  expect(reply.bottom).toBeLessThanOrEqual(strip.bottom);
});
