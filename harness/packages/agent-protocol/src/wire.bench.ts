import { compare } from "@kyr/test-kit/bench.ts";
import { parseFrame } from "./wire.ts";

// The frames of a streamed reply: one small change each.
const lines = Array.from({ length: 10_000 }, (_, index) =>
  JSON.stringify({
    type: "ops",
    conversationId: 1,
    ops: [["append", ["pi.live", "generation", "message", "content", 0, "text"], ` word${index}`]],
  }),
);

await compare({
  name: "reading 10,000 streamed frames against JSON.parse",
  limit: 2,
  rounds: 21,
  // Frames are dropped at once, as they are in a real stream.
  subject() {
    for (const line of lines) parseFrame(line);
  },
  baseline() {
    for (const line of lines) JSON.parse(line);
  },
});
