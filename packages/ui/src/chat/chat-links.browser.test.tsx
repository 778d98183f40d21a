/*
 * Checks in a real browser how an assistant's answer is drawn: its citations, links and long or
 * hostile markdown. Answers are given as message records, and fake resolvers stand in for the
 * grading of citations and the lookup of files. The tests compare accessible names, handler calls
 * and measured boxes, so many of them depend on the fixed viewport set before each test. The later
 * ones use very large answers, which are drawn in stretches, and check that nothing is lost,
 * shifted or left undrawn in sight.
 */
import type { GroundingQuery } from "@kyr/desktop-protocol/grounding.ts";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { drawWithoutDelay } from "../testing/draw-without-delay.ts";
import { message } from "../testing/records.ts";
import { accessibilityViolations } from "../testing/render-screen.tsx";
import type { ChatWindowProps } from "./chat-window.tsx";
import { conversationCitations } from "./markdown/conversation-citations.ts";
import { found, streaming, thinking } from "./testing/chat-records.ts";
import { button, renderChat } from "./testing/render-chat.tsx";

const CITED = "The notice period is thirty days [1](My Lease.pdf#page=3&block=b5).";
/**
 * What the resolver should be asked about: the sentence of `CITED` without its citation mark.
 */
const CLAIM = "The notice period is thirty days.";

/**
 * The props are spread last, so a test may replace even the messages.
 */
function renderAnswer(text: string, props: Partial<ChatWindowProps> = {}) {
  return renderChat({ messages: [message("a", "assistant", text)], ...props });
}

/**
 * Gives one verdict per query, all with the same `p`, so a batch of any size is answered in full.
 */
const judging = (p: number) =>
  vi.fn(async (_: string, queries: GroundingQuery[]) => queries.map(() => found({ p })));
/**
 * Matches only the start of the name, because the rest changes when the citation is graded.
 */
const mark = button(/^Citation 1:/);
const card = page.getByRole("tooltip");

// Several tests measure positions or overflow, which would vary with the window's size.
beforeEach(() => page.viewport(900, 700));

test("a citation is graded once its text is complete, without moving the text", async () => {
  const resolveGrounding = judging(0.94);
  const checkPath = vi.fn(async () => ({ exists: true }));
  // The text breaks off inside the second link's target. That unfinished link must be held back
  // whole, which leaves "See" at the end.
  const chat = await renderChat({
    resolveGrounding,
    checkPath,
    messages: [message("a", "assistant", streaming(`${CITED} See [2](My Le`))],
  });
  expect(document.querySelector(".markdown-prose")?.textContent).toBe(
    "The notice period is thirty days 1. See",
  );
  // The node and its box are kept to show later that grading neither replaces the mark nor moves
  // it.
  const ungraded = mark.element();
  const box = ungraded.getBoundingClientRect();
  // Nothing may be graded or looked up while the text is still streaming, not even the first
  // citation, which is already complete.
  expect([resolveGrounding.mock.calls, checkPath.mock.calls]).toEqual([[], []]);

  await chat.update({ messages: [message("a", "assistant", CITED)] });
  await expect
    .element(mark)
    .toHaveAccessibleName(
      "Citation 1: My Lease.pdf · p.3 — supported (94% confidence): a judgment model read this passage as stating what the sentence citing it says",
    );
  expect(mark.element()).toBe(ungraded);
  expect(ungraded.getBoundingClientRect().toJSON()).toEqual(box.toJSON());
  // The block id comes from the link's fragment, and there is one call for the one document cited.
  expect(resolveGrounding.mock.calls).toEqual([
    ["My Lease.pdf", [{ blockId: "b5", claim: CLAIM }]],
  ]);
});

test("the numbers of citations aren't copied with the text around them", async () => {
  // Both links have the same target, so only their labels differ: "1" is a mere number and is left
  // out of the copy, while "clause 4" belongs to the sentence and stays.
  const target = "(My Lease.pdf#page=3&block=b5)";
  await renderAnswer(`The rent is £4,200 [1]${target} a month, see [clause 4]${target} below.`);
  await expect.element(mark).toBeVisible();
  getSelection()!.selectAllChildren(document.querySelector(".markdown-prose")!);
  expect(String(getSelection()).replace(/\s+/g, " ").trim()).toBe(
    "The rent is £4,200 a month, see clause 4 below.",
  );
});

test("another resolver grades again, and a late answer of the old one is dropped", async () => {
  const late = Promise.withResolvers<ReturnType<typeof found>[]>();
  const chat = await renderAnswer(CITED, { resolveGrounding: judging(0.9) });
  await expect.element(mark).toHaveAttribute("data-citation-grounding", "supported");
  // This resolver's answer stays open, so the old grade has to be withdrawn and not kept until a
  // new one arrives.
  await chat.update({ resolveGrounding: () => late.promise });
  await expect.element(mark).toHaveAttribute("data-citation-grounding", "unverified");
  await chat.update({ resolveGrounding: judging(0.01) });
  await expect.element(mark).toHaveAttribute("data-citation-grounding", "unsupported");
  // If this late answer were accepted, 0.9 would turn the mark to "supported" again. The empty
  // update after it renders once more, so such a mistake would show.
  late.resolve([found({ p: 0.9 })]);
  await chat.update({});
  await expect.element(mark).toHaveAttribute("data-citation-grounding", "unsupported");
});

test("a click on a citation's sign counts, though the citation is graded again while the mouse is down", async () => {
  const chat = await renderAnswer(CITED, { resolveGrounding: judging(0.9) });
  await expect.element(mark).toHaveAttribute("data-citation-grounding", "supported");
  const box = mark.element().getBoundingClientRect();
  const sign = mark.element().querySelector("svg")!.getBoundingClientRect();
  // The promise never settles, so the mark stays "unverified" after the regrade.
  const gradeAgain = () => void chat.update({ resolveGrounding: () => new Promise(() => {}) });
  mark.element().addEventListener("pointerdown", gradeAgain);
  // The click position counts from the mark's corner, so the sign's centre is converted. With the
  // mark at x 100 and a sign 10 wide at x 130, it is 130 - 100 + 5 = 35.
  const position = { x: sign.x - box.x + sign.width / 2, y: sign.y - box.y + sign.height / 2 };
  // The delay leaves time for the new grade to be drawn between press and release. A browser sends
  // the click to an element that holds both, so replacing the whole mark in between would lose it.
  await mark.click({ position, delay: 300 });
  await expect.element(mark).toHaveAttribute("data-citation-grounding", "unverified");
  expect(chat.onCitationClick).toHaveBeenCalledOnce();
});

test("a click names the place with the id that the desk gives the same citation", async () => {
  const text = `${CITED} [2](notes.md#page=1&lines=4-9) [3](document://b.pdf#page=2) [Deed](deed.docx#page=2)`;
  const messages = [message("a", "assistant", thinking("Hm"), text)];
  const chat = await renderChat({ messages });
  for (const name of [/^Citation 1/, /^Citation 2/, /^Citation 3/, "Open deed.docx"])
    await button(name).click();
  // The expected calls are computed from the same messages, so the chat and
  // `conversationCitations` must agree on the ids whatever these look like.
  expect(chat.onCitationClick.mock.calls).toEqual(
    conversationCitations(messages).map(({ id, path, target }) => [
      { ...target, citationId: id },
      path,
    ]),
  );
  // The full stop shares an unbreakable wrapper with the mark, so a line can't begin with it.
  expect(mark.element().closest(".whitespace-nowrap")?.textContent).toBe("1.");
});

test("the card opens under the pointer, can be entered, and closes when it is left", async () => {
  const chat = await renderAnswer(CITED, { resolveGrounding: judging(0.94) });
  await mark.hover();
  await expect
    .element(card)
    .toHaveTextContent(
      `Supported94% confidenceAnswer${CLAIM}PassageEither party may give thirty days' notice.My Lease.pdf · p.3`,
    );
  // Moving from the mark onto the card must not close it, or its text could never be selected or
  // scrolled.
  await card.hover();
  expect(await accessibilityViolations()).toEqual([]);
  await card.click();
  await expect.element(mark).toHaveAttribute("aria-describedby", card.element().id);
  // The pointer is now on neither the mark nor the card, which closes the card.
  await chat.field.hover();
  await expect.element(card).not.toBeInTheDocument();
});

test("the card of the last citation leaves the message field free", async () => {
  // The forty short paragraphs push the citation to the end of the answer, just above the message
  // field, where a card opening downwards would cover it.
  await renderAnswer(`${"Owls hunt.\n\n".repeat(40)}${CITED}`, { resolveGrounding: judging(0.94) });
  await mark.hover();
  const { bottom } = (await card.findElement()).getBoundingClientRect();
  const field = page.getByRole("textbox", { name: "Message" }).element();
  expect(bottom).toBeLessThan(field.getBoundingClientRect().top);
});

test("the card follows the keyboard's focus, and repeats a label that is cut short", async () => {
  // Ten times 18 characters less the last space make 179, too long for a mark, so the card has to
  // repeat the label in full.
  const label = "a very long label ".repeat(10).trim();
  const chat = await renderAnswer(`[${label}](a.pdf#page=1&block=b) [2](a.pdf#page=2)`);
  // Takes the pointer off the answer, so that a card can only come from the keyboard's focus.
  await chat.field.hover();
  await userEvent.keyboard("{Tab}{Tab}");
  await expect
    .element(card)
    .toMatchTextContent(`Not checked${label}This citation has not been checked.`);
  // The second label isn't cut short and the citation isn't checked, so no card opens for it.
  await userEvent.keyboard("{Tab}");
  await expect.element(button("Citation 2: a.pdf · p.2")).toHaveFocus();
  expect(card.query()).toBeNull();
});

test.each([800, 260])(
  "in a window %i px high, the keys of a mark scroll its card as one, and close it",
  async (height) => {
    await page.viewport(900, height);
    // Forty times 30 characters make a passage of about 1,200, which can't fit in the card even in
    // the higher window.
    const passage = { text: "Either party may give notice. ".repeat(40) };
    const chat = await renderAnswer(CITED, {
      resolveGrounding: async () => [{ ...found({ p: 0.9 }), passage }],
    });
    await chat.field.hover();
    await userEvent.keyboard("{Tab}{Tab}");
    const quote = await card.getByText(passage.text.trim()).findElement();
    // Looks for elements that really scroll: they allow it and their content is higher than their
    // box. There must be exactly one, since nested scroll areas would leave it unclear which one
    // the keys move.
    const scrollable = [...card.element().querySelectorAll("*")].filter(
      (box) => getComputedStyle(box).overflowY === "auto" && box.scrollHeight > box.clientHeight,
    );
    expect(scrollable).toHaveLength(1);
    const text = scrollable[0]!;
    expect(text.contains(quote)).toBe(true);
    await userEvent.keyboard("{ArrowDown}");
    expect(text.scrollTop).toBe(40);
    // Holds the key down for nine repeats before releasing it, which is enough to reach the end.
    await userEvent.keyboard("{PageDown>9/}");
    // A precision of -1 accepts a difference below 5 pixels, which allows for rounded scroll
    // positions.
    expect(text.scrollTop + text.clientHeight).toBeCloseTo(text.scrollHeight, -1);
    // Escape closes only the card. The focus stays on the mark, so the person can go on from
    // there.
    await userEvent.keyboard("{Escape}");
    await expect.element(card).not.toBeInTheDocument();
    await expect.element(mark).toHaveFocus();
  },
);

test("a citation of a missing document can't be clicked", async () => {
  await renderAnswer(`${CITED} [Lease](My Lease.pdf)`, {
    checkPath: async () => ({ exists: false }),
  });
  // A missing file is announced as a note, whether the link is a numbered citation with a page or
  // a plain file link.
  for (const label of ["1", "Lease"]) {
    const name = `Citation ${label}: My Lease.pdf is not in this workspace`;
    await expect.element(page.getByRole("note", { name })).toBeVisible();
  }
  expect(document.querySelector(".markdown-prose button")).toBeNull();
});

test("files and web links open through their handlers, and are plain text without them", async () => {
  // Two handlers, because documents that the app can show and everything else leave the chat by
  // different ways.
  const [onOpenExternalLink, onOpenExternalDocument] = [vi.fn(), vi.fn()];
  const chat = await renderAnswer(
    "[R](/tmp/r.pdf#page=2&block=1a2b3c4d) [Z](file:///tmp/z.zip) [S](file://host/s.pdf) [W](//example.com/w)",
  );
  const controls = () => document.querySelectorAll(".markdown-prose :is(a, button)");
  expect(controls()).toHaveLength(0);
  await chat.update({ onOpenExternalLink, onOpenExternalDocument });
  // Three of the four: the `file:` link that names a host stays text even with both handlers.
  expect(controls()).toHaveLength(3);
  await button("Open R in Tessary").click();
  await button("Open Z with its default app").click();
  await page.getByRole("link", { name: "W" }).click();
  // The document's path keeps its page and block. The web link, written without a scheme, is
  // opened with `https:`, and the zip goes out as the `file:` address it was written as.
  expect(onOpenExternalDocument.mock.calls).toEqual([["/tmp/r.pdf#page=2&block=1a2b3c4d"]]);
  expect(onOpenExternalLink.mock.calls).toEqual([["file:///tmp/z.zip"], ["https://example.com/w"]]);
});

test("markup, script links and images in an answer stay text", async () => {
  // The samples include a script scheme in mixed case after a tab, images by address and by
  // reference, and a malformed `document:` link. The handler is passed so that links are possible
  // at all; without it their absence would prove nothing.
  await renderAnswer(
    [
      "<script>alert(1)</script>",
      '<img src="https://example.com/a.png" onerror="alert(1)"> <iframe src="x"></iframe>',
      "[one](javascript:alert(1)) [two](<\tJaVaScRiPt:alert(1)>) [three](data:text/html,x) <vbscript:x>",
      "![A chart](https://example.com/leak?secret) ![][ref] [bad](document://[)",
      "[ref]: //example.com/b.png",
    ].join("\n\n"),
    { onOpenExternalLink: vi.fn() },
  );
  const prose = document.querySelector(".markdown-prose")!;
  // The attribute selectors also catch other elements that could load or open something.
  expect(prose.querySelectorAll("script, img, iframe, a, [src], [href]")).toHaveLength(0);
  expect(prose.textContent).toMatch(/<script>.*one two three.*A chart.*bad/s);
});

test("tables, code, task lists and file chips are accessible", async () => {
  // The cell and the code line of 300 letters are wider than the pane, so the accessibility check
  // also sees a table and a code block whose content overflows.
  await renderAnswer(
    `- [x] Signed [the contract](deed.docx)[^1]\n\n| A |\n|-|\n| ${"x".repeat(300)} |\n\n    ${"y".repeat(300)}\n\n[^1]: Today`,
  );
  expect(await accessibilityViolations()).toEqual([]);
});

test.each([
  { citations: 800, calls: 1 },
  // So long a text is drawn in stretches, and each is checked when it is drawn.
  { citations: 3000, calls: 20 },
])("$citations citations are all graded, in at most $calls calls", async (expected) => {
  drawWithoutDelay();
  const resolveGrounding = judging(0.9);
  const checkPath = vi.fn(async () => ({ exists: true }));
  // Each sentence cites a block of its own, so no two citations can share a verdict.
  const sentences = Array.from(
    { length: expected.citations },
    (_, n) => `Clause ${n} binds both [${n}](a.pdf#page=1&block=b${n}).`,
  );
  await renderAnswer(sentences.join(" "), { resolveGrounding, checkPath });
  await expect
    .poll(() => document.querySelectorAll("[data-citation-grounding=supported]").length)
    .toBe(expected.citations);
  // The limits show that citations are sent in batches: 800 of them fit in a single call, and
  // 3,000 take at most 20 calls.
  for (const call of [checkPath, resolveGrounding]) {
    expect(call.mock.calls.length).toBeLessThanOrEqual(expected.calls);
  }
});

// The last column is the element that must appear. Marks nested moderately deep, 499 times 2 = 998
// levels, are still drawn as emphasis; 8,000 asterisks on each side, or 4,000 pairs, are shown as
// preformatted text.
test.each([
  ["a table of 500 rows", `|a|b|\n|-|-|\n${"| **x** | _y_ ~z~ |\n".repeat(500)}\nEnd`, "table"],
  ["a word of 100,000 letters", `${"a".repeat(100_000)} End`, "p"],
  ["emphasis 1,000 deep", `${"*a _a ".repeat(499)}End${"_ a* a".repeat(499)}`, "em"],
  ["emphasis 4,000 deep", `${"*".repeat(8000)}End${"*".repeat(8000)}`, "pre"],
  ["quotes 5,000 deep", `${">".repeat(5000)} End`, "pre"],
  ["lists 5,000 deep", `\`\`\`\n\`\`\`\n${"- ".repeat(5000)}End`, "pre"],
  [
    "a table that is none, with thousands of marks",
    `| a |\n|-|-|\n${`| ${"*a_ ".repeat(400)}\n`.repeat(15)}End`,
    "pre",
  ],
  ["100,000 brackets", `${"]".repeat(100_000)} End`, "pre"],
])("%s is shown within the pane", async (_, text, element) => {
  const { scrollArea } = await renderAnswer(text);
  expect(scrollArea.querySelector(`.markdown-prose ${element}`)).not.toBeNull();
  // "End" closes each sample, so finding it shows that nothing after the difficult part was cut
  // off.
  expect(scrollArea.textContent).toContain("End");
  // Equal widths mean that the pane itself doesn't scroll sideways.
  expect(scrollArea.scrollWidth).toBe(scrollArea.clientWidth);
});

test("a long answer that is redrawn in steps still catches up while it streams", async () => {
  // 10,000 characters, long enough for the answer to be drawn in steps and not at once.
  const start = "word ".repeat(2000);
  const chat = await renderChat();
  // The updates follow one another closely, and the last one has to be on screen in the end even
  // if an earlier one was still being drawn.
  for (const end of ["one", "one two", "one two three"]) {
    await chat.update({ messages: [message("a", "assistant", streaming(start + end))] });
  }
  await expect.element(page.getByTestId("message-a")).toMatchTextContent("one two three");
});

test("a long answer has the gaps of a short one, wherever it is divided", async () => {
  const chat = await renderChat();
  // Lists the gap between neighbouring blocks as text, such as "H1 P 16.0". The filler lengthens
  // blocks without changing their kinds or order, so the lists of a short and a long answer can be
  // compared directly.
  const gapsWith = async (filler: string) => {
    const text = `# Report${filler}

The lease ends in June.${filler}

## Terms${filler}

### Rent${filler}

- Monthly
  - in advance

1. One

After the list.${filler}

---

After the rule.${filler}

| Party | Share |
|---|---|
| A | 1 |

---

## Code${filler}

\`\`\`
code
\`\`\`

After the code.${filler}

> A quotation.

After the quotation.${filler}`;
    await chat.update({ messages: [message("a", "assistant", text)] });
    // Takes the children of all prose containers in order, so the pairs include those that lie on
    // either side of a division.
    const blocks = [...chat.scrollArea.querySelectorAll(".markdown-prose > *")];
    // Since the first block is cut off, `index` points at the block before: for index 0, `block`
    // is `blocks[1]` and `before` is `blocks[0]`.
    return blocks.slice(1).map((block, index) => {
      const before = blocks[index]!;
      const gap = block.getBoundingClientRect().top - before.getBoundingClientRect().bottom;
      return `${before.tagName} ${block.tagName} ${gap.toFixed(1)}`;
    });
  };
  // A short answer is drawn in one container and serves as the measure for the long one, which is
  // divided into nine.
  const gaps = await gapsWith("");
  expect(chat.scrollArea.querySelectorAll(".markdown-prose")).toHaveLength(1);
  expect(await gapsWith(" word".repeat(1000))).toEqual(gaps);
  expect(chat.scrollArea.querySelectorAll(".markdown-prose")).toHaveLength(9);

  // The browser has left out what is out of sight by now; selecting and copying must not.
  const { firstElementChild: first } = chat.scrollArea.querySelector(".markdown-prose")!;
  // Confirms first that the browser is skipping the start of the answer; otherwise the selection
  // below would prove nothing.
  await expect.poll(() => first!.checkVisibility({ contentVisibilityAuto: true })).toBe(false);
  getSelection()!.selectAllChildren(chat.scrollArea);
  // The filler stands in nine places with 1,000 words each, so 9,000 have to be in the selection.
  expect(getSelection()!.toString().match(/word/g)).toHaveLength(9000);
});

test("what a fast answer passed over is drawn as soon as it is scrolled to", async () => {
  // The callback is dropped, so work that is left for idle time never happens and the middle can
  // only be drawn by scrolling to it.
  vi.stubGlobal("requestIdleCallback", () => 0);
  onTestFinished(() => void vi.unstubAllGlobals());
  const paragraphs = Array.from({ length: 400 }, (_, n) => `Paragraph ${n}. ${"word ".repeat(60)}`);
  const answerOf = (count: number) => [
    message("a", "assistant", streaming(paragraphs.slice(0, count).join("\n\n"))),
  ];
  const chat = await renderChat({ messages: answerOf(1) });
  // Jumping from 1 paragraph to 400 in one update makes the drawing go to the end and pass over
  // the middle.
  await chat.update({ messages: answerOf(400) });
  await expect.poll(() => chat.scrollArea.textContent).toContain("Paragraph 399.");
  expect(chat.scrollArea.textContent).not.toContain("Paragraph 200.");

  // Half of the height should lie near paragraph 200 of 400.
  chat.scrollArea.scrollTop = chat.scrollArea.scrollHeight / 2;
  // Reads the number of the paragraph at the pane's centre. Where none is drawn there, the result
  // is NaN, which fails the comparison, so the poll below goes on waiting.
  const paragraphInSight = () => {
    const { x, y, width, height } = chat.scrollArea.getBoundingClientRect();
    const { textContent } = document.elementFromPoint(x + width / 2, y + height / 2)!;
    return Number(/^Paragraph (\d+)\./.exec(textContent)?.[1]);
  };
  // Fifty paragraphs of leeway, because the height of what isn't drawn yet need not be exact.
  await expect.poll(() => Math.abs(paragraphInSight() - 200)).toBeLessThan(50);
});
