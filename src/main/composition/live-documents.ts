/*
 * Gathers the places where a document can be open, which are the main page, the native viewers and
 * the pages agents write, and the stores for disk revisions and unsaved edits. The lists of
 * sources let the live host search them all in the same way. What the main page has reported is
 * dropped whenever that page is replaced.
 */
import { join } from "node:path";
import { canonicalise } from "@kyr/agent-protocol/live-document-paths.ts";
import { assertAnswers } from "@kyr/node-kit/folder-state.ts";
import type { ShellPage } from "@kyr/shell/page.ts";
import { createDiskRevisions } from "../live-documents/disk-revisions.ts";
import { KeptEdits } from "../live-documents/kept-edits.ts";
import {
  createPageDocumentSource,
  type DocumentSource,
  WINDOW_SOURCE_ID,
} from "../live-documents/page-document-source.ts";
import { createPageViewerRegistry } from "../live-documents/page-viewer-registry.ts";
import type { ShellServerTransport } from "../pages/shell-server-transport.ts";
import type { Account } from "./account.ts";
import type { Base } from "./base.ts";
import type { Canvas } from "./canvas.ts";

export type LiveDocuments = ReturnType<typeof composeLiveDocuments>;

/** The sources that hold open documents, and the revisions that their copies are based on. */
export function composeLiveDocuments(
  services: Base & Account & Canvas & { transport: ShellServerTransport },
  viewerSources: readonly DocumentSource[],
) {
  const { mainWindow, transport, canvasContexts } = services;
  const windowDocumentSource = createPageDocumentSource({
    id: WINDOW_SOURCE_ID,
    onScreen: true,
    // Looked up at each use, because there may be no window yet or a new one.
    page: () => mainWindow()?.page,
    transport,
  });
  const pageViewers = createPageViewerRegistry({
    frameFor: services.canvasFrameFor,
    aiAuthor: services.currentAiAuthor,
  });
  const windowSources = [windowDocumentSource, ...viewerSources];

  // A newly loaded page has reported nothing, so the canvas contexts and the window's announced
  // document would otherwise describe the page before it.
  function forgetPageReports(): void {
    canvasContexts.resetForNewWindow();
    windowDocumentSource.announce(null);
  }

  return {
    windowDocumentSource,
    pageViewers,
    /** The main page's source, then those of the native viewers. */
    windowSources,
    // Built anew at each call, because the page viewers can change while the window's sources stay
    // fixed. Window sources come first.
    documentSources: () => [...windowSources, ...pageViewers.sources()],
    diskRevisions: createDiskRevisions(async (path) => {
      // Must pass before the path is resolved. If it rejects, no canonical path is given.
      await assertAnswers(path);
      return canonicalise(path);
    }),
    keptEdits: new KeptEdits(
      join(services.shell.app.userDataFolder, "unsaved-edits"),
      services.files.copyThread,
    ),
    /** Forgets what the main page has reported, now and whenever it loads a new document. */
    followMainPage(page: ShellPage): void {
      forgetPageReports();
      // Each call adds a listener, so call it once for each page.
      page.on("navigated", forgetPageReports);
    },
  };
}
