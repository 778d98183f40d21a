import type { TavriLiveDocumentRequest } from "@kyr/desktop-protocol/ipc.ts";
import type { LiveDocumentAnnouncement } from "@kyr/desktop-protocol/records.ts";
import type { ShellPage } from "@kyr/shell/page.ts";
import {
  type PeerId,
  peerIdOf,
  type ShellServerTransport,
} from "../pages/shell-server-transport.ts";
import type { EvaluateRequest } from "./evaluate.ts";

/** The id of the source that stands for the main window's page. */
export const WINDOW_SOURCE_ID = "ui";

/** A document as its source announced it. */
export interface AnnouncedDocument {
  announcement: LiveDocumentAnnouncement;
  /** Grows with every announcement, which makes earlier handles stale. */
  generation: number;
}

/** A document whose viewer is loading. */
export interface OpeningDocument {
  agentId: string;
  docPath: string;
  done: Promise<unknown>;
}

/** Something that holds at most one open document and answers requests about it. */
export interface DocumentSource {
  /** The first part of a document handle, so it contains no colon. */
  readonly id: string;
  readonly onScreen: boolean;
  /** True when the app did not read the held copy from disk itself, so its origin is unknown. */
  readonly holdsForeignCopy?: boolean;
  current(): AnnouncedDocument | null;
  /** The current version of a file that the source is about to hold, until `done` has settled. */
  opening?(): OpeningDocument | null;
  request(request: TavriLiveDocumentRequest): Promise<unknown>;
  /** Runs a script against the held document's engine. */
  evaluate?(request: EvaluateRequest): Promise<unknown>;
  /** Ends the viewer if it doesn't answer. Unsaved edits are lost; the document is loaded again. */
  endIfHung?(): Promise<unknown>;
}

/** A source backed by a page that announces what it holds. */
export interface PageDocumentSource extends DocumentSource {
  /** Sets the held document, or none. Every call starts a new generation. */
  announce(announcement: LiveDocumentAnnouncement | null): void;
  announcement(): LiveDocumentAnnouncement | null;
  /** Whether the peer is this source's live page. */
  owns(peer: PeerId): boolean;
}

/** What a page-backed source is made of. */
export interface PageDocumentSourceOptions {
  id: string;
  onScreen: boolean;
  /** The source's page, while it has one. */
  page: () => ShellPage | undefined;
  transport: Pick<ShellServerTransport, "connectPage" | "requestDocument">;
}

/** Creates a source that forwards document requests to a page. */
export function createPageDocumentSource(options: PageDocumentSourceOptions): PageDocumentSource {
  const { id, onScreen, transport } = options;
  if (id.includes(":")) {
    throw new Error(`a document source id may not contain ":", and ${JSON.stringify(id)} does`);
  }
  let generation = 0;
  let held: AnnouncedDocument | null = null;

  function livePage(): ShellPage | undefined {
    const page = options.page();
    return page?.isDestroyed() ? undefined : page;
  }

  return {
    id,
    onScreen,
    current: () => held,
    announcement: () => held?.announcement ?? null,
    announce(announcement) {
      generation += 1;
      held = announcement && { announcement, generation };
    },
    owns(peer) {
      const page = livePage();
      return page !== undefined && peerIdOf(page).key === peer.key;
    },
    async request(request) {
      const page = livePage();
      if (!page) {
        throw new Error("the page holding this document is gone, so the document is not reachable");
      }
      transport.connectPage(page);
      return transport.requestDocument(peerIdOf(page), request);
    },
  };
}
