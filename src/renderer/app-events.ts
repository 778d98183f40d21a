import { classifyDocument } from "@kyr/agent-protocol/documents.ts";
import type { AgentDescriptor, AppAction } from "@kyr/desktop-protocol/records.ts";
import { openMenuNewTask } from "./account/menu-commands.ts";
import { noteRefusal } from "./account/refusals.ts";
import { receiveAuthStatus } from "./account/sign-in.ts";
import {
  closeActiveTab,
  openFile,
  recordFileChange,
  removeCanvas,
} from "./canvas/canvas-operations.ts";
import { panelError } from "./canvas/canvas-store.ts";
import { awaitCaret, enterDocument, isInPane, leaveForChat } from "./canvas/document-keyboard.ts";
import {
  noticeChatActivity,
  reportSelectedAgent,
  setChatPresentation,
} from "./chat/chat-presentation.ts";
import { followCitation } from "./chat/citation-navigation.ts";
import { undoDelete } from "./jobs/job-deletion.ts";
import { openPersonalFile } from "./jobs/job-start.ts";
import { deselectAgent, openSettings } from "./jobs/navigation.ts";
import { closePreview } from "./jobs/preview-host.ts";
import { modelAuthStatus } from "./shared/account-status.ts";
import { reportIpcError } from "./shared/app-toasts.ts";
import { routeEvents } from "./shared/desktop-events.ts";
import { inboxItems, indexReports, upsertAgent } from "./shared/jobs.ts";
import { fsGeneration, selectedAgentId, transcript } from "./shared/selection.ts";

/** A change to the list of jobs. */
export type AgentsChange = (list: readonly AgentDescriptor[]) => readonly AgentDescriptor[];

/** Turns the main process's events into changes of the stores. Returns the function that stops it. */
export function routeAppEvents(changeAgents: (change: AgentsChange) => void): () => void {
  return routeEvents("app", {
    "agent-updated": ({ agent }) => changeAgents((list) => upsertAgent(list, agent)),
    "agent-removed": ({ agentId }) => {
      changeAgents((list) => list.filter(({ id }) => id !== agentId));
      undoDelete(agentId);
      deselectAgent(agentId);
      removeCanvas(agentId);
    },
    "chat-appended": ({ agentId, message }) => {
      transcript.append(agentId, message);
      noticeChatActivity(agentId, message.parts);
    },
    "chat-updated": ({ agentId, messageId, parts }) => {
      transcript.update(agentId, messageId, parts);
      noticeChatActivity(agentId, parts);
    },
    "inbox-updated": ({ items }) => inboxItems.set(items),

    "external-document-open-requested": ({ agentId, docPath, readOnly }) =>
      void enterDocument(openFile(docPath, classifyDocument(docPath), { agentId, readOnly })),
    "viewer-meter-refused": ({ message }) => panelError.set(message),
    "fs-changed": ({ agentId, change }) => {
      if (agentId === selectedAgentId.get()) fsGeneration.update((generation) => generation + 1);
      if (change) recordFileChange(agentId, change);
    },
    "document-index": ({ agentId, report }) =>
      indexReports.update((reports) => new Map(reports).set(agentId, report)),

    "app-action-requested": ({ action }) => carryOut(action),
    "new-task-requested": openMenuNewTask,
    "auth-changed": ({ status }) => void receiveAuthStatus(status),
    "model-auth-changed": ({ status }) => modelAuthStatus.set(status),
    "tavri-refused": ({ refusal }) => noteRefusal(refusal),
  });
}

/** Does what the menu or the floating chat asks of the window. */
function carryOut(action: AppAction): void {
  switch (action.kind) {
    case "chat-presentation":
      // An applied presentation is this window's own report, which the broadcast brings back.
      if (action.applied) break;
      if (action.presentation === "overlay") leaveForChat();
      setChatPresentation(action.presentation);
      if (action.presentation === "hidden") void enterDocument(Promise.resolve());
      break;
    case "open-citation":
      followCitation(action.target, action.docPath);
      break;
    case "open-personal-file":
      if (action.agentId === selectedAgentId.get()) void openPersonalFile();
      break;
    case "open-mcp-servers":
      openSettings("mcp-servers");
      break;
    case "open-model-providers":
      openSettings("api-key");
      break;
    case "report-failure":
      reportIpcError(action.method, new Error(action.message));
      break;
    case "close-tab":
      if (action.isInViewer || isInPane()) void enterDocument(closeActiveTab());
      else void closeActiveTab();
      closePreview();
      break;
    case "await-caret":
      void awaitCaret();
      break;
    case "report-chat-overlay":
      reportSelectedAgent();
      break;
    default:
      throw new Error(`unhandled app action: ${JSON.stringify(action satisfies never)}`);
  }
}
