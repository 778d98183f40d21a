import { TurnAnnouncement } from "@kyr/agent-ui/chat/turn-announcement.tsx";
import { type CSSProperties, memo, useEffect } from "react";
import { chatDocked, chatPresentation } from "../chat/chat-presentation.ts";
import { focusedCitation, followCitation } from "../chat/citation-navigation.ts";
import { unverifiedCitation } from "../chat/citation-records.ts";
import { JobChat } from "../chat/job-chat.tsx";
import type { JobChatHost } from "../chat/job-chat-actions.ts";
import {
  deskFolderSelection,
  deskSelection,
  removeFromDeskSelection,
  scopePrompt,
} from "../desk/desk-selection.ts";
import { restoreScope } from "../desk/unsent-scope.ts";
import { openPersonalFile } from "../jobs/job-start.ts";
import { openSettings } from "../jobs/navigation.ts";
import { defaultModel, modelOptions } from "../shared/account-status.ts";
import { reportAs, reportIpcError } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { locationOf } from "../shared/job-location.ts";
import {
  chatMessages,
  fsGeneration,
  selectedAgent,
  selectedIndexReport,
} from "../shared/selection.ts";
import { derive, useStore } from "../shared/store.ts";
import { type HeaderSurroundings, JobHeading, PaneHeader } from "./pane-header.tsx";

const CHAT_HOST: JobChatHost = {
  openCitation: followCitation,
  openMcpServers: () => openSettings("mcp-servers"),
  openModelProviders: () => openSettings("api-key"),
  reportError: reportIpcError,
  scopePrompt,
  restoreScope,
};

const selectedDocuments = derive([deskSelection], (paths) => [...paths]);
const selectedFolders = derive([deskFolderSelection], (folders) => [...folders.values()]);

/** Explains why a working job shows no output. The job's own notice takes precedence. */
const preparationNotice = derive([selectedAgent, selectedIndexReport], (agent, report) => {
  const entry = report?.entries.find(({ status }) => status === "preparing");
  return entry && agent?.state === "working"
    ? `Preparing ${entry.path} so I can read it…`
    : undefined;
});

const isUnseenOnScreen = derive(
  [selectedAgent, chatPresentation],
  (agent, presentation) => agent?.seen === false && presentation !== "hidden",
);

interface ChatPaneProps extends HeaderSurroundings {
  agentId: string;
  /** The pane's part of the split, while the main area is split. */
  splitStyle?: CSSProperties;
}

/** The selected job's chat. While it floats or is hidden the pane has no width, but stays mounted. */
export function ChatPane({ agentId, splitStyle, inlineTitleBar, leadingInset }: ChatPaneProps) {
  const docked = useStore(chatDocked);
  return (
    <>
      {!docked && <UndockedChatAnnouncement key={agentId} />}
      <div
        ref={adoptKeyboard}
        data-testid="chat-pane"
        aria-hidden={!docked}
        inert={!docked}
        className={`motion-pane min-w-0 flex-1 overflow-clip ${docked ? "max-w-full" : "max-w-0 opacity-0"}`}
        style={splitStyle}
      >
        {useStore(isUnseenOnScreen) && <MarkJobRead agentId={agentId} />}
        <div className="flex h-full min-w-70 flex-col">
          <PaneHeader inlineTitleBar={inlineTitleBar && docked} leadingInset={leadingInset}>
            <SelectedJobHeading />
          </PaneHeader>
          <UnverifiedCitationLine />
          <div className="flex min-h-0 flex-1 flex-col">
            <SelectedJobChat agentId={agentId} />
          </div>
        </div>
      </div>
    </>
  );
}

/**
 * Speaks for a chat that floats or is hidden. Its own view is gone while it changes its size, also when it comes
 * forward for a question.
 */
function UndockedChatAnnouncement() {
  const isWorking = useStore(selectedAgent)?.state === "working";
  return <TurnAnnouncement messages={useStore(chatMessages)} busy={isWorking} />;
}

/** Focuses the chat's composer when the focus was lost with the closing new-task screen. */
function adoptKeyboard(pane: HTMLElement | null): void {
  if (document.activeElement === document.body) pane?.querySelector("textarea")?.focus();
}

const SelectedJobChat = memo(function SelectedJobChat({ agentId }: { agentId: string }) {
  return (
    <JobChat
      agentId={agentId}
      agent={useStore(selectedAgent)}
      messages={useStore(chatMessages)}
      modelOptions={useStore(modelOptions)}
      defaultModel={useStore(defaultModel)}
      fallbackNotice={useStore(preparationNotice)}
      fsGeneration={useStore(fsGeneration)}
      host={CHAT_HOST}
      selectedDocuments={useStore(selectedDocuments)}
      selectedFolders={useStore(selectedFolders)}
      onRemoveSelectedDocument={removeFromDeskSelection}
      focusedCitation={useStore(focusedCitation)}
      onOpenPersonalFile={openPersonalFile}
    />
  );
});

function SelectedJobHeading() {
  const agent = useStore(selectedAgent);
  return <JobHeading title={agent?.title ?? ""} location={agent && locationOf(agent)} />;
}

function UnverifiedCitationLine() {
  const docPath = useStore(unverifiedCitation);
  if (docPath === undefined) return null;
  return (
    <p
      role="status"
      className="wrap-anywhere border-b bg-support-warning-subtler px-4 py-2 text-support-warning-strong text-xs"
    >
      That citation could not be verified against <span className="font-mono">{docPath}</span> — it
      names an element that is not in the document. Opened the cited page anyway; check it yourself.
    </p>
  );
}

/** Tells the main process that the person has seen the job. */
function MarkJobRead({ agentId }: { agentId: string }) {
  useEffect(() => {
    desktop().markSeen(agentId).catch(reportAs("markSeen"));
  }, [agentId]);
  return null;
}
