/*
 * Times the chat in a built page, each case as a ratio between a subject and a baseline that must
 * stay under its limit. Both sides are driven through one helper that calls chatBench inside the
 * page. The cases run in turn on the same two pages, so each inherits what the last one drew.
 */
import { join } from "node:path";
import { compare } from "@kyr/test-kit/bench.ts";
import type { Page } from "playwright-core";
import { buildPage } from "../testing/built-page.ts";
import type { AwkwardText, ChatBenchActions } from "./testing/bench-page.tsx";

const chat = await buildPage(join(import.meta.dirname, "testing"), "bench-page.html");
const [subject, baseline] = [await chat.open(), await chat.open()];

await compare({
  name: "switching to 2,000 messages against drawing their text as plain elements",
  limit: 3,
  subject: () => run(subject, "visitJob", 2000),
  baseline: () => run(baseline, "visitPlainText", 2000),
});

await compare({
  name: "a paragraph of 3,000 citations against one of 750",
  // Linear growth would give 4, quadratic 16.
  limit: 6,
  subject: () => run(subject, "showCitations", 3000),
  baseline: () => run(baseline, "showCitations", 750),
});

// Both jobs are opened before the comparison, so only the streaming is timed.
await run(subject, "openJob", 2000);
await run(baseline, "openJob", 20);
await compare({
  name: "streamed words after 2,000 messages against after 20",
  limit: 1.5,
  rounds: 15,
  subject: () => run(subject, "streamWords", 100),
  baseline: () => run(baseline, "streamWords", 100),
});

const awkward: AwkwardText[] = [
  "table",
  "list after a table",
  "footnotes",
  "brackets before colons",
  "unclosed brackets",
  "formulas",
  "one word",
];
for (const kind of awkward) {
  await compare({
    name: `an answer of 100,000 characters that streams in, ${kind} against paragraphs`,
    limit: 4,
    rounds: 3,
    subject: () => run(subject, "streamText", 100_000, kind),
    baseline: () => run(baseline, "streamText", 100_000),
  });
}

await chat.close();

function run(
  page: Page,
  action: keyof ChatBenchActions,
  amount: number,
  kind?: AwkwardText,
): Promise<void> {
  // Without a kind, JSON.stringify gives undefined and the page evaluates, for example,
  // chatBench.visitJob(2000, undefined).
  return page.evaluate(`chatBench.${action}(${amount}, ${JSON.stringify(kind)})`);
}
