/*
 * Keeps a table from document path to the context that scripts get and the counter of that
 * document's edits. Registering checks the options, builds the engine for the kind, starts the
 * counting and posts a message; withdrawing stops the counting and removes the entry. Requests
 * find their counter by path, so they need a registered viewer. One page global holds the context
 * of whichever viewer was registered or selected last.
 */
import type { CanvasViewerKind } from "@kyr/desktop-protocol/canvas-messages.ts";
import type { BootstrapContext } from "./context.ts";
import type { LiveOperations } from "./live-operations.ts";
import type { ViewerEngine, ViewerOptions } from "./viewer-engines.ts";

/**
 * Runs in canvas pages as source text. Keeps the viewers that a page has registered, so that the main
 * process can read, script and save them like any other open document.
 */
export function createPageViewers(
  { settings, post, show, errorWith }: BootstrapContext,
  engines: Record<CanvasViewerKind, (options: ViewerOptions) => ViewerEngine>,
  startLiveOperations: (engine: ViewerEngine) => LiveOperations,
) {
  const page = globalThis as { __kyrViewer?: object };
  const docPathPattern = new RegExp(settings.docPathPattern);
  const viewers = new Map<unknown, { context: object; live: LiveOperations }>();
  const refusal = (reason: string) => errorWith(`kyrCanvas.registerViewer: ${reason}`);

  return {
    registerViewer(options: ViewerOptions = {}): void {
      const { docPath, kind } = options;
      if (typeof docPath !== "string" || !docPathPattern.test(docPath)) {
        throw refusal(
          `docPath must be a document path — no scheme or ".." segment; got ${show(docPath)}`,
        );
      }
      if (typeof kind !== "string" || !settings.viewerKinds.includes(kind)) {
        throw refusal(`kind must be one of ${settings.viewerKinds.join(", ")}`);
      }
      if (viewers.has(docPath)) {
        throw refusal(
          `${show(docPath)} is already registered on this page; withdrawViewer it first`,
        );
      }
      // Throws when the instance or editor doesn't fit the kind. Nothing is stored or posted by
      // then, so the page can call again with the same path.
      const engine = engines[kind as CanvasViewerKind](options);
      viewers.set(docPath, { context: engine.context, live: startLiveOperations(engine) });
      page.__kyrViewer = engine.context;
      post({ type: "canvas:viewer-announced", docPath, kind });
    },

    withdrawViewer(docPath: unknown): void {
      const viewer = viewers.get(docPath);
      if (!viewer) return;
      viewer.live.stop();
      viewers.delete(docPath);
      // Another viewer may have been registered or selected since, and its context has to stay.
      // None moves up in place of a deleted one: the global is absent until the next
      // registerViewer or select.
      if (page.__kyrViewer === viewer.context) delete page.__kyrViewer;
      post({ type: "canvas:viewer-withdrawn", docPath });
    },

    /** Makes this document's viewer the one that scripts run against. */
    select(docPath: unknown): boolean {
      const viewer = viewers.get(docPath);
      if (viewer) page.__kyrViewer = viewer.context;
      return viewer !== undefined;
    },

    async handleDocumentRequest(
      docPath: unknown,
      request: { op: unknown; version?: unknown; since?: unknown },
    ) {
      const live = viewers.get(docPath)?.live;
      if (!live) throw errorWith(`no viewer on this page shows ${show(docPath)}`);
      switch (request.op) {
        // Getting here already shows that the path has a viewer, so there is nothing more to
        // answer.
        case "attention":
          return null;
        case "dirty":
          return live.isDirty(request.since);
        case "readBytes":
          return live.readBytes();
        case "markSaved":
          // Throws for a version above the newest export, which reaches the caller as a rejection
          // because this function is async.
          live.markSaved(request.version);
          return null;
        default:
          throw errorWith(`unknown document request ${show(request.op)}`);
      }
    },
  };
}
