import { ChatWindow, type ChatWindowProps } from "@kyr/agent-ui/chat/chat-window.tsx";
import { useIpc } from "@kyr/agent-ui/ipc-context.tsx";
import type { AgentDescriptor, ChatMessage } from "@kyr/desktop-protocol/records.ts";
import { useMemo } from "react";
import { keptDrafts } from "../shared/kept-words.ts";
import { useCitationChecks } from "./citation-checks.ts";
import { type JobChatHost, jobActions, workspaceActions } from "./job-chat-actions.ts";
import { useMessagesUnderWay } from "./messages-under-way.ts";

type PassedThrough = Pick<
  ChatWindowProps,
  | "messages"
  | "modelOptions"
  | "onOpenPersonalFile"
  | "selectedDocuments"
  | "selectedFolders"
  | "onRemoveSelectedDocument"
  | "focusedCitation"
  | "isAnnouncedElsewhere"
>;

interface JobChatProps extends PassedThrough {
  agentId: string;
  /** Ignored while it is still the record of another job. */
  agent?: AgentDescriptor;
  /** The model shown when the job names none. */
  defaultModel?: string;
  /** The notice shown when the job has none of its own. */
  fallbackNotice?: string;
  /** Grows with each change in the job's folder. */
  fsGeneration: number;
  host: JobChatHost;
}

/** The chat of one job, bound to the desktop client. Both the window and the overlay show it. */
export function JobChat(props: JobChatProps) {
  const {
    agentId,
    agent: record,
    defaultModel,
    fallbackNotice,
    fsGeneration,
    host,
    ...passed
  } = props;
  const ipc = useIpc();
  const agent = record?.id === agentId ? record : undefined;
  const root = agent?.workspaceRoot;
  const checks = useCitationChecks(ipc, agentId, fsGeneration);
  const isWorking = agent?.state === "working";
  const { isSending, messages } = useMessagesUnderWay(agentId, props.messages);
  const isOnlySaved = agent?.status === "idle-resumable";
  const actions = useMemo(
    () => jobActions(ipc, { agentId, isOnlySaved }, host),
    [ipc, agentId, isOnlySaved, host],
  );
  const folderActions = useMemo(() => (root ? workspaceActions(ipc, root) : {}), [ipc, root]);

  return (
    <ChatWindow
      {...passed}
      {...checks}
      {...actions}
      {...folderActions}
      {...chatJobProps(agent, props, actions.onAccessModeChange)}
      messages={messages}
      busy={isWorking || isSending}
      // What failed before the message that is being sent is over.
      failure={agent && !isSending ? unreportedFailure(agent, props.messages.at(-1)) : undefined}
      // A turn that has not begun can't be stopped.
      onStop={isWorking ? actions.onStop : undefined}
      jobId={agentId}
      drafts={keptDrafts(ipc, agentId)}
    />
  );
}

/** What the chat window shows of the job's record. */
function chatJobProps(
  agent: AgentDescriptor | undefined,
  { defaultModel, fallbackNotice }: JobChatProps,
  onAccessModeChange: ChatWindowProps["onAccessModeChange"],
): Partial<ChatWindowProps> {
  const isRunning = agent?.status === "running";
  const isSample = agent?.sampleAgreement === true;
  return {
    notice: agent?.notice ?? fallbackNotice,
    model: agent?.model ?? defaultModel,
    thinkingLevel: agent?.thinkingLevel,
    linkedFiles: agent?.linkedFiles === true,
    accessMode: isRunning ? (agent.accessMode ?? "sandboxed") : undefined,
    onAccessModeChange: isRunning ? onAccessModeChange : undefined,
    sampleAgreement: isSample,
    citationSourceLabel: isSample ? sampleCitationLabel : undefined,
  };
}

/** Why the job stopped, unless its last message says so already. */
function unreportedFailure(agent: AgentDescriptor, last: ChatMessage | undefined) {
  if (agent.state !== "error") return undefined;
  const reported = last?.parts.some(
    (part) => part.kind === "error" && part.message === agent.error,
  );
  return reported ? undefined : (agent.error ?? "No cause was reported.");
}

/** Invites a new user to open the clause that the sample's first answer rests on. */
function sampleCitationLabel(docPath: string, passage: string): string | undefined {
  const isNoticeClause = docPath === "Sample agreement.docx" && /^\s*5\.\s*Notice\b/i.test(passage);
  return isNoticeClause ? `Open clause 5, Notice, in ${docPath}` : undefined;
}
