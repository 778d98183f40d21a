import { unframeDeskSelection } from "@kyr/agent-protocol/notice-frame.ts";
import { textOfChatMessage } from "@kyr/agent-protocol/projection.ts";
import type { ChatMessage } from "@kyr/desktop-protocol/records.ts";
import { createStore, useStore } from "../shared/store.ts";

interface Sending {
  readonly agentId: string;
  /** What the chat shows until the agent has taken the message. */
  readonly message: ChatMessage | undefined;
}

const underWay = createStore<readonly Sending[]>([]);

/**
 * Runs what brings a message to a job's agent. The job's chat is busy until the agent has taken it, and
 * shows the prompt if there is one.
 */
export async function whileSending<Result>(
  agentId: string,
  send: () => Promise<Result>,
  prompt?: string,
): Promise<Result> {
  const sending = { agentId, message: prompt === undefined ? undefined : messageOf(prompt) };
  underWay.update((all) => [...all, sending]);
  try {
    return await send();
  } finally {
    underWay.update((all) => all.filter((other) => other !== sending));
  }
}

/** Whether a message is on its way to the job's agent, and the chat with the messages that are. */
export function useMessagesUnderWay(agentId: string, messages: readonly ChatMessage[]) {
  const own = useStore(underWay).filter((sending) => sending.agentId === agentId);
  const unseen = own.flatMap(({ message }) =>
    message && !messages.some((other) => isSame(message, other)) ? message : [],
  );
  return {
    isSending: own.length > 0,
    messages: unseen.length > 0 ? [...messages, ...unseen] : messages,
  };
}

function messageOf(prompt: string): ChatMessage {
  const { text, selection } = unframeDeskSelection(prompt);
  return {
    id: `under-way:${crypto.randomUUID()}`,
    role: "user",
    parts: [{ kind: "text", text }],
    createdAt: Date.now(),
    ...(selection.length > 0 && { selection }),
  };
}

/** Whether the agent has taken a message, before the main process says so. */
function isSame(sent: ChatMessage, message: ChatMessage): boolean {
  if (message.role !== "user" || message.createdAt < sent.createdAt) return false;
  return textOfChatMessage(message) === textOfChatMessage(sent);
}
