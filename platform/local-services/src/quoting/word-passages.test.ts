import { expect, test } from "vitest";
import type { Message } from "../gateway/conversation.ts";
import { passagesIn } from "./passages.ts";
import { quotingModel } from "./quoting-model.ts";

const TARGET = "lease.docx#page=1&block=1a2b3c4d";

test("a Word block is quoted without its deleted words, comments and markup", () => {
  const block = "The **rent** is {--low--}{++high++}{>>Ann: Really?<<}[^1]<br>from May.";
  expect(passagesIn(`(numbered list, level 1)\n${TARGET}\t${block}`)).toMatchObject([
    { target: TARGET, text: "The rent is high from May." },
  ]);
});

test("what stands under a Word heading is read from its block, since there are no pages", () => {
  const messages: Message[] = [
    { kind: "person", text: "What about parking?" },
    { kind: "call", id: "1", name: "search_documents", arguments: "" },
    { kind: "result", callId: "1", text: `1 passage found in 1 document.\n${TARGET}\t7. Parking` },
  ];
  expect(quotingModel({ messages, tools: ["search_documents", "read"] })).toEqual([
    { kind: "call", name: "read", arguments: { path: "lease.docx", block: "1a2b3c4d" } },
  ]);
});
