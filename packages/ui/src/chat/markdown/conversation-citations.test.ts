/*
 * Feeds transcripts to conversationCitations and checks which links come back as citations, with
 * what quote, place and target. The first test builds a whole transcript, because the reply number
 * and part index depend on neighbouring messages and parts. The others wrap one text in a single
 * assistant message, so that only the link itself varies.
 */
import { expect, test } from "vitest";
import { message } from "../../testing/records.ts";
import { conversationCitations } from "./conversation-citations.ts";

const citationsIn = (text: string, streaming = false) =>
  conversationCitations([message("m", "assistant", { kind: "text", text, streaming })]);

test("a citation knows its reply, its claim and its place", () => {
  // A message with only a tool call and a blank text is not a reply, so "c" takes no number and
  // "d" becomes reply 2 after "a". Within "d" the tool call still counts as a part, which puts the
  // text at index 1.
  const call = { kind: "tool-call", toolCallId: "1", toolName: "read", status: "ok" } as const;
  const text =
    "Either party may end it with 60 days of notice [1](contract.pdf#page=3&block=clause-5).";
  const offset = text.indexOf("[");
  expect(
    conversationCitations([
      message("a", "assistant", "Hello."),
      message("b", "user", "See [this](mine.pdf#page=1)."),
      message("c", "assistant", call, " "),
      message("d", "assistant", call, text),
    ]),
  ).toEqual([
    {
      id: `["d",1,${offset}]`,
      messageId: "d",
      partIndex: 1,
      offset,
      replyNumber: 2,
      path: "contract.pdf",
      href: "contract.pdf#page=3&block=clause-5",
      quote: expect.stringMatching(/^Either party may end it with 60 days of notice/),
      location: "page 3, clause 5",
      target: { pageIndex: 2, rects: [], block: "clause-5" },
    },
  ]);
});

test.each([
  ["a.pdf#page=2", "page 2"],
  ["a.pdf", ""],
  ["a.docx#page=2", ""],
  ["a.docx#page=1&block=0123456789abcdef", "page 1"],
  ["a.docx#page=1&block=Section:12.3(b)", "page 1, section 12.3(b)"],
  ["my notes.md#page=1&lines=4-9", "page 1, lines 4–9"],
  ["document://a.pdf#page=4", "page 4"],
  ["document://a.pdf", ""],
])("the place of %s reads %j", (href, location) => {
  // Without a sentence around the link, the quote is its label. A block adds words to the place
  // only when it reads as a clause or section number, so the hexadecimal id leaves just "page 1".
  expect(citationsIn(`[Notice](${href})`)).toMatchObject([{ href, location, quote: "Notice" }]);
});

test("a reference link is found through a later definition, with its claim", () => {
  const text = "The rent is due on the first day [1][Lease].\n\n[lease]: lease.pdf#page=2";
  // The parser normalises identifiers, so [Lease] finds [lease].
  expect(citationsIn(text)).toMatchObject([
    { path: "lease.pdf", quote: expect.stringMatching(/^The rent is due on the first day/) },
  ]);
});

test.each([
  "[web](https://example.com/a.pdf) www.example.com <a@example.com>",
  "![picture](a.png)",
  "`[code](a.pdf)`",
  "[undefined][nowhere]",
  "[broken](a%zz.pdf)",
  "[empty](document://%5B%5D)",
  "[unreadable](document://%5Bx)",
])("%s is no citation, and leaves its neighbour alone", (text) => {
  // The good link shares a section with the rejected text, so this also shows that one bad link
  // does not discard the rest.
  expect(citationsIn(`${text} and [1](b.pdf#page=1)`).map(({ path }) => path)).toEqual(["b.pdf"]);
});

test("a link that is still being streamed is not reported", () => {
  // The second link has no closing parenthesis yet.
  expect(citationsIn("[1](a.pdf#page=1) and [2](b.pdf#pa", true)).toHaveLength(1);
});
