/*
 * Measures what projecting a conversation costs, one way of doing it against another. The first
 * comparison doubles the length, to show that the cost grows about in proportion. The other two
 * let one shared projector go on from its earlier result, after a change of the live record and
 * after a new entry.
 */
import { compare } from "@kyr/test-kit/bench.ts";
import { type Conversation, createProjector, projectConversation } from "./projection.ts";
import type { WireEntry } from "./wire.ts";

/** Turns of a question, a tool call, its result and an answer, with a card for each call. */
function conversationOf(length: number): Conversation {
  const history = Array.from({ length }, (_, id) => entryAt(id));
  const prompt = (id: number) => ({ method: "confirm", title: "?", toolCallId: `${id}` }) as const;
  const resolved = Object.fromEntries(
    history
      .filter(({ id }) => id % 4 === 1)
      .map(({ id }) => [id, { ...prompt(id), createdAt: id }]),
  );
  // The last 50 entries stand in the history too, so merging the two lists has duplicates to drop.
  const view = { conversation: { id: 1 }, entries: history.slice(-50), docs: {} };
  return { view, history, prompts: { pending: {}, resolved } };
}

function entryAt(id: number): WireEntry {
  const text = [{ type: "text", text: `Words of the message ${id}. `.repeat(20) }];
  const call = [{ type: "toolCall", id: `${id}`, name: "read", arguments: {} }];
  // The remainder picks the step: entry 5 calls tool "5", entry 6 holds its result, entry 7 the
  // answer, and entry 8 begins the next turn.
  const [kind, message] = [
    ["pi.user", { role: "user", content: text }] as const,
    ["pi.assistant", { role: "assistant", content: call }] as const,
    ["pi.tool-result", { role: "toolResult", toolCallId: `${id - 1}`, content: text }] as const,
    ["pi.assistant", { role: "assistant", content: text }] as const,
  ][id % 4]!;
  return { id, kind, model: [message] };
}

function repeat(times: number, run: () => unknown) {
  for (let time = 0; time < times; time++) run();
}

const [short, long] = [conversationOf(2_500), conversationOf(5_000)];

await compare({
  name: "projecting a conversation of 5,000 entries against one of 2,500",
  limit: 2.5,
  // Timed in short rounds, so that the median is one during which no garbage was collected.
  rounds: 601,
  subject: () => projectConversation(long),
  baseline: () => projectConversation(short),
  baselineRuns: 2,
});

/** The conversation with one more word of a streamed reply. */
function withWord(conversation: Conversation): Conversation {
  // Entries, history and prompts stay the same objects, so the projector keeps its settled chat
  // and works on the live record alone.
  const generation = { message: { content: [{ type: "text", text: "word" }] } };
  const docs = { "pi.live": { run: 1, generation } };
  return { ...conversation, view: { ...conversation.view, docs } };
}

const project = createProjector();

await compare({
  name: "one more word of a reply after 5,000 entries against projecting them anew",
  limit: 0.05,
  subject: () => repeat(10, () => project(withWord(long))),
  baseline: () => repeat(10, () => projectConversation(withWord(long))),
});

let growing = long;

function addEntry() {
  const { history } = growing;
  // The new array makes the projector rebuild its settled chat, but the transcript goes on,
  // because the earlier entries are the same objects. Ids start at 0, so the length is the next
  // id.
  growing = { ...growing, history: [...history, entryAt(history.length)] };
}

await compare({
  name: "one more entry after 5,000 against projecting them anew",
  limit: 0.7,
  rounds: 101,
  subject() {
    addEntry();
    project(growing);
  },
  baseline: () => projectConversation(long),
});
