import { frameDeskSelection, unframeDeskSelection } from "@kyr/agent-protocol/notice-frame.ts";
import type { ChatWindowProps } from "@kyr/agent-ui/chat/chat-window.tsx";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import type { CitationPassage } from "@kyr/desktop-protocol/records.ts";
import { importChosenDocument, importDroppedFiles } from "../shared/dropped-files.ts";
import { whileSending } from "./messages-under-way.ts";

/** What the page around a job's chat does for it. It must keep its identity across renders. */
export interface JobChatHost {
  openCitation(target: CitationPassage, docPath: string): void;
  openMcpServers(): void;
  openModelProviders(): void;
  /** `action` is the name of the desktop method that failed. */
  reportError(action: string, error: unknown): void;
  /** Frames the text with the desk's selection and clears that. Without one, returns the same text. */
  scopePrompt(text: string): string;
  /** Selects again what an unsent prompt was framed with. */
  restoreScope(agentId: string, prompt: string): void;
}

/** The job whose chat the callbacks serve. */
interface ChatJob {
  agentId: string;
  /** The job has no process, for example because its folder was missing when it was selected. */
  isOnlySaved: boolean;
}

/** The chat window's callbacks, as desktop calls for one job. */
export function jobActions(
  ipc: DesktopClient,
  { agentId, isOnlySaved }: ChatJob,
  host: JobChatHost,
) {
  const reportAs = (action: string) => (error: unknown) => host.reportError(action, error);
  const openLink = (target: string) =>
    void ipc.openExternalLink(target, agentId).catch(reportAs("openExternalLink"));

  const open = async () => {
    if (isOnlySaved) await ipc.resumeAgent(agentId);
  };

  /** Sends a message at once: the main process keeps it while the job is being opened. */
  async function openAndSend(prompt: string): Promise<void> {
    const opening = Promise.allSettled([open()]);
    try {
      await ipc.sendPrompt(agentId, prompt);
    } catch (error) {
      const [opened] = await opening;
      throw opened.status === "rejected" ? opened.reason : error;
    }
  }

  /** Rewinds to just before a message of the person's and sends it again, with new words if given. */
  async function resend(messageId: string, text?: string): Promise<void> {
    const scoped = text === undefined ? undefined : host.scopePrompt(text);
    let unsent: string | undefined;
    try {
      await whileSending(agentId, async () => {
        await open();
        const rewound = await ipc.rewindToMessage(agentId, messageId);
        const original = unframeDeskSelection(rewound.text);
        // New words keep the selection of the message they replace, unless another is selected now.
        const keepsSelection = text !== undefined && scoped === text;
        const prompt = keepsSelection ? frameDeskSelection(text, original.selection) : scoped;
        const resent = prompt ?? rewound.text;
        unsent = resent;
        await whileSending(agentId, () => ipc.sendPrompt(agentId, resent), resent);
      });
    } catch (error) {
      host.reportError("rewindToMessage", error);
      const prompt = unsent ?? scoped;
      if (prompt !== undefined) host.restoreScope(agentId, prompt);
    }
  }

  return {
    onSend(text) {
      const prompt = host.scopePrompt(text);
      whileSending(agentId, () => openAndSend(prompt), prompt).catch((error) => {
        host.reportError("sendPrompt", error);
        host.restoreScope(agentId, prompt);
      });
    },
    onRetryMessage: (messageId) => void resend(messageId),
    onEditMessage: (messageId, text) => void resend(messageId, text),
    onStop: () => void ipc.abortAgent(agentId).catch(reportAs("abortAgent")),
    onDecision: (requestId, decision) =>
      void ipc.respondToRequest(agentId, requestId, decision).catch(reportAs("respondToRequest")),
    onModelChange: (modelId, thinkingLevel) =>
      void open()
        .then(() => ipc.setAgentModel(agentId, modelId, thinkingLevel))
        .catch(reportAs("setAgentModel")),
    // The picker waits for this promise, and must learn that the mode has not changed.
    onAccessModeChange: (mode) =>
      ipc.setAgentAccessMode(agentId, mode).catch((error) => {
        host.reportError("setAgentAccessMode", error);
        throw error;
      }),
    onCitationClick: host.openCitation,
    onOpenExternalLink: openLink,
    onOpenExternalDocument: openLink,
    onOpenMcpServers: host.openMcpServers,
    onOpenModelProviders: host.openModelProviders,
  } satisfies Partial<ChatWindowProps>;
}

/** The chat window's callbacks that need the job's folder. */
export function workspaceActions(ipc: DesktopClient, workspaceRoot: string) {
  return {
    selectionThumbnail: (path) =>
      ipc.documentThumbnail(path.startsWith("/") ? path : `${workspaceRoot}/${path}`),
    onDropDocuments: (files) => importDroppedFiles(ipc, files, workspaceRoot),
    onChooseDocument: () => importChosenDocument(ipc, workspaceRoot),
  } satisfies Partial<ChatWindowProps>;
}
