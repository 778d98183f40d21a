import { ChatOverlayCard, ChatPill } from "@kyr/agent-ui/chat/chat-overlay.tsx";
import { useSeededTranscript } from "@kyr/agent-ui/chat/use-transcript.ts";
import { useIpc } from "@kyr/agent-ui/ipc-context.tsx";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import type { DesktopEvent } from "@kyr/desktop-protocol/events.ts";
import { presentIpcError } from "@kyr/desktop-protocol/present-ipc-error.ts";
import type { AgentDescriptor, AppAction } from "@kyr/desktop-protocol/records.ts";
import type { ModelOption } from "@kyr/desktop-protocol/results.ts";
import { guardPageUntilPressed } from "@kyr/node-kit/press-guard.ts";
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useFsGeneration } from "./chat/citation-checks.ts";
import { JobChat } from "./chat/job-chat.tsx";
import type { JobChatHost } from "./chat/job-chat-actions.ts";
import { leaveForDocument } from "./shared/leaving-text.ts";
import { useSwallowStrayFileDrops } from "./shared/stray-file-drops.ts";

type Overlay = Omit<Extract<DesktopEvent, { type: "chat-overlay-changed" }>, "type">;

/**
 * The page of the floating chat. It shares no memory with the window's page: events tell it what to
 * show, and what concerns the window goes back as an app action.
 */
export function ChatOverlayApp() {
  const ipc = useIpc();
  const [{ agentId, kind, unread }, setOverlay] = useState<Overlay>({ kind: null, unread: false });
  const { messages, append, update, follow } = useSeededTranscript(ipc, agentId);
  const agent = useJobRecord(ipc, agentId);
  const models = useModelChoices(ipc);
  const fsGeneration = useFsGeneration(ipc, agentId);
  const host = useMemo(() => overlayHost(ipc), [ipc]);
  const isSummoned = useSwitchOfKinds(kind);
  // The job whose card somebody has called up. Until the window has made room for that, it lies unseen under the pill,
  // and takes what is typed.
  const [opening, setOpening] = useState<string>();
  useSwallowStrayFileDrops();

  useEffect(() => {
    const stop = ipc.on((event) => {
      if (event.type === "chat-appended") append(event.agentId, event.message);
      if (event.type === "chat-updated") update(event.agentId, event.messageId, event.parts);
      if (event.type !== "chat-overlay-changed") return;
      follow(event.agentId);
      setOverlay(event);
      const isStillPill = event.kind === "pill";
      setOpening((id) => (isStillPill && id === event.agentId ? id : undefined));
    });
    requestAction(ipc, { kind: "report-chat-overlay" });
    return stop;
  }, [ipc, append, update, follow]);

  if (kind === null || agentId === undefined) return null;
  const title = agent?.title ?? "Chat";
  const present = (presentation: "overlay" | "hidden") =>
    requestAction(ipc, { kind: "chat-presentation", presentation });
  const summon = () => {
    flushSync(() => setOpening(agentId));
    focusLast("textarea");
    isSummoned.current = true;
    present("overlay");
  };
  return (
    <main className="h-full">
      <h1 className="sr-only">{title}</h1>
      {kind === "pill" && <ChatPill title={title} unread={unread} onSummon={summon} />}
      {(kind === "card" || opening === agentId) && (
        <ChatOverlayCard
          title={title}
          isUnderPill={kind === "pill"}
          onHide={() => {
            leaveForDocument();
            present("hidden");
          }}
        >
          <JobChat
            {...models}
            agentId={agentId}
            agent={agent}
            messages={messages}
            fsGeneration={fsGeneration}
            host={host}
            onOpenPersonalFile={() => requestAction(ipc, { kind: "open-personal-file", agentId })}
            isAnnouncedElsewhere
          />
        </ChatOverlayCard>
      )}
    </main>
  );
}

/**
 * Gives the card the focus if the returned flag says that the person has called it up. The view may be hidden before,
 * which moves the focus to the window.
 *
 * A pill that becomes a card by itself, for a question of the agent, covers what the person may be clicking.
 */
function useSwitchOfKinds(kind: Overlay["kind"]) {
  const isSummoned = useRef(false);
  const lastShown = useRef(kind);
  useLayoutEffect(() => {
    if (kind === null) return;
    const isOpened = kind === "card" && lastShown.current === "pill";
    lastShown.current = kind;
    if (!isSummoned.current) return isOpened ? guardPageUntilPressed() : undefined;
    isSummoned.current = false;
    if (kind === "card") focusLast("textarea");
  }, [kind]);
  return isSummoned;
}

function focusLast(selector: string): void {
  [...document.querySelectorAll<HTMLElement>(selector)].at(-1)?.focus();
}

function overlayHost(ipc: DesktopClient): JobChatHost {
  return {
    openCitation: (target, docPath) =>
      requestAction(ipc, { kind: "open-citation", target, docPath }),
    openMcpServers: () => requestAction(ipc, { kind: "open-mcp-servers" }),
    openModelProviders: () => requestAction(ipc, { kind: "open-model-providers" }),
    reportError(method, error) {
      const { headline: message } = presentIpcError(error);
      requestAction(ipc, { kind: "report-failure", method, message });
    },
    scopePrompt: (text) => text,
    restoreScope: () => {},
  };
}

/** The job's record. After a change of job the old one stays until the new one has been listed. */
function useJobRecord(ipc: DesktopClient, agentId: string | undefined) {
  const [agent, setAgent] = useState<AgentDescriptor>();
  useEffect(() => {
    if (agentId === undefined) return setAgent(undefined);
    let followed = true;
    ipc.listAgents().then(
      (agents) => followed && setAgent(agents.find(({ id }) => id === agentId)),
      // The job's next update brings its record.
      () => {},
    );
    const unsubscribe = ipc.on((event) => {
      if (event.type !== "agent-updated") return;
      const { id } = event.agent;
      setAgent((held) => (id === agentId || id === held?.id ? event.agent : held));
    });
    return () => {
      followed = false;
      unsubscribe();
    };
  }, [ipc, agentId]);
  return agent;
}

/** The models on offer and the default one, fetched again whenever a model sign-in changes. */
function useModelChoices(ipc: DesktopClient) {
  const [defaultModel, setDefaultModel] = useState<string>();
  const [modelOptions, setModelOptions] = useState<readonly ModelOption[]>([]);
  useEffect(() => {
    let latest = 0;
    const fetchChoices = () => {
      const mine = ++latest;
      ipc.getModelAuthStatus().then(
        ({ model }) => mine === latest && setDefaultModel(model ?? undefined),
        (error) => logFailure("getModelAuthStatus", error),
      );
      ipc.listModelOptions().then(
        (options) => mine === latest && setModelOptions(options),
        (error) => logFailure("listModelOptions", error),
      );
    };
    fetchChoices();
    return ipc.on(({ type }) => type === "model-auth-changed" && fetchChoices());
  }, [ipc]);
  return { defaultModel, modelOptions };
}

function requestAction(ipc: DesktopClient, action: AppAction): void {
  ipc
    .requestAppAction(action)
    .catch((error) => logFailure(`requestAppAction ${action.kind}`, error));
}

/** Only logs the failure, of which the person need not know. */
function logFailure(action: string, error: unknown): void {
  console.error(`${action}:`, presentIpcError(error));
}
