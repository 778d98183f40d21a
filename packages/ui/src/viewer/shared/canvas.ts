import type { DocumentKind } from "@kyr/agent-protocol/documents.ts";
import type { MountReport } from "./mounted.ts";

/** The tabs beside one job's chat. A job with nothing on its canvas has no record. */
export interface JobCanvas {
  /** From left to right; never empty. */
  readonly tabs: readonly CanvasTab[];
  /** Always names one of `tabs`. */
  readonly activeTabId: string;
  /** The canvas is folded to a narrow strip. */
  readonly collapsed: boolean;
  readonly chat: ChatPresentation;
  /** The chat had activity while it was hidden. */
  readonly unread: boolean;
}

/** Where a job's chat stands: beside the canvas, over it as a card, or folded into a pill. */
export type ChatPresentation = "docked" | "overlay" | "hidden";

/** One tab of a canvas. Ids are only compared for equality. */
export interface CanvasTab {
  readonly id: string;
  readonly entry: CanvasEntry;
}

/** What a tab shows. */
export type CanvasEntry = DocumentEntry | PageEntry;

/** A file of the job's workspace, or one outside of it that is opened read-only. */
export interface DocumentEntry {
  readonly kind: "document";
  readonly docPath: string;
  readonly docKind: DocumentKind;
  readonly readOnly?: true;
  /** The historical PDF revision on screen; absent for the current file. */
  readonly version?: number;
  /** Raising this counter makes the viewer load the document again. */
  readonly reload?: number;
  readonly mount: MountReport;
}

/** An HTML page that the agent rendered. */
export interface PageEntry {
  readonly kind: "page";
  readonly page: CanvasPage;
  /** The page's address under the canvas scheme. */
  readonly url: string;
}

/** What is known about an agent's page besides its address. */
export interface CanvasPage {
  readonly pageId: string;
  readonly title: string;
  /** Raising this counter loads the page again. */
  readonly version: number;
  /** The workspace file that the page was made from. */
  readonly sourceFile?: string;
  readonly contentHash?: string;
}

/** Identifies a document of a job, or a revision of it, however often it is loaded. */
export function documentKey(
  { docPath, version }: Pick<DocumentEntry, "docPath" | "version">,
  agentId: string,
): string {
  const versionSuffix = version === undefined ? "" : `@v${version}`;
  return `${agentId} ${docPath}${versionSuffix}`;
}

/** Identifies one mount of a document: the viewer is replaced whenever the key changes. */
export function mountKey(entry: DocumentEntry, agentId: string): string {
  const reloadSuffix = entry.reload === undefined ? "" : `#${entry.reload}`;
  return `${documentKey(entry, agentId)}${reloadSuffix}`;
}

/** The text on an entry's tab. */
export function entryLabel(entry: CanvasEntry): string {
  return entry.kind === "document" ? entry.docPath : entry.page.title;
}
