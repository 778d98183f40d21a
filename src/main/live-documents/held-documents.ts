import { setTimeout as pause } from "node:timers/promises";
import {
  type LiveDocumentRecord,
  sessionIdFor,
  VIEWER_LEFT,
} from "@kyr/agent-protocol/live-document.ts";
import { type LiveBytes, LiveBytesSchema } from "@kyr/desktop-protocol/ipc.ts";
import type { LiveDocumentAnnouncement } from "@kyr/desktop-protocol/records.ts";
import type { OpenDocumentState } from "@kyr/desktop-protocol/results.ts";
import { parseAttention, type ViewerAttention } from "@kyr/desktop-protocol/viewer-attention.ts";
import { TIMED_OUT, valueWithin } from "@kyr/node-kit/within-time.ts";
import type { DiskRevisions } from "./disk-revisions.ts";
import type { AnnouncedDocument, DocumentSource } from "./page-document-source.ts";
import { typeTagOf } from "./rpc-params.ts";

/** How long to wait for a page to say whether it has unsaved edits, or what the person points at. */
const DIRTY_BUDGET_MS = 2000;

const DIRTY_ATTEMPTS = 3;

/** The job that shows a document, and the document's path in its workspace. */
type DocumentName = Pick<LiveDocumentAnnouncement, "agentId" | "docPath">;

/** How long a document on the canvas may take to reach a viewer, before it counts as not open. */
const ARRIVAL_BUDGET_MS = 3000;

/** Where open documents are found, and how their files are named. */
export interface DocumentSources {
  /** Every source that may hold a document, in order of priority. */
  sources(): readonly DocumentSource[];
  /** The documents that native viewers hold, or are about to. */
  documentsInView?(): readonly DocumentName[];
  /** Rejects for an unknown job. */
  workspaceRootFor(agentId: string): Promise<string>;
  diskRevisions: DiskRevisions;
}

/** An open document with the source that holds it. */
export interface Mount extends AnnouncedDocument {
  source: DocumentSource;
}

/** An open document whose file exists. */
export interface HeldDocument extends Mount {
  canonical: string;
}

let requestCount = 0;

/** A new id for a request to a page, unique in this process. */
export function newId(): string {
  return `d${++requestCount}`;
}

/** The handle by which a harness names the document. */
function handleOf({ source, canonical, generation }: HeldDocument): string {
  return sessionIdFor(source.id, canonical, generation);
}

/** Parses a session id; undefined when the value is not one. */
function parseSessionId(handle: unknown): { sourceId: string; generation: number } | undefined {
  const parts = typeof handle === "string" ? /^([^:]+):([^:]+):/.exec(handle) : null;
  const generation = Number(parts?.[2]);
  return parts && Number.isInteger(generation) ? { sourceId: parts[1]!, generation } : undefined;
}

function mountOf(source: DocumentSource | undefined): Mount | undefined {
  const current = source?.current();
  return source && current ? { source, ...current } : undefined;
}

/** Every open document, whether on screen or not. */
export function mounts(host: DocumentSources): Mount[] {
  return host.sources().flatMap((source) => mountOf(source) ?? []);
}

async function withCanonicalPath(host: DocumentSources, mount: Mount): Promise<HeldDocument> {
  return { ...mount, canonical: await canonicalPathOf(host, mount.announcement) };
}

async function canonicalPathOf(
  { diskRevisions, workspaceRootFor }: DocumentSources,
  { agentId, docPath }: DocumentName,
): Promise<string> {
  return diskRevisions.keyFor(await workspaceRootFor(agentId), docPath);
}

/** The document that a handle names. Throws when the handle is foreign or stale. */
export async function resolveHandle(host: DocumentSources, handle: unknown): Promise<HeldDocument> {
  const parsed = parseSessionId(handle);
  if (!parsed) throw new Error("this is not a document handle this app issued");
  const requireMount = () => {
    const mount = mountOf(host.sources().find(({ id }) => id === parsed.sourceId));
    if (!mount) throw new Error(VIEWER_LEFT.closed);
    if (mount.generation !== parsed.generation) throw new Error(VIEWER_LEFT.movedOn);
    return mount;
  };
  const held = await withCanonicalPath(host, requireMount());
  // The source may have taken another document while the path was looked up.
  requireMount();
  if (handleOf(held) !== handle) throw new Error(VIEWER_LEFT.movedOn);
  return held;
}

/** The job that asks for a document: null when its token is unknown, undefined when it named none. */
type Asker = string | null | undefined;

/**
 * Whether this job may work on what the source holds. A page that an agent wrote decides what its
 * documents say, so it answers its own job only.
 */
function answers({ source, announcement }: Mount, agentId: Asker): boolean {
  return !source.holdsForeignCopy || agentId === undefined || announcement.agentId === agentId;
}

/** The first open document whose canonical path is exactly this one, for the job that asks. */
export async function findSourceHolding(
  host: DocumentSources,
  canonical: unknown,
  agentId?: Asker,
): Promise<HeldDocument | undefined> {
  for (const mount of mounts(host)) {
    if (!answers(mount, agentId)) continue;
    const held = await withCanonicalPath(host, mount).catch(() => undefined);
    if (held && held.canonical === canonical) return held;
  }
  return undefined;
}

/**
 * Like `findSourceHolding`, but waits while the document's viewer loads. A change that went to the file
 * meanwhile would make the viewer load it again, and the next change would meet an outdated copy.
 */
export async function findHolderOnceLoaded(
  host: DocumentSources,
  canonical: unknown,
  agentId?: Asker,
): Promise<HeldDocument | undefined> {
  const isSought = async (document: DocumentName) =>
    (await canonicalPathOf(host, document).catch(() => undefined)) === canonical;
  const end = performance.now() + ARRIVAL_BUDGET_MS;
  for (;;) {
    const held = await findSourceHolding(host, canonical, agentId);
    if (held) return held;
    const loading = host.sources().flatMap((source) => source.opening?.() ?? []);
    const [opening] = await filterAsync(loading, isSought);
    if (opening) await Promise.allSettled([opening.done]);
    const inView = await filterAsync(host.documentsInView?.() ?? [], isSought);
    if (inView.length === 0 || performance.now() > end)
      return findSourceHolding(host, canonical, agentId);
    await pause(50);
  }
}

async function filterAsync<Item>(
  items: readonly Item[],
  test: (item: Item) => Promise<boolean>,
): Promise<Item[]> {
  const results = await Promise.all(items.map(test));
  return items.filter((_, index) => results[index]);
}

/** Throws unless the document's viewer has this capability. */
export function requireCapability(
  { kind, capabilities }: LiveDocumentAnnouncement,
  capability: LiveDocumentAnnouncement["capabilities"][number],
): void {
  if (capabilities.includes(capability)) return;
  throw new Error(
    `the open ${kind} viewer cannot "${capability}". Close the document in the UI if the file on disk is acceptable — it is not used while the document is open there.`,
  );
}

/** What a harness learns of an open document. */
export async function recordOf(held: HeldDocument): Promise<LiveDocumentRecord> {
  const { source, announcement, canonical } = held;
  const dirty = await hasEdits(source, DIRTY_BUDGET_MS);
  return {
    sessionId: handleOf(held),
    docPath: canonical,
    kind: announcement.kind,
    onScreen: source.onScreen,
    dirty: dirty ?? null,
    capabilities: announcement.capabilities,
  };
}

/** Whether the document is about to leave, and the version whose edits don't count, nor earlier ones. */
interface EditsQuestion {
  isLeaving?: boolean | undefined;
  since?: number | undefined;
}

async function askDirty(source: DocumentSource, question: EditsQuestion = {}): Promise<boolean> {
  return Boolean(await source.request({ id: newId(), op: "dirty", ...question }));
}

/** The document's bytes as its editor has them now. */
export async function readLiveBytes({ source, announcement }: Mount): Promise<LiveBytes> {
  requireCapability(announcement, "current-bytes");
  return parseLiveBytes("readBytes", await source.request({ id: newId(), op: "readBytes" }));
}

/** The same with the comments that are still being written; null without any since that version. */
export async function readUnsentComments(
  { source }: Mount,
  since?: number,
): Promise<LiveBytes | null> {
  // An agent's page doesn't know what is typed in the editors that it embeds.
  if (source.holdsForeignCopy) return null;
  const reply = await source.request({ id: newId(), op: "readComments", since });
  return reply === null ? null : parseLiveBytes("readComments", reply);
}

function parseLiveBytes(op: string, reply: unknown): LiveBytes {
  const parsed = LiveBytesSchema.safeParse(reply);
  if (parsed.success) return parsed.data;
  throw new Error(
    `"${op}" did not reply with bytes and a version — got ${typeTagOf(reply)} (${parsed.error.message}). This is a bug in the mount's own engine, not something the caller did.`,
  );
}

function onScreenMount(host: DocumentSources): Mount | undefined {
  return mounts(host).find(({ source }) => source.onScreen);
}

/**
 * The document on screen, or the one at this path in a canvas page. Of several it is one with unsaved
 * edits, if there is any.
 */
export async function editedMount(
  host: DocumentSources,
  docPath?: string,
): Promise<Mount | undefined> {
  const first = onScreenMount(host);
  if (!first?.source.holdsForeignCopy) return first;
  const wanted = mounts(host).filter(
    ({ source, announcement }) =>
      source.onScreen && (docPath === undefined || announcement.docPath === docPath),
  );
  const [edited] = await filterAsync(wanted, ({ source }) => mayHoldEdits(source));
  return edited ?? wanted[0];
}

/** The handle of an open document. Rejects when its file is gone. */
export async function handleOfMount(host: DocumentSources, mount: Mount): Promise<string> {
  return handleOf(await withCanonicalPath(host, mount));
}

/**
 * Whether the document on screen has unsaved edits. Asks again when the document is replaced meanwhile.
 */
export async function dirtyOnScreen(host: DocumentSources): Promise<OpenDocumentState | null> {
  for (let attempt = 1; ; attempt++) {
    const mount = await editedMount(host);
    if (!mount) return null;
    try {
      const dirty = await mayLoseEdits(mount.source);
      return { docPath: mount.announcement.docPath, dirty };
    } catch (error) {
      const now = onScreenMount(host);
      const isSame = now?.source === mount.source && now.generation === mount.generation;
      if (isSame || attempt === DIRTY_ATTEMPTS) throw error;
    }
  }
}

/** A viewer that hangs counts as dirty. */
async function mayLoseEdits(source: DocumentSource): Promise<boolean> {
  if (source.holdsForeignCopy) return mayHoldEdits(source);
  return (await valueWithin(askDirty(source), DIRTY_BUDGET_MS)) !== false;
}

/** Whether the source has unsaved edits. One that fails or hangs may have some. */
export async function mayHoldEdits(source: DocumentSource, isLeaving?: boolean): Promise<boolean> {
  return (await hasEdits(source, DIRTY_BUDGET_MS, { isLeaving })) !== false;
}

/** Whether the source has unsaved edits; undefined when it fails or takes longer than this. */
export async function hasEdits(
  source: DocumentSource,
  patienceMs: number,
  question?: EditsQuestion,
): Promise<boolean | undefined> {
  const answer = await valueWithin(askDirty(source, question), patienceMs).catch(() => undefined);
  return answer === TIMED_OUT ? undefined : answer;
}

/** What the person selects or points at in the document on screen; null when its viewer hangs. */
export async function attentionOnScreen(host: DocumentSources): Promise<ViewerAttention | null> {
  const mount = onScreenMount(host);
  if (!mount) return null;
  const answer = mount.source.request({ id: newId(), op: "attention" });
  return parseAttention(await valueWithin(answer, DIRTY_BUDGET_MS));
}
