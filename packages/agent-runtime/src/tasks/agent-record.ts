import type { AccessMode, AgentDescriptor, InboxItem } from "@kyr/agent-protocol/domain.ts";
import type { ProjectedMessage } from "@kyr/agent-protocol/projection.ts";
import type { JobWorkerCore } from "../worker/job-worker-core.ts";
import type { AgentRuntime, TaskChat } from "./task-chat.ts";

/** How a task's process is started. */
export interface SpawnOptions {
  title: string;
  workspaceRoot: string;
  /** Go on with the saved task. */
  resume?: boolean;
  /** The model's id. */
  model?: string;
  thinkingLevel?: string;
  /** Leave the agent free to reach beyond the task's folder. */
  unsafe?: boolean;
}

/** A task that is open in this run of the app. */
export interface AgentRecord {
  readonly id: string;
  readonly title: string;
  readonly workspaceRoot: string;
  /** What kind of workspace that is, as a descriptor says it. */
  readonly workspaceKind: Partial<AgentDescriptor>;
  accessMode: AccessMode;
  /** Counts the changes to what the process may reach. */
  executorRevision: number;
  /** The process was started before the last such change. */
  executorStale: boolean;
  seen: boolean;
  /** Milliseconds since the Unix epoch. */
  lastActivityAt: number;
  worker: JobWorkerCore;
  /** Takes the record's handlers off the worker. */
  unsubscribe: () => void;
  processExited: boolean;
  exit?: { code: number | null } | undefined;
  /** The last problem that the worker told. */
  fault?: string | undefined;
  /** The relaunch under way; whoever needs the process waits for it. */
  recovery?: Promise<void> | undefined;
  readonly taskChat: TaskChat;
  /** The conversation and messages that were published last. */
  conversationId: number | null;
  chat: readonly ProjectedMessage[];
  runtime: AgentRuntime;
  inbox: InboxItem[];
  /** The last published descriptor, in its serialised form. */
  published: string;
}
