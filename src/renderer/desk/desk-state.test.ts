/*
 * Checks how documents are found in a transcript, from single path strings up to whole
 * conversations. One shared transcript mixes tool calls with citations, so the same mentions can
 * be read as working paths, as activity and as the history before a later answer.
 */
import { message } from "@kyr/agent-ui/testing/records.ts";
import type { ChatPart } from "@kyr/desktop-protocol/records.ts";
import { expect, test } from "vitest";
import {
  candidates,
  deskActivity,
  deskWorkingPaths,
  singleDocumentAnswerCitation,
  workspaceDocumentPath,
} from "./desk-state.ts";

function call(args: unknown, status: "running" | "ok" = "ok"): ChatPart {
  return { kind: "tool-call", toolCallId: "1", toolName: "read", args, status };
}

// The root matches only as a whole folder: `/ws2/b.pdf` doesn't start with `/ws/`, stays absolute
// and is refused for its empty first segment.
test.each([
  ["/ws/a/b.pdf", "/ws", "a/b.pdf"],
  ["/ws/a/b.pdf", "/ws/", "a/b.pdf"],
  ["./a/b.pdf", "", "a/b.pdf"],
  ["/ws2/b.pdf", "/ws", null],
  ["/b.pdf", "", null],
  ["a/../b.pdf", "", null],
  ["a//b.pdf", "", null],
  [".git/b.pdf", "", null],
  ["node_modules/b.pdf", "", null],
  ["C:/x.pdf", "", null],
  ["https://example.com/x.pdf", "", null],
  ["a\\b.pdf", "", null],
  ["a\0.pdf", "", null],
])("%j under %j is the document %j", (candidate, root, path) => {
  expect(workspaceDocumentPath(candidate, root)).toBe(path);
});

test("a command's words are candidates, with quoted runs kept whole", () => {
  const command = `cat "my lease.pdf" 'an offer.pdf' b.pdf`;
  // The key `run` comes twice, as a text and as its own single word. The number and the null give
  // nothing.
  expect(candidates({ run: [command, 3, null] })).toEqual([
    ...["run", "run"],
    ...[command, "cat", "my lease.pdf", "an offer.pdf", "b.pdf"],
  ]);
  expect(candidates(undefined)).toEqual([]);
});

/**
 * `b.pdf` is named by a call and cited twice, once with a block. `q1.pdf` is a bare name, while
 * `reports/q1.pdf` belongs to the running call.
 */
const TRANSCRIPT = [
  message("1", "user", "Compare them."),
  message(
    "2",
    "assistant",
    call({ path: "/ws/b.pdf", hint: "q1.pdf" }),
    "See [1](./gone.pdf#page=1), [2](b.pdf#page=2) and [3](b.pdf#page=1&block=0123456789abcdef).",
    call({ path: "./reports/q1.pdf", query: "notice" }, "running"),
  ),
];

test("working paths are the named files in order, then the selection", () => {
  expect(deskWorkingPaths(TRANSCRIPT, ["z.pdf", "b.pdf"], "/ws")).toEqual([
    "b.pdf",
    "q1.pdf",
    "gone.pdf",
    "reports/q1.pdf",
    "z.pdf",
  ]);
});

test("an index of thousands of documents uses only those that are cited", () => {
  // With 5000 names the text is over the limit of 1000 and isn't split. Whole, it ends in a line
  // break, so it doesn't pass as a file name either.
  const content = Array.from({ length: 5000 }, (_, index) => `- ${index}.pdf\n`).join("");
  const messages = [
    message("1", "assistant", call({ path: "index.md", content }), "See [1](7.pdf#page=1)."),
  ];
  expect(deskWorkingPaths(messages, [])).toEqual(["index.md", "7.pdf"]);
});

test("tool calls count for listed documents only, citations for all", () => {
  const activity = deskActivity(TRANSCRIPT, ["reports/q1.pdf", "b.pdf", "other.pdf"], "/ws");
  // `q1.pdf` drops out because no listed path is spelled that way; `gone.pdf` is unlisted but
  // cited.
  expect(activity.used).toEqual(["b.pdf", "gone.pdf", "reports/q1.pdf"]);
  expect([...activity.reading]).toEqual(["reports/q1.pdf"]);
  expect(Object.fromEntries(activity.cited)).toEqual({ "gone.pdf": 1, "b.pdf": 2 });
  // Of the two citations of `b.pdf`, the one with a block names a passage; a page alone doesn't.
  expect([...activity.passages].map(([path, list]) => [path, list.length])).toEqual([["b.pdf", 1]]);
});

// `a.md` and `./a.md` count as one document, so the first case still has a single one to open.
test.each<[string, (string | ChatPart)[], string | undefined]>([
  ["the located one", ["[1](a.md) [2](./a.md#page=1&lines=2-3)"], "./a.md#page=1&lines=2-3"],
  ["the first of unlocated ones", ["[1](a.pdf#page=2) [2](a.pdf#page=3)"], "a.pdf#page=2"],
  ["none for two documents", ["[1](a.pdf#page=2) [2](b.pdf#page=3)"], undefined],
  ["none after a stop", ["[1](a.pdf#page=2)", { kind: "stopped" }], undefined],
  ["none without a citation", ["Nothing found."], undefined],
])("the citation to open after an answer: %s", (_name, parts, href) => {
  // The earlier answer cites two other documents. The new user message must cut it off, or no case
  // would have a single document.
  const messages = [
    ...TRANSCRIPT,
    message("3", "user", "And?"),
    message("4", "assistant", ...parts),
  ];
  expect(singleDocumentAnswerCitation(messages, "/ws")?.href).toBe(href);
});
