/*
 * Announces a conversation whose live reply is empty, then answers each input line with a response
 * and an operation that appends one word to that reply.
 */
import { createInterface } from "node:readline";

/** A harness process for measurements: it answers each request, and adds a word to its reply. */
const path = ["pi.live", "generation", "message", "content", 0, "text"];
/**
 * `path` leads from a key of `docs` down to this text, so the nesting of both must agree.
 */
const content = [{ type: "text", text: "" }];
const docs = { "pi.live": { run: 1, generation: { message: { content } } } };
const value = { conversation: { id: 1 }, entries: [], docs };

/**
 * Joins the frames into a single write, so a response and its word leave together.
 */
function send(...frames: object[]) {
  process.stdout.write(frames.map((frame) => `${JSON.stringify(frame)}\n`).join(""));
}

send(
  { type: "hello", protocol: 2, jobId: "job", conversationId: 1 },
  { type: "view", conversationId: 1, value, history: [] },
  { type: "agent", model: null, thinkingLevel: null },
);

for await (const line of createInterface(process.stdin)) {
  const { id } = JSON.parse(line);
  const word = { type: "ops", conversationId: 1, ops: [["append", path, " word"]] };
  send({ type: "response", id, ok: true }, word);
}
