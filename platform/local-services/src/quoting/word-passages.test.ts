/*
 * Feeds results in the form that the document tools give, each line a target, a tab and the text,
 * to the quoting code and checks what comes out. Some tests call passagesIn alone and compare its
 * passages. The others hand quotingModel a conversation that ends in tool results and check its
 * next step: a further call, or an answer with its quote and citation.
 */
import { expect, test } from "vitest";
import type { Message } from "../gateway/conversation.ts";
import { support } from "../judge/grading.ts";
import { passagesIn } from "./passages.ts";
import { quotingModel } from "./quoting-model.ts";

/**
 * Tests that need several places append a digit, which lengthens the block's id and so keeps the
 * targets apart.
 */
const TARGET = "lease.docx#page=1&block=1a2b3c4d";

test("a Word block is quoted without its deleted words, comments and markup", () => {
  const block = "The **rent** is {--low--}{++high++}{>>Ann: Really?<<}[^1]<br>from May.";
  expect(passagesIn(`(numbered list, level 1)\n${TARGET}\t${block}`)).toMatchObject([
    { target: TARGET, text: "The rent is high from May." },
  ]);
});

test("a cell of a Word table is quoted with its row, whether it was found or read", () => {
  const row = "Rossi & Co. | | 1,663.40";
  // The first target gets its row from the note above it. The next three are cells of one row,
  // joined with " | ", where the empty one leaves "| |". "(text)" ends the table, or the last line
  // would count as a cell.
  const result = [
    "(columns: Supplier | Net | Gross)",
    `(row: ${row})`,
    `${TARGET}1\t1,663.40`,
    "(table 0123456789abcdef, row 2)",
    ...["Rossi & Co.", "", "1,663.40"].map((cell, at) => `${TARGET}${at + 2}\t${cell}`),
    "(text)",
    `${TARGET}5\tAll are paid.`,
  ].join("\n");
  // The lengths must match too, so the three cells give one passage, under the first cell's
  // target.
  expect(passagesIn(result)).toMatchObject([
    { target: `${TARGET}1`, text: row },
    { target: `${TARGET}2`, text: row },
    { target: `${TARGET}5`, text: "All are paid." },
  ]);
});

test.each([
  "- 900 € remain after tax.",
  "> 5 % is waived.",
  "It costs 900 €*, plus 19 %* tax.",
  "2**10 bytes are 2*2**9.",
  "Die Mieter*innen zahlen an die Vermieter*innen.",
])("the signs beside the figures of %j are quoted", (text) => {
  expect(passagesIn(`${TARGET}\t${text}`)).toMatchObject([{ text }]);
});

test("the text under a Word heading is read by its block, since there are no pages", () => {
  const messages: Message[] = [
    { kind: "person", text: "What about parking?" },
    { kind: "call", id: "1", name: "search_documents", arguments: "" },
    { kind: "result", callId: "1", text: `1 passage found in 1 document.\n${TARGET}\t7. Parking` },
  ];
  // Path and block both come from the target of the heading that was found; its page is left out.
  expect(quotingModel({ messages, tools: ["search_documents", "read"] })).toEqual([
    { kind: "call", name: "read", arguments: { path: "lease.docx", block: "1a2b3c4d" } },
  ]);
});

test.each([
  ["What does clause 4.2 say?", "{#4.1} Keys are handed over on the first day."],
  ["What does clause 4 say?", "{#4} Rent"],
])("%s is answered with the clause's text, without its automatic number", (question, before) => {
  const lines = [
    before,
    "{#Section 4.2} The tenant pays monthly.",
    "{#5} Pets",
    "{#5.1} Dogs are banned.",
  ];
  const text = lines.map((line, at) => `${TARGET}${at}\t${line}`).join("\n");
  // With the search and the reading both done, the next step is the answer.
  const messages: Message[] = [
    { kind: "person", text: question },
    ...["search_documents", "read"].flatMap((name): Message[] => [
      { kind: "call", id: name, name, arguments: "" },
      { kind: "result", callId: name, text: `4 passages found in 1 document.\n${text}` },
    ]),
  ];
  const answer = JSON.stringify(quotingModel({ messages, tools: ["search_documents", "read"] }));
  const [quote] = /“.*?”/.exec(answer)!;
  expect(quote).toBe("“The tenant pays monthly.”");
  expect(support(quote, ["The tenant pays monthly."])).toBeGreaterThan(0.9);
  expect(answer).not.toMatch(/Keys|Dogs/);
});

test.each([
  ["How long is the notice period?", "sixty days' notice.", true],
  ["How high is the deposit?", "The deposit is 900 euros.", false],
  ["What about dogs?", "Dogs are allowed in the garden.", true],
])(
  "%s is answered by %j, and what is only proposed is named as such",
  (question, end, isProposed) => {
    const text = [
      "Either party may terminate on {--ninety--}{++sixty++} days' notice. The deposit is 900 euros.",
      "Dogs are allowed{-- in the house and--} in the garden.",
    ];
    const lines = text.map((line, at) => `${TARGET}${at}\t${line}`).join("\n");
    const messages: Message[] = [
      { kind: "person", text: question },
      ...["search_documents", "grep"].flatMap((name): Message[] => [
        { kind: "call", id: name, name, arguments: "" },
        { kind: "result", callId: name, text: `2 passages found in 1 document.\n${lines}` },
      ]),
    ];
    const [answer] = quotingModel({ messages, tools: ["search_documents"] });
    const quote = `${end}” [1](${TARGET}${question.includes("dogs") ? 1 : 0})`;
    const remark = isProposed ? " This includes changes that nobody has accepted yet." : "";
    // The line break shows that nothing follows the quote when no remark is expected. The remark
    // goes by the quoted sentence and not its block: the deposit shares a block with the changed
    // notice period, yet reads the same without the changes.
    expect(answer).toMatchObject({ text: expect.stringContaining(`${quote}${remark}\n`) });
  },
);
