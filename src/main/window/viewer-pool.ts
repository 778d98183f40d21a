import type { CitationTarget } from "@kyr/desktop-protocol/records.ts";
import type { Resumed } from "@kyr/desktop-protocol/results.ts";
import type { Rectangle, ShellWindow } from "@kyr/shell/window.ts";
import type { PageDocumentSource } from "../live-documents/page-document-source.ts";
import type { PeerId } from "../pages/shell-server-transport.ts";
import type { ViewerOpenRequest } from "./viewer-request.ts";
import { createViewerView, type ViewerServices, type ViewerView } from "./viewer-view.ts";

const VIEWER_SLOTS = 4;

const NO_AREA: Rectangle = { x: 0, y: 0, width: 0, height: 0 };

/** Creates the pool, whose slots have no pages until it is attached to a window. */
export function createViewerPool(services: ViewerServices): ViewerPool {
  return new ViewerPool(services);
}

/** The native viewer views of the main window. A slot gets its page when it is first used. */
export class ViewerPool {
  /** The slots' document sources, in index order. They stay the same for the pool's life. */
  readonly sources: readonly PageDocumentSource[];
  readonly #slots: readonly ViewerView[];
  /** The slots that have a page in the window, in the order in which they got it. */
  readonly #attached = new Set<ViewerView>();
  #window: ShellWindow | null = null;
  #opening: Rectangle | null = null;
  /** The keys of the documents that can come back, because they have had a tab. */
  #kept: ReadonlySet<string> = new Set();

  constructor(services: ViewerServices) {
    this.#slots = Array.from({ length: VIEWER_SLOTS }, (_, index) =>
      createViewerView(viewerSlotId(index), services),
    );
    this.sources = this.#slots.map((slot) => slot.source);
  }

  /** Throws for an index that names no slot. */
  slot(index: number): ViewerView {
    const slot = this.#slots[index];
    if (slot) return slot;
    throw new Error(`viewer slot ${index} does not exist — the pool has ${VIEWER_SLOTS} slots`);
  }

  /** The slot whose current page is this peer. */
  slotOwning(peer: PeerId): ViewerView | undefined {
    return this.#slots.find((slot) => slot.source.owns(peer));
  }

  /** Whether one of the slots is mounting a document in the page with this id. */
  isMounting(pageId: number | undefined): boolean {
    return this.#slots.some((slot) => slot.isMounting(pageId));
  }

  /**
   * Moves into the window, where the first slot loads its page ahead of its first use: at once, or
   * in a window that is still starting, when its first screen is `drawn`.
   */
  attach(window: ShellWindow, drawn?: Promise<void>): void {
    this.dispose();
    this.#window = window;
    if (drawn) void drawn.then(() => this.#attachOnDemand(0));
    else this.#attachOnDemand(0);
  }

  /** In window pixels; null hides the slot. */
  setBounds(index: number, bounds: Rectangle | null): void {
    if (!bounds && !this.#attached.has(this.slot(index))) return;
    this.#attachOnDemand(index)?.setBounds(bounds ?? NO_AREA);
  }

  /** In window pixels: a part of the window where its own page shows through all viewers. */
  setOpening(opening: Rectangle | null): void {
    this.#opening = opening;
    for (const slot of this.#attached) slot.setOpening(opening);
  }

  setCovered(covered: boolean): void {
    for (const slot of this.#attached) slot.setCovered(covered);
  }

  async open(index: number, request: ViewerOpenRequest): Promise<Resumed | undefined> {
    const slot = this.#attachOnDemand(index);
    if (slot) return slot.open(request);
    throw new Error(`viewer slot ${index} cannot mount ${request.subpath}: the app has no window`);
  }

  /** Returns whether the slot is empty now: with `unlessEdited`, a document with unsaved edits stays. */
  async release(index: number, unlessEdited = false): Promise<boolean> {
    const slot = this.slot(index);
    return !this.#attached.has(slot) || slot.release(unlessEdited);
  }

  /** Takes a slot's document off the screen. If it has had a tab, it can come back as it is. */
  async putAside(index: number): Promise<void> {
    const slot = this.slot(index);
    if (this.#attached.has(slot)) await slot.putAside(this.#kept);
  }

  /** From now on, only the documents with these keys can come back. */
  keepOnly(documentKeys: ReadonlySet<string>): void {
    this.#kept = documentKeys;
    for (const slot of this.#attached) slot.keepOnly(documentKeys);
  }

  /** Closes the view of a document that was put aside, if this is its page. */
  closeLeft(peer: PeerId): void {
    for (const slot of this.#attached) slot.left.close(peer);
  }

  /**
   * Hides, uncovers and releases every slot, for a main page that has forgotten them all. Slots whose
   * page has crashed or was put aside get a fresh one when they are next used, and the first slot at once.
   */
  async reset(): Promise<void> {
    this.#opening = null;
    const withoutPage = [...this.#attached].filter(({ needsPage }) => needsPage);
    for (const slot of withoutPage) {
      slot.dispose();
      this.#attached.delete(slot);
    }
    if (withoutPage.length > 0) this.#attachOnDemand(0);
    const releases = [...this.#attached].map((slot) => {
      slot.setBounds(NO_AREA);
      slot.setOpening(null);
      slot.setCovered(false);
      slot.keepOnly(new Set());
      return slot.release();
    });
    await Promise.all(releases);
  }

  /** Returns whether one of the slots showed the target. */
  async showCitation(target: CitationTarget): Promise<boolean> {
    for (const slot of this.#attached) {
      if (await slot.showCitation(target)) return true;
    }
    return false;
  }

  /** Closes every slot's page and forgets the window. The first failure is thrown at the end. */
  dispose(): void {
    const failures: unknown[] = [];
    for (const slot of this.#slots) {
      try {
        slot.dispose();
      } catch (error) {
        failures.push(error);
      }
    }
    this.#attached.clear();
    this.#window = null;
    if (failures.length > 0) throw failures[0];
  }

  #attachOnDemand(index: number): ViewerView | undefined {
    const slot = this.slot(index);
    if (!this.#window) return undefined;
    if (!this.#attached.has(slot)) {
      slot.attach(this.#window);
      slot.setOpening(this.#opening);
    }
    this.#attached.add(slot);
    return slot;
  }
}

function viewerSlotId(index: number): string {
  return index === 0 ? "viewer" : `viewer${index}`;
}
