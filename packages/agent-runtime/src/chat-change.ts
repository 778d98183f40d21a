import { isDeepStrictEqual } from "node:util";
import type { ProjectedMessage } from "@kyr/agent-protocol/projection.ts";

/** What became of a chat: it went on, or it is another one from some message on. */
export type ChatChange =
  | { kind: "continued"; updated: ProjectedMessage[]; appended: ProjectedMessage[] }
  | { kind: "rewound" };

export function chatChange(
  before: readonly ProjectedMessage[],
  after: readonly ProjectedMessage[],
): ChatChange {
  const start = sharedLength(before, after);
  const old = before.slice(start);
  const current = after.slice(start);
  if (old.some(({ id }, place) => id !== current[place]?.id)) return { kind: "rewound" };
  const updated = current
    .slice(0, old.length)
    .filter(({ parts }, place) => !isDeepStrictEqual(parts, old[place]!.parts));
  return { kind: "continued", updated, appended: current.slice(old.length) };
}

/** How many messages at the beginning of both chats are the same objects. */
export function sharedLength(
  before: readonly ProjectedMessage[],
  after: readonly ProjectedMessage[],
): number {
  let length = 0;
  while (length < before.length && before[length] === after[length]) length++;
  return length;
}
