import type { CanvasViewerKind } from "@kyr/desktop-protocol/canvas-messages.ts";
import type { TavriLiveDocumentRequest } from "@kyr/desktop-protocol/ipc.ts";
import type { ScriptTarget } from "@kyr/shell/page.ts";
import { z } from "zod";
import { type EvaluateRequest, embedJson, runEvaluate } from "./evaluate.ts";
import type { AnnouncedDocument, DocumentSource } from "./page-document-source.ts";

/** What every viewer in a canvas page can do. */
const CAPABILITIES = ["current-bytes", "operate-in-place"] as const;

const WHEN_ABANDONED =
  "The page is still showing the document, but this script's work on it did not complete — a script that loops or awaits something that never settles is the usual cause.";

const DocumentReplySchema = z.discriminatedUnion("ok", [
  z.object({ ok: z.literal(true), value: z.unknown().optional() }),
  z.object({ ok: z.literal(false), error: z.string() }),
]);

const PageLiveBytesSchema = z.object({
  bytes: z.union([
    z.instanceof(Uint8Array),
    z.instanceof(ArrayBuffer).transform((buffer) => new Uint8Array(buffer)),
  ]),
  version: z.number(),
});

/** A document viewer that a canvas page embeds. */
export interface PageViewer {
  pageId: string;
  docPath: string;
  kind: CanvasViewerKind;
}

/** Each viewer is looked after for as long as it is there, and asked about when the person leaves. */
const MOST_VIEWERS = 20;

/** The viewers in canvas pages, each as a document source. */
export interface PageViewerRegistry {
  /**
   * Adds the viewer, or starts a new generation of a known one. Returns its source's id. Throws when the page
   * has too many.
   */
  announce(agentId: string, viewer: PageViewer): string;
  /** Removes the page's viewer of this document, or all of its viewers. */
  withdraw(pageId: string, docPath?: string): void;
  /** In the order of their first announcement. */
  sources(): DocumentSource[];
}

/** How the registry reaches canvas pages. */
export interface PageViewerRegistryOptions {
  /** The frame that shows a canvas page, while it is on the canvas. */
  frameFor(pageId: string): ScriptTarget | undefined;
  /** The label for the agent's edits; it takes precedence over a script's own. */
  aiAuthor(): string | undefined;
}

/** Creates an empty registry. */
export function createPageViewerRegistry(options: PageViewerRegistryOptions): PageViewerRegistry {
  const sources = new Map<string, PageViewerSource>();
  let created = 0;
  const keysOf = (pageId: string) =>
    [...sources.keys()].filter((key) => key.startsWith(sourceKey(pageId, "")));
  return {
    announce(agentId, viewer) {
      const key = sourceKey(viewer.pageId, viewer.docPath);
      const known = sources.get(key);
      known?.announceAgain(viewer.kind);
      if (!known && keysOf(viewer.pageId).length >= MOST_VIEWERS) {
        throw new Error(`A page can show at most ${MOST_VIEWERS} documents at a time.`);
      }
      const source =
        known ?? new PageViewerSource(`page-viewer-${++created}`, agentId, viewer, options);
      sources.set(key, source);
      return source.id;
    },
    withdraw(pageId, docPath) {
      if (docPath !== undefined) return void sources.delete(sourceKey(pageId, docPath));
      for (const key of keysOf(pageId)) sources.delete(key);
    },
    sources: () => [...sources.values()],
  };
}

function sourceKey(pageId: string, docPath: string): string {
  return `${pageId}\0${docPath}`;
}

class PageViewerSource implements DocumentSource {
  readonly id: string;
  readonly onScreen = true;
  readonly holdsForeignCopy = true;
  readonly #pageId: string;
  readonly #docPath: string;
  readonly #options: PageViewerRegistryOptions;
  #held: AnnouncedDocument;

  constructor(id: string, agentId: string, viewer: PageViewer, options: PageViewerRegistryOptions) {
    const { pageId, docPath, kind } = viewer;
    this.id = id;
    this.#pageId = pageId;
    this.#docPath = docPath;
    this.#options = options;
    const announcement = { docPath, agentId, kind, capabilities: [...CAPABILITIES] };
    this.#held = { announcement, generation: 1 };
  }

  announceAgain(kind: CanvasViewerKind): void {
    const { announcement, generation } = this.#held;
    this.#held = { announcement: { ...announcement, kind }, generation: generation + 1 };
  }

  current(): AnnouncedDocument | null {
    return this.#options.frameFor(this.#pageId) ? this.#held : null;
  }

  async request(request: TavriLiveDocumentRequest): Promise<unknown> {
    if (request.op === "attention") return null;
    if (request.op === "evaluate") {
      throw new Error(
        "evaluate is served by this source's own evaluate(), never as a document request",
      );
    }
    const outcome = await this.#requireFrame()
      .runScript(documentRequestSource(this.#docPath, request))
      .catch((cause) => {
        throw new Error(bootstrapGoneMessage(this.#docPath), { cause });
      });
    const reply = DocumentReplySchema.parse(outcome);
    if (!reply.ok) throw new Error(reply.error);
    return request.op === "readBytes" ? PageLiveBytesSchema.parse(reply.value) : reply.value;
  }

  async evaluate(request: EvaluateRequest): Promise<unknown> {
    return runEvaluate(this.#requireFrame(), {
      ...request,
      author: this.#options.aiAuthor() ?? request.author,
      prelude: selectViewerSource(this.#docPath),
      whenAbandoned: () => WHEN_ABANDONED,
    });
  }

  #requireFrame(): ScriptTarget {
    const frame = this.#options.frameFor(this.#pageId);
    if (frame) return frame;
    throw new Error(
      `the page showing "${this.#docPath}" is no longer on the canvas, so the document is not reachable`,
    );
  }
}

function bootstrapGoneMessage(docPath: string): string {
  return `the page showing "${docPath}" no longer answers document requests — its bootstrap is gone, or it navigated away`;
}

/** A script that throws when the page has no bootstrap, and otherwise resolves with a reply. */
function documentRequestSource(docPath: string, request: TavriLiveDocumentRequest): string {
  const { id: _id, ...fields } = request;
  return `globalThis.__kyrCanvasDocument.handleDocumentRequest(${embedJson(docPath)}, ${embedJson(fields)}).then(
  (value) => ({ ok: true, value }),
  (error) => ({ ok: false, error: String(error?.message || error) }),
)`;
}

/** A prelude that makes the viewer of this document the page's evaluation context. */
function selectViewerSource(docPath: string): string {
  const refusal = (message: string) =>
    embedJson({ ok: false, error: { name: "NoDocumentMounted", message } });
  const notShown = `the page no longer shows "${docPath}", so there is nothing to evaluate against`;
  return `const page = globalThis.__kyrCanvasDocument;
if (!page) return ${refusal(bootstrapGoneMessage(docPath))};
if (page.select(${embedJson(docPath)}) !== true) return ${refusal(notShown)};`;
}
