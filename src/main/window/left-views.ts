import type { ViewerPageReport } from "@kyr/desktop-protocol/viewer-attention.ts";
import type { MountedViewerKind } from "@kyr/desktop-protocol/viewer-mount.ts";
import type { EmbeddedView } from "@kyr/shell/window.ts";
import type { BaseRevision } from "../live-documents/disk-revisions.ts";
import { type PeerId, peerIdOf } from "../pages/shell-server-transport.ts";
import type { Payment } from "./viewer-charges.ts";
import { isSavedIn, takeInAt } from "./viewer-page.ts";
import type { ViewerOpenRequest } from "./viewer-request.ts";

/** A document that has left the screen, in the hidden view in which the person has worked on it. */
export interface LeftView {
  readonly view: EmbeddedView;
  readonly viewerKind: MountedViewerKind;
  readonly documentKey: string;
  /** Names everything that the document was opened with. Only an open with the same gets the view. */
  readonly terms: string;
  /** The revision of the file that the view has. */
  base: BaseRevision | undefined;
  readonly pageReport: ViewerPageReport | null;
  readonly payment: Payment;
  /** Whether there are changes in it that the person can take back. */
  hasHistory: boolean;
}

/** A file as it is now. */
type CurrentFile = Pick<ViewerOpenRequest, "bytes" | "revision" | "hasUnsavedEdits" | "agentSince">;

/** The most views of one kind that a slot keeps: looking up many PDFs must not end a Word file's history. */
const MOST_VIEWS = 4;

/** The most of them with a history, so that there is always room for a document that was only read. */
const MOST_HISTORIES = 3;

/** The views of the documents that have left a slot, the latest one last. None has unsaved edits. */
export class LeftViews {
  /** Each with the function that stops waiting for its crash. */
  readonly #views = new Map<LeftView, () => void>();

  /**
   * Keeps a hidden view. The one of its kind that was left longest ago makes room for it, but reading never costs
   * the history of another document.
   */
  async add(left: LeftView): Promise<void> {
    const { page } = left.view;
    const stopWaiting = page.on("crashed", () => this.#close(left));
    this.#views.set(left, stopWaiting);
    const ofItsKind = [...this.#views.keys()].filter(
      ({ viewerKind }) => viewerKind === left.viewerKind,
    );
    const histories = ofItsKind.filter(({ hasHistory }) => hasHistory).slice(-MOST_HISTORIES);
    const others = ofItsKind.filter(({ hasHistory }) => !hasHistory);
    const stay = [...histories, ...others.slice(histories.length - MOST_VIEWS)];
    for (const each of ofItsKind) if (!stay.includes(each)) this.#close(each);
    // The person has given up the edits of a document that leaves unsaved.
    if (!(await isSavedIn(page))) this.#close(left);
  }

  /**
   * The view that was opened with these terms, once it has the file as it is now. One that can't take in
   * the file's new content is closed.
   */
  async find(terms: string, file: CurrentFile): Promise<LeftView | undefined> {
    const left = this.#views.keys().find((each) => each.terms === terms);
    if (!left) return undefined;
    if (!(await bringUpToDate(left, file))) this.#close(left);
    return this.#views.has(left) ? left : undefined;
  }

  /** Hands over a view, which is then no longer kept here. Returns false if it wasn't. */
  remove(left: LeftView): boolean {
    this.#views.get(left)?.();
    return this.#views.delete(left);
  }

  /**
   * Closes the view with this page. A script that the agent has begun on screen may still change the
   * document, which no save would notice.
   */
  close(peer: PeerId): void {
    for (const left of this.#views.keys()) {
      if (peerIdOf(left.view.page).key === peer.key) this.#close(left);
    }
  }

  /** Closes all views but those of the documents with these keys. */
  keepOnly(documentKeys: ReadonlySet<string>): void {
    for (const left of this.#views.keys()) {
      if (!documentKeys.has(left.documentKey)) this.#close(left);
    }
  }

  #close(left: LeftView): void {
    if (this.remove(left)) left.view.page.close();
  }
}

async function bringUpToDate(
  left: LeftView,
  { bytes, revision, hasUnsavedEdits, agentSince }: CurrentFile,
): Promise<boolean> {
  const { page } = left.view;
  if (revision === undefined || hasUnsavedEdits || !(await isSavedIn(page))) return false;
  if (left.base?.revision === revision) return true;
  try {
    const since = agentSince?.(left.base?.revision);
    await takeInAt(page, bytes, since);
    left.hasHistory ||= since !== undefined;
    left.base = { revision };
    return true;
  } catch {
    // A PDF that was written anew is mounted afresh, at the page where it was left.
    return false;
  }
}
