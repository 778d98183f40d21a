import type { AgentDescriptor, ChatMessage, ChatPart } from "@kyr/desktop-protocol/records.ts";

/** An idle, running job on the folder /work/<id>. */
export function job(id: string, fields: Partial<AgentDescriptor> = {}): AgentDescriptor {
  return {
    id,
    title: `Task ${id}`,
    workspaceRoot: `/work/${id}`,
    status: "running",
    state: "idle",
    lastActivityAt: Date.now(),
    seen: true,
    ...fields,
  };
}

/** A chat message written just now. A string stands for a text part. */
export function message(
  id: string,
  role: ChatMessage["role"],
  ...parts: (string | ChatPart)[]
): ChatMessage {
  return {
    id,
    role,
    createdAt: Date.now(),
    parts: parts.map((part) => (typeof part === "string" ? { kind: "text", text: part } : part)),
  };
}
