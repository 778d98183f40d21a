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
  if (before.some(({ id }, place) => id !== after[place]?.id)) return { kind: "rewound" };
  const updated = before.flatMap((old, place) => {
    const message = after[place]!;
    return message === old || isDeepStrictEqual(message.parts, old.parts) ? [] : [message];
  });
  return { kind: "continued", updated, appended: after.slice(before.length) };
}
