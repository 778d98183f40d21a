import type {
  AgentDescriptor,
  ChatMessage,
  ChatPart,
  InboxItem,
} from "@kyr/agent-protocol/domain.ts";
import { HandlerSet } from "@kyr/node-kit/handler-set.ts";

type Unsubscribe = () => void;

/**
 * What the tasks tell their listeners. Messages and parts are copies, which a listener may keep or
 * change.
 */
export class AgentEvents {
  readonly #agentUpdated = new HandlerSet<[AgentDescriptor]>();
  readonly #agentRemoved = new HandlerSet<[agentId: string]>();
  readonly #chatSeeded = new HandlerSet<[agentId: string, ChatMessage[]]>();
  readonly #chatRewound = new HandlerSet<[agentId: string, ChatMessage[]]>();
  readonly #chatAppended = new HandlerSet<[agentId: string, ChatMessage]>();
  readonly #chatUpdated = new HandlerSet<[agentId: string, messageId: string, ChatPart[]]>();
  readonly #inboxUpdated = new HandlerSet<[InboxItem[]]>();

  onAgentUpdated(handler: (agent: AgentDescriptor) => void): Unsubscribe {
    return this.#agentUpdated.add(handler);
  }

  onAgentRemoved(handler: (agentId: string) => void): Unsubscribe {
    return this.#agentRemoved.add(handler);
  }

  /** Told of the whole chat of a task that was opened. */
  onChatSeeded(handler: (agentId: string, messages: ChatMessage[]) => void): Unsubscribe {
    return this.#chatSeeded.add(handler);
  }

  /** Told of the whole chat when it no longer goes on from what was told before. */
  onChatRewound(handler: (agentId: string, messages: ChatMessage[]) => void): Unsubscribe {
    return this.#chatRewound.add(handler);
  }

  onChatAppended(handler: (agentId: string, message: ChatMessage) => void): Unsubscribe {
    return this.#chatAppended.add(handler);
  }

  onChatUpdated(
    handler: (agentId: string, messageId: string, parts: ChatPart[]) => void,
  ): Unsubscribe {
    return this.#chatUpdated.add(handler);
  }

  /** Told of every item of every open task. */
  onInboxUpdated(handler: (items: InboxItem[]) => void): Unsubscribe {
    return this.#inboxUpdated.add(handler);
  }

  protected emitDescriptorUpdated(descriptor: AgentDescriptor): void {
    this.#agentUpdated.call(descriptor);
  }

  protected emitAgentRemoved(agentId: string): void {
    this.#agentRemoved.call(agentId);
  }

  protected emitChatSeeded(agentId: string, messages: readonly ChatMessage[]): void {
    this.#chatSeeded.call(agentId, structuredClone([...messages]));
  }

  protected emitChatRewound(agentId: string, messages: readonly ChatMessage[]): void {
    this.#chatRewound.call(agentId, structuredClone([...messages]));
  }

  protected emitChatAppended(agentId: string, message: ChatMessage): void {
    this.#chatAppended.call(agentId, structuredClone(message));
  }

  protected emitChatUpdated(agentId: string, { id, parts }: ChatMessage): void {
    this.#chatUpdated.call(agentId, id, structuredClone(parts));
  }

  protected emitInboxItems(items: readonly InboxItem[]): void {
    this.#inboxUpdated.call(items.map((item) => ({ ...item })));
  }
}
