import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { TavriRefusalSchema } from "@kyr/desktop-protocol/products.ts";
import { removeStaleSockets } from "@kyr/node-kit/socket-files.ts";
import type { LastWorkDecision } from "@kyr/shell/window.ts";
import { isHeadlessHost, LIVE_SOCKET_NAME, liveDocumentSocketPath } from "../app/environment.ts";
import { formatCanvasContext } from "../canvas/canvas-context-text.ts";
import { registerCanvasPage } from "../canvas/canvas-store.ts";
import { headlessCallers, type LiveCaller } from "../live-documents/live-callers.ts";
import {
  type LiveDocumentHost,
  type LiveDocumentHostOptions,
  startLiveDocumentHost,
} from "../live-documents/live-document-host.ts";
import { assertSocketPathFitsPlatformCap } from "../live-documents/rpc-server.ts";
import {
  askBeforeClosing,
  keepUnsaved,
  saveOnScreenOrKeep,
  saveOrKeepAllEdits,
  settleAllEdits,
} from "../live-documents/settle-edits.ts";
import { createTurnAttention, createTurnFlush } from "../live-documents/turn-hooks.ts";
import { createUnsavedCopies } from "../live-documents/unsaved-copies.ts";
import type { NativeDialogs } from "../window/native-dialogs.ts";
import { documentOpenPath } from "../workspaces/external-links.ts";
import type { Account } from "./account.ts";
import type { Base } from "./base.ts";
import type { Canvas } from "./canvas.ts";
import type { LiveDocuments } from "./live-documents.ts";
import type { Workspaces } from "./workspaces.ts";

type Services = Base & Workspaces & Account & Canvas & LiveDocuments & NativeDialogs;

export type LiveHost = ReturnType<typeof composeLiveHost>;

/** Tells a job's agent something, under the notice's tag. */
export type PostNotice = (agentId: string, text: string, tag: string) => Promise<void>;

/** The live-document host with its callers. If it fails, the app continues without it. */
export function composeLiveHost(services: Services, postNotice: PostNotice) {
  const { env, shell, broadcast, jobRegister } = services;
  const liveCallers = new Map(isHeadlessHost(env) ? headlessCallers(env) : []);
  for (const { agentId, workspaceRoot } of liveCallers.values()) {
    jobRegister.workspaceRootByAgent.set(agentId, workspaceRoot);
  }
  const { askAboutUnsavedChanges } = services;
  const unsavedCopies = createUnsavedCopies(join(shell.app.userDataFolder, "unsaved-edits"));
  const documents = {
    ...hostServices(services, liveCallers, postNotice),
    askAboutUnsavedChanges,
    unsavedCopies,
  };
  let host: LiveDocumentHost | null = null;
  let failure: string | null = null;
  let settling: Promise<LastWorkDecision> | undefined;
  let hasEnded = false;

  function reportLiveHostFailure(context: string, error: unknown): void {
    console.error(`[main] live-document host ${context}; scripts will route headless`, error);
    host = null;
    failure = describeError(error);
    broadcast({ type: "live-host-unavailable", reason: failure });
  }

  return {
    liveCallers,
    liveHost: () => host,
    liveHostFailure: () => failure,
    liveDocumentSocket: () => host?.socketPath,
    ...composeTurnSteps(services, () => host),

    /** Resolves when the host listens, or when its failure has been reported. */
    async startLiveHost(): Promise<void> {
      try {
        const { userDataFolder } = shell.app;
        const socketPath = liveDocumentSocketPath(env, userDataFolder);
        assertSocketPathFitsPlatformCap(socketPath, process.platform);
        await mkdir(userDataFolder, { recursive: true });
        const onRuntimeError = (error: unknown) =>
          reportLiveHostFailure("failed after starting", error);
        host = {
          ...(await startLiveDocumentHost({ ...documents, socketPath, onRuntimeError })),
          async saveOnScreen(options) {
            // The person may be giving up the very edits that an autosave wants to write.
            if (hasEnded || (await settling) === "leave") return null;
            return saveOnScreenOrKeep(documents, options);
          },
        };
        removeStaleSockets(userDataFolder, LIVE_SOCKET_NAME);
      } catch (error) {
        reportLiveHostFailure("failed to start", error);
      }
    },

    askBeforeClosing: (docPath: string) => askBeforeClosing(documents, docPath),
    keepUnsavedEdits: () => keepUnsaved(documents),
    recoveredEdits: () => unsavedCopies.recover(),

    /**
     * Saves the edits in all open documents before their pages go. The person is asked about those
     * that can't be saved, and may decide to stay. When nobody can be asked, copies are kept of them.
     */
    async settleEdits(canAsk: boolean): Promise<LastWorkDecision> {
      if (canAsk) {
        settling = settleAllEdits(documents).finally(() => {
          settling = undefined;
        });
        return settling;
      }
      await saveOrKeepAllEdits(documents);
      return "leave";
    },

    /** Starts to close the host, after which nothing is saved. A failure is logged. */
    closeLiveHost(): void {
      host?.close().catch((error) => {
        console.error("[main] live-document host teardown failed", error);
      });
      hasEnded = true;
    },
  };
}

function hostServices(
  services: Services,
  liveCallers: ReadonlyMap<string, LiveCaller>,
  postNotice: PostNotice,
): Omit<LiveDocumentHostOptions, "socketPath"> {
  const { fsBroker, outsideDocuments, jobRegister, broadcast } = services;
  return {
    sources: services.documentSources,
    documentsInView: services.canvasContexts.documentsInView,
    workspaceRootFor: async (agentId) => jobRegister.requireWorkspaceRoot(agentId),
    diskRevisions: services.diskRevisions,
    resolveWritePath: (root, subpath) => fsBroker.resolveForWrite(root, subpath),
    isLinkedRoot: services.isLinkedRoot,
    resolveCaller: (token) => (typeof token === "string" && liveCallers.get(token)) || null,
    canvas: {
      registerCanvasPage: (...page) => registerCanvasPage(services.canvasStore, ...page),
      requestCanvas: services.requestCanvasOp,
      resolveDocumentOpen: (root, path) => documentOpenPath(fsBroker, outsideDocuments, root, path),
    },
    bundleService: async (agentId) => jobRegister.bundleServiceForAgent(agentId),
    onDocumentIndexReport: (agentId, report) =>
      broadcast({ type: "document-index", agentId, report }),
    onCreditRefusal: (_agentId, refusal) =>
      void services.auth.noteRefusal(TavriRefusalSchema.parse(refusal)),
    onOverwritten(agentId, docPath) {
      const text = `The person kept their own version of "${docPath}", which has replaced the file. What you or another program had changed in it meanwhile is gone, so read it again.`;
      postNotice(agentId, text, "document-overwritten").catch((error) => {
        console.error("[main] the agent was not told that a file was overwritten", error);
      });
    },
    async onSaved(agentId, docPath, version) {
      const root = jobRegister.requireWorkspaceRoot(agentId);
      const change = { docPath, version, origin: "ui.save" } as const;
      broadcast({ type: "fs-changed", agentId, root, change });
    },
  };
}

/** What the agent manager does before it sends a prompt. Without a host nothing is on screen. */
function composeTurnSteps(
  { canvasContexts, broadcast }: Services,
  liveHost: () => LiveDocumentHost | null,
) {
  const canvasContext = canvasContexts.get;
  const turnAttention = createTurnAttention({
    canvasContext,
    attentionOnScreen: async () => liveHost()?.attentionOnScreen() ?? null,
  });
  return {
    beforeTurn: createTurnFlush({
      canvasContext,
      dirtyOnScreen: async () => liveHost()?.dirtyOnScreen() ?? null,
      async saveOnScreen() {
        const outcome = await liveHost()?.saveOnScreen();
        if (outcome?.status !== "conflict") return;
        const { agentId, docPath, disk } = outcome;
        broadcast({ type: "document-conflict", agentId, docPath, disk });
      },
    }),
    turnContext: async (agentId: string) =>
      formatCanvasContext(canvasContext(agentId), agentId, await turnAttention(agentId)),
  };
}
