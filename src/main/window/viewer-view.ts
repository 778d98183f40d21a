import { isViewOnlyFormat } from "@kyr/agent-protocol/documents.ts";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { CitationTarget } from "@kyr/desktop-protocol/records.ts";
import type { ViewerPageReport } from "@kyr/desktop-protocol/viewer-attention.ts";
import type { MountedViewerKind } from "@kyr/desktop-protocol/viewer-mount.ts";
import { TIMED_OUT, valueWithin } from "@kyr/node-kit/within-time.ts";
import type { ShellPage } from "@kyr/shell/page.ts";
import type { Rectangle, ShellWindow } from "@kyr/shell/window.ts";
import { type EvaluateRequest, runEvaluate } from "../live-documents/evaluate.ts";
import {
  createPageDocumentSource,
  type OpeningDocument,
  type PageDocumentSource,
  type PageDocumentSourceOptions,
} from "../live-documents/page-document-source.ts";
import { type ChargeServices, type Payment, ViewerCharges } from "./viewer-charges.ts";
import {
  carryIn,
  crashIfHung,
  LOAD_TIMEOUT_MS,
  MOUNT_BUDGET_MS,
  type MountTerms,
  mountIn,
  showCitationIn,
  takeInAt,
  unmountIn,
} from "./viewer-page.ts";
import { type SurfaceServices, ViewerSurface } from "./viewer-surface.ts";

/** A document to show in a slot. */
export interface ViewerOpenRequest {
  subpath: string;
  /** The job, or "desk-preview". */
  agentId: string;
  bytes: Uint8Array;
  /** Callers give a new key whenever the content to show changes. */
  mountKey: string;
  viewerKind: MountedViewerKind;
  /** A historical revision, which is never announced as live. */
  version?: number | undefined;
  readOnly?: boolean | undefined;
  /** The bytes are not those of the file. */
  hasUnsavedEdits?: true | undefined;
  resumePageIndex?: number | undefined;
  /** The person had their changes to the document tracked when they left it. */
  isReviewed?: boolean;
  /**
   * Gives the document that is mounted under this key the new bytes. The open rejects when that is not
   * possible, and when there are unsaved edits.
   */
  inPlace?: boolean;
  /** A desk preview, which a job's open of the same bytes may take over. */
  preview?: boolean;
  /** Called at the moment the slot starts to hold these bytes, with the id of its source. */
  onHeld?: ((sourceId: string) => void) | undefined;
  /** Called when the person works on the document, with whether their changes are tracked. */
  onReviewed?: (isReviewed: boolean) => void;
  /** Called when the view's crash has emptied the slot, with the page that it showed. */
  onCrash?: ((pageIndex: number | undefined) => void) | undefined;
}

/** What a slot needs of the app. */
export interface ViewerServices extends SurfaceServices, ChargeServices {
  /** Throws when no document may be shown. */
  assertMountAllowed(): void;
  /** Called when a document is shown with edits that are not in its file. */
  onShownWithEdits(): void;
  /** Whether viewer sessions are paid for. */
  metered(): boolean;
  hostedBaseUrl(): string;
  viewerToken(): Promise<string>;
  personAuthor(): string | undefined;
  aiAuthor(): string | undefined;
  transport: PageDocumentSourceOptions["transport"];
}

/** An open under way. */
interface Opening {
  request: ViewerOpenRequest;
  mayCarry: boolean;
  generation: number;
  /** Set by a later open that has waited too long for this one. */
  abandoned: boolean;
}

/** Creates a slot without a page. The id also names its document source. */
export function createViewerView(id: string, services: ViewerServices): ViewerView {
  return new ViewerView(id, services);
}

/** One slot of the viewer pool: a view over the window that shows one PDF or Word document. */
export class ViewerView {
  /** Offers the mounted document to the live-document host. */
  readonly source: PageDocumentSource;
  readonly #services: ViewerServices;
  readonly #charges: ViewerCharges;
  #surface: ViewerSurface | null = null;
  #pageReport: ViewerPageReport | null = null;
  #failure: string | undefined;
  #mountedKey: string | null = null;
  #onCrash: ViewerOpenRequest["onCrash"];
  #onReviewed: ViewerOpenRequest["onReviewed"];
  /** The preview on screen, while it can still be carried over. */
  #preview: ViewerOpenRequest | null = null;
  #inFlight: { opening: Opening; done: Promise<void> } | null = null;
  /** Raised whenever the slot is emptied. Work begun under an older value is dropped. */
  #generation = 0;
  #releases = 0;
  /** The ids of the pages that are mounting a document. */
  readonly #mounting = new Set<number>();

  constructor(id: string, services: ViewerServices) {
    this.#services = services;
    this.#charges = new ViewerCharges(services);
    const page = () => this.#surface?.page;
    this.source = {
      ...createPageDocumentSource({ id, onScreen: true, page, transport: services.transport }),
      evaluate: (request) => this.evaluate(request),
      opening: () => this.#openingDocument(),
    };
  }

  #openingDocument(): OpeningDocument | null {
    const { opening, done } = this.#inFlight ?? {};
    if (!opening || !done || opening.request.preview || readOnlyFlag(opening.request)) return null;
    const { agentId, subpath: docPath } = opening.request;
    return { agentId, docPath, done };
  }

  /** Starts a fresh, hidden page in the window. */
  attach(window: ShellWindow): void {
    this.dispose();
    this.#surface = new ViewerSurface(this.#services, window, this.#charges, () => this.#crashed());
  }

  /** In window pixels. A rectangle without an area hides the slot. */
  setBounds(rect: Rectangle): void {
    this.#attached().setBounds(rect);
  }

  setCovered(covered: boolean): void {
    this.#attached().setCovered(covered);
  }

  shows(mountKey: string): boolean {
    return this.#mountedKey === mountKey;
  }

  /** Resolves when the document is on screen, or when the open was dropped. */
  async open(request: ViewerOpenRequest): Promise<void> {
    this.#attached();
    if (this.shows(request.mountKey)) return request.inPlace ? this.#takeIn(request) : undefined;
    const earlier = this.#inFlight;
    if (earlier?.opening.request.mountKey === request.mountKey) return earlier.done;
    // A job's open waits for a preview, in order to take it over.
    const waits =
      earlier?.opening.mayCarry || (earlier?.opening.request.preview && !request.preview);
    const mayCarry = !request.preview && Boolean(waits || this.#preview);
    const opening = { request, mayCarry, generation: this.#generation, abandoned: false };
    const done = this.#run(opening, waits ? earlier : null).finally(() => {
      if (this.#inFlight?.opening === opening) this.#inFlight = null;
    });
    this.#inFlight = { opening, done };
    return done;
  }

  get hasCrashed(): boolean {
    return this.#surface?.page.hasCrashed() ?? false;
  }

  /** The page that shows the document. */
  get page(): ShellPage | undefined {
    return this.#surface?.mountedPage;
  }

  isMounting(pageId: number | undefined): boolean {
    return pageId !== undefined && this.#mounting.has(pageId);
  }

  notePageChange(page: ViewerPageReport): void {
    this.#pageReport = page;
  }

  noteReview(isReviewed: boolean): void {
    this.#onReviewed?.(isReviewed);
  }

  /** Throws when the document has been given up. */
  currentPage(): ViewerPageReport | null {
    if (this.#failure !== undefined) throw new Error(this.#failure);
    return this.#pageReport;
  }

  /** Notes why the document that was open here is not shown any more, until the next one is opened. */
  giveUp(reason: string): void {
    this.#failure = reason;
  }

  /** Returns whether a mounted document showed the target. */
  async showCitation(target: CitationTarget): Promise<boolean> {
    const page = this.#surface?.mountedPage;
    return page !== undefined && showCitationIn(page, target);
  }

  async evaluate(request: EvaluateRequest): Promise<unknown> {
    const { page } = this.#attached();
    return runEvaluate(page, {
      ...request,
      author: this.#services.aiAuthor() ?? request.author,
      whenAbandoned: async () =>
        (await crashIfHung(page))
          ? "The script kept the viewer from answering, so the viewer was ended and loads the document again. Read the document before changing more."
          : "The viewer is still showing the document, but this script's work on it did not complete — a script that loops or awaits something that never settles is the usual cause.",
    });
  }

  /**
   * Returns a function that reports whether the slot has been released since this call. Check it
   * between reading a file and opening it, or the document would appear after its release.
   */
  watchForRelease(): () => boolean {
    const releases = this.#releases;
    return () => this.#releases !== releases;
  }

  /**
   * Unmounts the document. The view and its bounds stay. With `unlessEdited`, a document with unsaved
   * edits stays too, and the result is false.
   */
  async release(unlessEdited = false): Promise<boolean> {
    const page = this.#surface?.mountedPage;
    if (page && unlessEdited) {
      const generation = this.#generation;
      if (!(await unmountIn(page, unlessEdited))) return false;
      if (generation !== this.#generation) return true;
    }
    this.#releases += 1;
    this.#empty();
    if (page) await unmountIn(page);
    return true;
  }

  /** Closes the slot's pages. It must be attached again before it is used. */
  dispose(): void {
    this.#empty();
    this.#surface?.close();
    this.#surface = null;
  }

  /**
   * Handles a crash of the view. If an open is in progress, it is dropped and its listener is
   * notified instead of the mounted document's.
   */
  #crashed(): void {
    const opening = this.#inFlight?.opening.request;
    const listener = opening ? opening.onCrash : this.#onCrash;
    const pageIndex = opening ? opening.resumePageIndex : this.#pageReport?.pageIndex;
    this.#empty();
    listener?.(pageIndex);
  }

  #empty(): void {
    this.#generation += 1;
    this.#onCrash = this.#onReviewed = this.#failure = undefined;
    this.#inFlight = this.#mountedKey = this.#preview = this.#pageReport = null;
    this.#charges.endSession();
    this.source.announce(null);
  }

  #attached(): ViewerSurface {
    if (!this.#surface) throw new Error("the visible viewer has not been attached to a window yet");
    return this.#surface;
  }

  #isStale({ generation, abandoned }: Opening): boolean {
    return abandoned || generation !== this.#generation;
  }

  async #run(opening: Opening, earlier: { opening: Opening; done: Promise<void> } | null) {
    if (earlier) {
      const outcome = await valueWithin(Promise.allSettled([earlier.done]), LOAD_TIMEOUT_MS);
      if (outcome === TIMED_OUT) earlier.opening.abandoned = true;
      if (this.#isStale(opening) || this.#mountedKey === opening.request.mountKey) return;
    }
    try {
      const preview = this.#previewMatching(opening.request);
      if (preview && (await this.#carry(preview, opening))) return;
      if (!this.#isStale(opening)) await this.#mount(opening);
    } catch (error) {
      if (!this.#isStale(opening)) throw error;
    }
  }

  /** Shows the file as it is now in the view that already has the document. */
  async #takeIn(request: ViewerOpenRequest): Promise<void> {
    const page = this.#surface?.mountedPage;
    if (!page) throw new Error(`the viewer of ${request.subpath} is gone`);
    await takeInAt(page, request.bytes);
    if (this.#mountedKey === request.mountKey) request.onHeld?.(this.source.id);
  }

  #previewMatching(request: ViewerOpenRequest): ViewerOpenRequest | null {
    const preview = this.#preview;
    if (!preview || request.preview || request.version !== undefined) return null;
    if (preview.viewerKind !== request.viewerKind || this.#charges.wasRefused(preview)) return null;
    return Buffer.compare(preview.bytes, request.bytes) === 0 ? preview : null;
  }

  /** Hands the preview's loaded engine to the job. Returns false when that failed. */
  async #carry(preview: ViewerOpenRequest, opening: Opening): Promise<boolean> {
    const { request } = opening;
    const { mountKey, subpath, agentId } = request;
    this.#preview = null;
    this.#services.assertMountAllowed();
    console.log(`[viewer-view] carrying ${subpath} over from its preview`);
    try {
      const carry = { from: preview.mountKey, mountKey, docPath: subpath, agentId };
      await carryIn(this.#attached().page, { ...carry, ...modeFlags(request) });
    } catch (error) {
      if (this.#isStale(opening)) return false;
      console.warn(
        `[viewer-view] ${subpath} mounts afresh: its preview could not be carried over: ${describeError(error)}`,
      );
      return false;
    }
    if (this.#isStale(opening)) return false;
    this.#charges.carry(preview, request);
    this.#hold(request);
    return true;
  }

  async #mount(opening: Opening): Promise<void> {
    const { request } = opening;
    const surface = this.#attached();
    this.#services.assertMountAllowed();
    const metered = this.#services.metered();
    const payment = metered ? await this.#pay(request, surface) : "none";
    if (this.#isStale(opening)) return;
    const terms = this.#termsFor(request, metered);
    const view = await surface.viewToMountIn(payment !== "deferred");
    try {
      if (this.#isStale(opening)) return;
      this.#mounting.add(view.page.id);
      const pageReport = await mountIn(view.page, terms, request.bytes);
      if (this.#isStale(opening)) return;
      this.#charges.settle(request, payment);
      surface.adopt(view);
      this.#pageReport = pageReport;
      this.#hold(request);
      if (request.hasUnsavedEdits) this.#services.onShownWithEdits();
    } finally {
      this.#mounting.delete(view.page.id);
      surface.discard(view);
    }
  }

  /** A PDF viewer makes the handshake itself; asking for the token first explains a missing sign-in. */
  async #pay(request: ViewerOpenRequest, { isShown }: ViewerSurface): Promise<Payment> {
    if (request.viewerKind === "inkwright") return this.#charges.payForOpen(request, isShown);
    await this.#services.viewerToken();
    return "none";
  }

  #termsFor(request: ViewerOpenRequest, metered: boolean): MountTerms {
    const { subpath, agentId, mountKey, viewerKind, resumePageIndex, hasUnsavedEdits } = request;
    const author = viewerKind === "inkwright" ? this.#services.personAuthor() : undefined;
    console.log(`[viewer-view] mounting ${subpath} (${metered ? "metered" : "unmetered"})`);
    if (viewerKind === "inkwright" && !author) {
      console.warn(
        `[viewer-view] no account email for ${subpath}, so the person's tracked changes record "Anonymous".`,
      );
    }
    return {
      docPath: subpath,
      agentId,
      mountKey,
      viewerKind,
      metered,
      hostedBaseUrl: this.#services.hostedBaseUrl(),
      budgetMs: MOUNT_BUDGET_MS,
      ...(author && { inkwrightAuthor: author }),
      ...modeFlags(request),
      ...(hasUnsavedEdits && { hasUnsavedEdits }),
      ...(resumePageIndex !== undefined && { resumePageIndex }),
    };
  }

  #hold(request: ViewerOpenRequest): void {
    const { subpath: docPath, agentId, viewerKind: kind } = request;
    this.#mountedKey = request.mountKey;
    this.#failure = undefined;
    this.#onCrash = request.onCrash;
    this.#onReviewed = request.onReviewed;
    this.#preview = request.preview ? request : null;
    request.onHeld?.(this.source.id);
    this.source.announce(
      readOnlyFlag(request)
        ? null
        : { docPath, agentId, kind, capabilities: ["current-bytes", "operate-in-place"] },
    );
  }
}

function modeFlags(request: ViewerOpenRequest): { readOnly?: true; isReviewed?: true } {
  return { ...readOnlyFlag(request), ...(request.isReviewed && { isReviewed: true }) };
}

/**
 * A document that is never saved, such as a historical version, is read-only, because edits would
 * be lost.
 */
function readOnlyFlag({
  readOnly,
  version,
  subpath,
}: ViewerOpenRequest): { readOnly: true } | undefined {
  const isNeverSaved = readOnly || version !== undefined || isViewOnlyFormat(subpath);
  return isNeverSaved ? { readOnly: true } : undefined;
}
