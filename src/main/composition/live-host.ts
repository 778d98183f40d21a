import { mkdir } from "node:fs/promises";
import { homedir } from "node:os";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { TavriRefusalSchema } from "@kyr/desktop-protocol/products.ts";
import type { SettleOutcome } from "@kyr/desktop-protocol/results.ts";
import { JoiningQueue } from "@kyr/node-kit/keyed-queue.ts";
import { removeStaleSockets } from "@kyr/node-kit/socket-files.ts";
import type { LastWorkDecision } from "@kyr/shell/window.ts";
import { isHeadlessHost, LIVE_SOCKET_NAME, liveDocumentSocketPath } from "../app/environment.ts";
import { formatCanvasContext } from "../canvas/canvas-context-text.ts";
import { registerCanvasPage } from "../canvas/canvas-store.ts";
import { attentionOnScreen, dirtyOnScreen } from "../live-documents/held-documents.ts";
import { createLeaving } from "../live-documents/leaving.ts";
import { headlessCallers, type LiveCaller } from "../live-documents/live-callers.ts";
import {
  type LiveDocumentHost,
  type LiveDocumentHostOptions,
  startLiveDocumentHost,
} from "../live-documents/live-document-host.ts";
import {
  keepAllEdits,
  type LiveSaveOutcome,
  type SaveOptions,
  saveOnScreen,
} from "../live-documents/live-document-save.ts";
import { assertSocketPathFitsPlatformCap } from "../live-documents/rpc-server.ts";
import { explainSaveFailure } from "../live-documents/save-problems.ts";
import { createTurnAttention, createTurnFlush } from "../live-documents/turn-hooks.ts";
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

/**
 * The person's work on open documents, and the host through which agents take part in it. If the host
 * fails, the person works on without it.
 */
export function composeLiveHost(services: Services, postNotice: PostNotice) {
  const { env, shell, broadcast, jobRegister } = services;
  const liveCallers = new Map(isHeadlessHost(env) ? headlessCallers(env) : []);
  for (const { agentId, workspaceRoot } of liveCallers.values()) {
    jobRegister.workspaceRootByAgent.set(agentId, workspaceRoot);
  }
  const documents = hostServices(services, liveCallers, postNotice);
  const edits = composeEdits(services, documents);
  let host: LiveDocumentHost | null = null;
  let failure: string | null = null;

  function reportLiveHostFailure(context: string, error: unknown): void {
    console.error(`[main] live-document host ${context}; scripts will route headless`, error);
    host = null;
    failure = describeError(error);
    broadcast({ type: "live-host-unavailable", reason: failure });
  }

  return {
    ...edits,
    ...composeTurnSteps(services, edits),
    liveCallers,
    liveHost: () => host,
    liveHostFailure: () => failure,
    liveDocumentSocket: () => host?.socketPath,

    /** Resolves when the host listens, or when its failure has been reported. */
    async startLiveHost(): Promise<void> {
      try {
        const { userDataFolder } = shell.app;
        const socketPath = liveDocumentSocketPath(env, userDataFolder);
        assertSocketPathFitsPlatformCap(socketPath, process.platform);
        await mkdir(userDataFolder, { recursive: true });
        const onRuntimeError = (error: unknown) =>
          reportLiveHostFailure("failed after starting", error);
        host = await startLiveDocumentHost({ ...documents, socketPath, onRuntimeError });
        removeStaleSockets(userDataFolder, LIVE_SOCKET_NAME);
      } catch (error) {
        reportLiveHostFailure("failed to start", error);
      }
    },

    /** Starts to close the host, after which nothing is saved. A failure is logged. */
    closeLiveHost(): void {
      host?.close().catch((error) => {
        console.error("[main] live-document host teardown failed", error);
      });
      edits.endSaving();
    },
  };
}

/** What the person's own pages do with the edits in open documents. */
function composeEdits(services: Services, documents: Omit<LiveDocumentHostOptions, "socketPath">) {
  const leaving = createLeaving({
    ...documents,
    // A document that leaves the screen is mostly put aside, and not closed.
    askAboutUnsavedChanges: (docPath, problem) =>
      services.askAboutUnsavedChanges(
        docPath,
        problem,
        "“Discard” gives up all edits that are not on disk.",
      ),
    homeFolder: homedir(),
  });
  let hasEnded = false;
  return {
    endSaving(): void {
      hasEnded = true;
    },
    async saveOnScreen(options?: SaveOptions): Promise<LiveSaveOutcome | null> {
      // The person may be giving up the very edits that an autosave wants to write.
      if (hasEnded || (await leaving.hasJustSettled())) return null;
      return saveOnScreen(documents, options);
    },
    dirtyOnScreen: () => dirtyOnScreen(documents),
    attentionOnScreen: () => attentionOnScreen(documents),
    keepEdits: () => keepAllEdits(documents),
    recoveredEdits: () => documents.keptEdits.recover(documents.resolveWritePath),

    /** Settles all edits before a page lets its documents go. */
    settleForPage: (mayAsk: boolean, givenUp?: string): Promise<SettleOutcome> =>
      leaving.settle({ mayAsk, givenUp, returnsConflicts: true }),

    /**
     * Settles all edits before their pages go, and the words that are typed for agents. The person may
     * decide to stay. When nobody can be asked, edits that can't be saved are kept.
     */
    async settleEdits(canAsk: boolean): Promise<LastWorkDecision> {
      const isSettled = canAsk
        ? (await leaving.settle({ mayAsk: true })).status === "settled" &&
          (await settleWords(services))
        : await leaving.saveOrKeep().then(() => true);
      await documents.keptEdits.flush();
      return isSettled ? "leave" : "stay";
    },
  };
}

/** Saves what is typed for agents, or asks about it. Resolves to whether the person leaves. */
async function settleWords(services: Services): Promise<boolean> {
  for (;;) {
    const failure = services.wordKeeper.flush();
    if (failure === undefined) return true;
    const problem = describeError(explainSaveFailure("What you have typed", failure));
    const loss = "Closing the app discards what you have typed for the agent.";
    const answer = await services.askAboutUnsavedChanges("your messages", problem, loss);
    if (answer !== "save") return answer === "discard";
  }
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
    keptEdits: services.keptEdits,
    saves: new JoiningQueue(),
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

/** What the agent manager does before it sends a prompt. */
function composeTurnSteps(
  { canvasContexts, broadcast }: Services,
  edits: ReturnType<typeof composeEdits>,
) {
  const canvasContext = canvasContexts.get;
  const turnAttention = createTurnAttention({
    canvasContext,
    attentionOnScreen: edits.attentionOnScreen,
  });
  return {
    beforeTurn: createTurnFlush({
      canvasContext,
      dirtyOnScreen: edits.dirtyOnScreen,
      async saveOnScreen() {
        // The person asks for an answer, not for a save.
        const outcome = await edits.saveOnScreen({ isUnasked: true });
        if (outcome?.status !== "conflict") return;
        const { agentId, docPath, disk } = outcome;
        broadcast({ type: "document-conflict", agentId, docPath, disk });
      },
    }),
    turnContext: async (agentId: string) =>
      formatCanvasContext(canvasContext(agentId), agentId, await turnAttention(agentId)),
  };
}
