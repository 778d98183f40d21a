import "../../../../../src/renderer/styles.css";
import { textOfChatMessage } from "@kyr/agent-protocol/projection.ts";
import type { ChatMessage } from "@kyr/desktop-protocol/records.ts";
import type { ReactNode } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { PlinthProvider } from "../../plinth/plinth-provider.tsx";
import { message } from "../../testing/records.ts";
import { ChatWindow, type ChatWindowProps } from "../chat-window.tsx";
import { found, streaming, thinking, toolCall } from "./chat-records.ts";

const ANSWER = `Either party may end the lease with **sixty days' notice** [1](lease.pdf#page=3&block=a1).

- The notice must be in writing, and counts from its receipt [2](lease.pdf#page=3&block=a2).
- Rent that has been paid in advance is not refunded.`;

/** What each awkward answer of the bench repeats. */
const AWKWARD = {
  paragraphs: "An ordinary paragraph of a long answer, with a few words more.\n\n",
  table: "| Clause | Rent | Term |\n|---|---|---|\n| 4.2 | 1,200 | 5 years |\n",
  "list after a table": "- The rent is due on the first day of the month.\n",
  footnotes: "The term is five years.[^1]\n\n[^1]: See the lease.\n\n",
  "brackets before colons": "Use `a[i]: number` for **[Party A]:** and others.\n\n",
  "unclosed brackets": "See [the lease (clause [4 and *others ",
  formulas: "$$\\sum_{i=1}^n x_i^2 * y_{i_1}$$ and $a_i$ ",
  "one word": "gattaca",
};

export type AwkwardText = keyof typeof AWKWARD;

function awkwardText(kind: AwkwardText, length: number): string {
  const start = kind === "list after a table" ? AWKWARD.table + "| a | b | c |\n".repeat(30) : "";
  return start + AWKWARD[kind].repeat(length / AWKWARD[kind].length);
}

const ignore = () => {};

const HANDLERS: Omit<ChatWindowProps, "jobId" | "messages"> = {
  onSend: ignore,
  onDecision: ignore,
  onCitationClick: ignore,
  onRetryMessage: ignore,
  onEditMessage: ignore,
  checkPath: async () => ({ exists: true }),
  resolveGrounding: async (_, queries) => queries.map(() => found({ p: 0.9 })),
};

const root = createRoot(document.getElementById("root")!);
let jobId = "";
let messages: ChatMessage[] = [];

function draw(screen: ReactNode): void {
  flushSync(() => root.render(screen));
}

function drawChat(shown: ChatMessage[]): void {
  draw(
    <PlinthProvider>
      <ChatWindow {...HANDLERS} jobId={jobId} messages={shown} busy />
    </PlinthProvider>,
  );
}

function newJob(length: number): void {
  jobId = crypto.randomUUID();
  messages = Array.from({ length }, (_, index) =>
    index % 2 === 0
      ? message(`${jobId}-${index}`, "user", `How can lease ${index} be ended?`)
      : message(`${jobId}-${index}`, "assistant", thinking("Look"), toolCall("read"), ANSWER),
  );
}

/** Resolves once the next frame has been painted. */
function painted(): Promise<void> {
  return new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
}

const actions = {
  /** Switches to a job, draws its last screen, and leaves it again. */
  async visitJob(length: number) {
    newJob(length);
    drawChat(messages);
    await painted();
    drawChat([]);
  },
  /** The same for the job's texts as plain paragraphs. */
  async visitPlainText(length: number) {
    newJob(length);
    draw(messages.map((each) => <p key={each.id}>{textOfChatMessage(each)}</p>));
    await painted();
    draw(null);
  },
  /** Shows a job, and waits until its whole transcript has been drawn. */
  async openJob(length: number) {
    newJob(length);
    drawChat(messages);
    do await painted();
    while (!document.querySelector(`[data-testid="message-${messages[0]!.id}"]`));
  },
  /** Streams an answer into the open job, and lays out every word. */
  streamWords(count: number) {
    for (let words = 1; words <= count; words++) {
      drawChat([
        ...messages,
        message("last", "assistant", streaming(`${ANSWER}${" word".repeat(words)}`)),
      ]);
    }
  },
  /** Streams an answer of this many characters, until its end is on screen. */
  async streamText(length: number, kind: AwkwardText = "paragraphs") {
    const text = awkwardText(kind, length);
    for (let end = length / 10; end <= length; end += length / 10) {
      drawChat([message("last", "assistant", streaming(text.slice(0, end)))]);
      await painted();
    }
    drawChat([message("last", "assistant", streaming(`${text}\n\nThe end`))]);
    do await painted();
    while (!document.body.textContent.includes("The end"));
    drawChat([]);
  },
  /** Shows one paragraph with this many citations until they are graded. */
  async showCitations(count: number) {
    const sentences = Array.from(
      { length: count },
      (_, n) => `Clause ${n} binds both [${n}](a.pdf#page=1&block=b${n}).`,
    );
    drawChat([message("cited", "assistant", sentences.join(" "))]);
    do await painted();
    while (document.querySelector("[data-citation-grounding=unverified]"));
    drawChat([]);
  },
};

/** What the bench can ask of this page, as the global `chatBench`. */
export type ChatBenchActions = typeof actions;

Object.assign(window, { chatBench: actions });
