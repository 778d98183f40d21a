import { randomBytes } from "node:crypto";
import { CANVAS_SCHEME } from "@kyr/desktop-protocol/canvas-messages.ts";
import type { DiskRevision } from "@kyr/desktop-protocol/records.ts";
import type { RegisteredCanvasPage } from "@kyr/desktop-protocol/results.ts";
import type { EmbeddedDocuments } from "./embedded-documents.ts";

interface StoredPage {
  html: string;
  title: string;
  /** They are read anew whenever the page is served, so the HTML is stored without them. */
  embedded?: EmbeddedDocuments | undefined;
  /** The revisions by path in which the page was last served those. */
  served?: ReadonlyMap<string, DiskRevision>;
}

/** The pages that agents have written, kept in memory for the life of the process. */
export interface CanvasStore {
  /** Stores a page under a new, unguessable id and returns the id. Throws once the store is full. */
  put(html: string, title: string, embedded?: EmbeddedDocuments): string;
  get(pageId: string): StoredPage | undefined;
  /** In the order in which the pages were put. */
  ids(): string[];
  clear(): void;
}

/** How much HTML all pages may have together, in characters: an agent may write pages without end. */
const MAX_TOTAL_LENGTH = 300_000_000;

/** Creates an empty store. */
export function createCanvasStore(maxTotalLength = MAX_TOTAL_LENGTH): CanvasStore {
  const pages = new Map<string, StoredPage>();
  let totalLength = 0;
  return {
    put(html, title, embedded) {
      if (totalLength + html.length > maxTotalLength) {
        throw new Error(
          "The app holds as many pages as it can. A restart makes room for new ones.",
        );
      }
      totalLength += html.length;
      const pageId = randomBytes(24).toString("hex");
      pages.set(pageId, { html, title, embedded });
      return pageId;
    },
    get: (pageId) => pages.get(pageId),
    ids: () => [...pages.keys()],
    clear() {
      pages.clear();
      totalLength = 0;
    },
  };
}

/** The id is the host, so that every page is an origin of its own. */
export function canvasPageOrigin(pageId: string): string {
  return `${CANVAS_SCHEME}://${pageId}`;
}

/** The one address under which a page is served. */
export function canvasPageUrl(pageId: string): string {
  return `${canvasPageOrigin(pageId)}/`;
}

/** Stores a page and returns its id and address. */
export function registerCanvasPage(
  store: Pick<CanvasStore, "put">,
  html: string,
  title: string,
  embedded?: EmbeddedDocuments,
): RegisteredCanvasPage {
  const pageId = store.put(html, title, embedded);
  return { pageId, url: canvasPageUrl(pageId) };
}
