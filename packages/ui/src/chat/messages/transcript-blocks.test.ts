/*
 * Checks how messages are cut into blocks, and that sections hold the same blocks while unchanged
 * ones are reused. Blocks are compared as short labels in the first table, and whole in the test
 * of the sections.
 */
import type { ChatMessage } from "@kyr/desktop-protocol/records.ts";
import { expect, test } from "vitest";
import { message } from "../../testing/records.ts";
import { streaming, thinking, toolCall } from "../testing/chat-records.ts";
import { buildTranscript } from "./transcript-blocks.ts";
import { sectionsOf } from "./transcript-sections.ts";

const [think, call] = [thinking("Hm"), toolCall("read")];

// A label gives the block's kind, its key and its number of parts. The key names the message and
// index of the first part, so "activity a:1 ×2" starts at the second part of "a", after the blank
// text at index 0.
test.each<[string, ChatMessage[], string[]]>([
  [
    "an answer separates two runs of steps",
    [
      message("u", "user", "hi"),
      message("a", "assistant", think, call, "x"),
      message("b", "assistant", call),
    ],
    ["message u:0 ×1", "activity a:0 ×2", "message a:2 ×1", "activity b:0 ×1"],
  ],
  [
    "a run continues into the next message",
    [message("a", "assistant", think, call), message("b", "assistant", call, "x", "y")],
    ["activity a:0 ×3", "message b:1 ×2"],
  ],
  [
    "a blank text splits nothing",
    [message("a", "assistant", " ", call, "\n", call)],
    ["activity a:1 ×2"],
  ],
  [
    "an empty text that still streams does",
    [message("a", "assistant", call, streaming(""), call)],
    ["activity a:0 ×1", "message a:1 ×1", "activity a:2 ×1"],
  ],
  ["only the assistant has runs", [message("s", "system", think, "x")], ["message s:0 ×2"]],
])("%s", (_, messages, blocks) => {
  expect(
    buildTranscript(messages).map(({ kind, key, parts }) => `${kind} ${key} ×${parts.length}`),
  ).toEqual(blocks);
});

/**
 * The pattern repeats every five messages, one of them empty. The call in m0 starts a run that
 * goes on through m1 to m4, until the text in m4 ends it, so runs cross many message borders.
 */
const LONG = Array.from({ length: 200 }, (_, index) =>
  message(
    `m${index}`,
    "assistant",
    ...([["text", call], [call], [], [" ", think], [call, "text"]][index % 5] ?? []),
  ),
);

test("sections hold the same blocks as the whole transcript", () => {
  const sections = sectionsOf(LONG);
  // With a single section the comparison below would prove little.
  expect(sections.length).toBeGreaterThan(5);
  expect(sections.flatMap(({ blocks }) => blocks)).toEqual(buildTranscript(LONG));
});

// Sections are compared by reference, so an equal but rebuilt section counts as renewed. The copy
// shares all messages but m101, which lies inside a run. The expected [true] demands both that
// exactly one section is new and that it holds m101.
test("a changed message renews its own section only", () => {
  const before = sectionsOf(LONG);
  const after = sectionsOf(LONG.with(101, message("m101", "assistant", think)));
  const renewed = after.filter((section, index) => section !== before[index]);
  expect(renewed.map(({ messages }) => messages.some(({ id }) => id === "m101"))).toEqual([true]);
});
