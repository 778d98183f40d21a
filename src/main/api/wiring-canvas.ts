/*
 * Carries what happens on a job's canvas from the main page to the agent and to the registries of
 * documents and viewers. A page that wants to speak for a document passes a chain of checks before
 * its viewer is registered, and the revision it was served is then recorded as the viewer's base.
 * Announcements and withdrawals of one page run through a queue keyed by its id. Submissions end
 * up either as a notice or as a prompt that starts a turn.
 */
import { relative, resolve } from "node:path";
import { classifyDocument, resolveViewerKind } from "@kyr/agent-protocol/documents.ts";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { frameNotice } from "@kyr/agent-protocol/notice-frame.ts";
import type { AgentManager } from "@kyr/agent-runtime/tasks/agent-manager.ts";
import {
  CANVAS_SUBMITTED_TAG,
  describeCanvasSubmission,
} from "@kyr/desktop-protocol/canvas-messages.ts";
import type { DesktopEvent } from "@kyr/desktop-protocol/events.ts";
import { isOutsideWorkspace } from "@kyr/desktop-protocol/ipc-errors.ts";
import type { DesktopApi } from "@kyr/desktop-protocol/methods.ts";
import { LONGEST_BREAK_MS } from "@kyr/desktop-protocol/viewer-attention.ts";
import { isHidden } from "@kyr/harness/sandbox/hidden-files.ts";
import { isDeniedRead } from "@kyr/harness/sandbox/manifest.ts";
import { isInside, realpathDeepest, unlessMissing } from "@kyr/node-kit/files.ts";
import { assertAnswers } from "@kyr/node-kit/folder-state.ts";
import { KeyedQueue } from "@kyr/node-kit/keyed-queue.ts";
import { TIMED_OUT, valueWithin } from "@kyr/node-kit/within-time.ts";
import type { PageFrame } from "@kyr/shell/page.ts";
import type { CanvasContextRegistry } from "../canvas/canvas-context.ts";
import { type CanvasStore, registerCanvasPage } from "../canvas/canvas-store.ts";
import type { PageViewer, PageViewerRegistry } from "../live-documents/page-viewer-registry.ts";
import type { OutsideDocuments } from "../workspaces/external-links.ts";
import type { DocumentReaderServices } from "./document-reader.ts";
import { createOutsideDocumentWatch } from "./outside-document-watch.ts";
import type { WiringContext } from "./wiring-context.ts";

/** What the methods of the canvas need. */
export interface CanvasMethodServices extends DocumentReaderServices {
  agentManager: Pick<AgentManager, "postNotice" | "promptFromApplication">;
  canvasStore: CanvasStore;
  canvasContexts: CanvasContextRegistry;
  /** The frame that shows a canvas page, while it is on the canvas. */
  canvasFrameFor(pageId: string): Pick<PageFrame, "sincePress"> | undefined;
  pageViewers: PageViewerRegistry;
  outsideDocuments: Pick<OutsideDocuments, "deniedReads">;
  broadcast: (event: DesktopEvent) => void;
}

type CanvasMethods = Pick<
  DesktopApi,
  | "setCanvasContext"
  | "announceCanvasViewer"
  | "withdrawCanvasViewer"
  | "notifyCanvasOpened"
  | "submitFromCanvas"
  | "registerCanvasPage"
>;

const OUTSIDE = "it lies outside the task's folder";

/** The desktop methods by which the main page reports what happens on a job's canvas. */
export function createCanvasMethods(
  services: CanvasMethodServices,
  context: WiringContext,
): CanvasMethods {
  const { agentManager, diskRevisions, fsBroker, pageViewers, outsideDocuments } = services;
  // An announcement reads the file first, and a withdrawal must not overtake it.
  const changesByPage = new KeyedQueue();
  const watchOutsideDocument = createOutsideDocumentWatch(services.broadcast, context);

  /**
   * Throws unless the page may speak for this document. Whatever it then says is saved, kept and shown
   * to its agent as the document, so it must be one that the job gave to the page and may write itself.
   */
  async function assertGiven(agentId: string, viewer: PageViewer): Promise<void> {
    const { pageId, docPath, kind } = viewer;
    // Gives each refusal the same wording, with the document as the page named it.
    const refusal = (reason: string) => new Error(`A page can't edit "${docPath}": ${reason}.`);
    const root = context.requireWorkspaceRoot(agentId);
    const path = resolve(root, docPath);
    const given = services.canvasStore.get(pageId)?.embedded;
    // Names are compared after resolving them against the root, so "./a.docx" matches an embedded
    // "a.docx". The task must match too, because two tasks can share a folder.
    if (given?.agentId !== agentId || !given.names.some((name) => resolve(root, name) === path)) {
      throw refusal("it does not embed this document");
    }
    // The kind comes from the page, so it is held against the one that the path leads to.
    // "notes.md" announced as "inkwright" is refused.
    if (resolveViewerKind(docPath, classifyDocument(docPath)) !== kind) {
      throw refusal(`files of this kind have no "${kind}" viewer`);
    }
    // Checks that the job itself could write here. An error about the workspace gets the short
    // reason, and others keep their own message.
    await fsBroker.resolveForWrite(root, docPath).catch((error) => {
      throw refusal(isOutsideWorkspace(error) ? OUTSIDE : describeError(error));
    });
    // Links are followed on both sides. Otherwise "link.docx" pointing at ".hidden.docx" would
    // pass by its visible name, or a root reached through a link would seem not to contain its own
    // files.
    const [realRoot, realPath] = [realpathDeepest(resolve(root)), realpathDeepest(path)];
    // Only the part below the root is tested, so a job whose folder lies under a hidden one can
    // still edit its documents.
    const isHiddenInJob = isInside(realPath, realRoot) && isHidden(relative(realRoot, realPath));
    if (isHiddenInJob || isDeniedRead(realPath, outsideDocuments.deniedReads())) {
      throw refusal("hidden files belong to the system and its programs");
    }
  }

  /** Registers the viewer, based on the revision of the file that its page was served. */
  async function announce(agentId: string, viewer: PageViewer): Promise<void> {
    const root = context.requireWorkspaceRoot(agentId);
    // Comes before assertGiven, which looks up real paths below this root synchronously.
    await assertAnswers(root);
    await assertGiven(agentId, viewer);
    const served = services.canvasStore.get(viewer.pageId)?.served;
    const revision = served?.get(resolve(root, viewer.docPath));
    // Looked up before the viewer is registered. That leaves no await between the next two steps,
    // so other code never sees the viewer without its base.
    const key = revision && (await unlessMissing(diskRevisions.keyFor(root, viewer.docPath)));
    const sourceId = pageViewers.announce(agentId, viewer);
    if (key) diskRevisions.record(key, sourceId, revision);
  }

  /** Infinity when nobody has pressed anything in the page, or when it hangs until that is long ago. */
  async function sincePressIn(pageId = ""): Promise<number> {
    const frame = services.canvasFrameFor(pageId);
    // The page is asked for the time, and a hanging page must not hold up the submission for
    // longer than this limit. A missing frame counts as a timeout.
    const since = frame ? await valueWithin(frame.sincePress(), LONGEST_BREAK_MS) : TIMED_OUT;
    return since === TIMED_OUT ? Infinity : since;
  }

  return {
    async setCanvasContext(agentId, canvas) {
      services.canvasContexts.set(agentId, canvas);
      // Called for each new context, so that the watch can follow the change of document and end
      // when an outside one leaves the screen.
      watchOutsideDocument(agentId, canvas);
    },
    registerCanvasPage: async (html, title) =>
      registerCanvasPage(services.canvasStore, html, title),

    announceCanvasViewer: (agentId, pageId, viewer) =>
      changesByPage.run(pageId, () => announce(agentId, { pageId, ...viewer })),
    // Queued under the same key as the announcements, so it runs after those already made. A null
    // path reaches the registry as undefined, which withdraws without naming a document.
    withdrawCanvasViewer: (_agentId, pageId, docPath) =>
      changesByPage.run(pageId, async () => pageViewers.withdraw(pageId, docPath ?? undefined)),

    notifyCanvasOpened: (agentId, docPath) =>
      agentManager.postNotice(agentId, `"${docPath}" was opened on the canvas.`, "canvas-opened"),

    async submitFromCanvas(agentId, submission) {
      const text = describeCanvasSubmission(submission);
      // Measured before the wait for the task to resume, which would otherwise be added to the
      // time since the press.
      const sincePress = await sincePressIn(submission.pageId);
      await context.afterResume(agentId);
      if (submission.mode === "note") {
        // A note is only posted. It doesn't start a turn, unlike the prompt below.
        return agentManager.postNotice(agentId, text, CANVAS_SUBMITTED_TAG);
      }
      const wireText = frameNotice(CANVAS_SUBMITTED_TAG, text);
      // The person sees the plain text, and the agent gets the framed one with its tag.
      const prompt = { displayText: text, wireText, sincePress };
      await agentManager.promptFromApplication(agentId, prompt);
    },
  };
}
