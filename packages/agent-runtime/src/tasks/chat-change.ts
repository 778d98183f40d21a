import { isDeepStrictEqual } from "node:util";
import type { ProjectedMessage } from "@kyr/agent-protocol/projection.ts";

/** How a chat changed: it was continued, or it was replaced from some message on. */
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
    .filter((message, place) => !saysTheSame(message, old[place]!));
  return { kind: "continued", updated, appended: current.slice(old.length) };
}

function saysTheSame(a: ProjectedMessage, b: ProjectedMessage): boolean {
  return a === b || isDeepStrictEqual(a.parts, b.parts);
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
