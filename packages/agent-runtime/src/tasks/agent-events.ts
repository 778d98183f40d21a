import type {
  AgentDescriptor,
  ChatMessage,
  ChatPart,
  InboxItem,
} from "@kyr/agent-protocol/domain.ts";
import { HandlerSet } from "@kyr/node-kit/handler-set.ts";

export type AgentEvents = ReturnType<typeof createAgentEvents>;

/** The listeners of each event of the agent manager. */
export function createAgentEvents() {
  return {
    agentUpdated: new HandlerSet<[agent: AgentDescriptor]>(),
    agentRemoved: new HandlerSet<[agentId: string]>(),
    chatSeeded: new HandlerSet<[agentId: string, messages: ChatMessage[]]>(),
    chatRewound: new HandlerSet<[agentId: string, messages: ChatMessage[]]>(),
    chatAppended: new HandlerSet<[agentId: string, message: ChatMessage]>(),
    chatUpdated: new HandlerSet<[agentId: string, messageId: string, parts: ChatPart[]]>(),
    inboxUpdated: new HandlerSet<[items: InboxItem[]]>(),
  };
}

/** The function that adds a listener to an event and returns the function that removes it. */
export function subscriberOf<Arguments extends unknown[]>(event: HandlerSet<Arguments>) {
  return (listener: (...args: Arguments) => void) => event.add(listener);
}
