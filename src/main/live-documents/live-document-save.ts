import { basename, resolve } from "node:path";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { LiveDocumentCalls } from "@kyr/agent-protocol/live-document.ts";
import type { DiskRevision } from "@kyr/desktop-protocol/records.ts";
import type { JoiningQueue } from "@kyr/node-kit/keyed-queue.ts";
import { TIMED_OUT, valueWithin, withinTime } from "@kyr/node-kit/within-time.ts";
import { announceSave, type CommitServices, commitSave } from "./commit-save.ts";
import {
  editedMount,
  handleOfMount,
  hasEdits,
  type Mount,
  mounts,
  newId,
  readLiveBytes,
  readUnsentComments,
  resolveHandle,
} from "./held-documents.ts";
import type { EditsInHand, KeptEdits } from "./kept-edits.ts";
import {
  describeSlowSave,
  EditsGivenUpError,
  EmptiedError,
  explainSaveFailure,
} from "./save-problems.ts";

/**
 * How long a viewer may take to give its document or to note a save. After this it counts as hung, so
 * the largest document on a busy machine must need far less.
 */
const VIEWER_PATIENCE_MS = 3 * 60_000;

/** After this time the person is told that a save takes long, and its edits are kept meanwhile. */
export const SAVE_PATIENCE_MS = 10_000;

/** How long a busy page may take to say whether it has unsaved edits, when nobody waits for it. */
export const PAGE_PATIENCE_MS = 10_000;

/** What saving needs besides the open documents. */
export interface SaveServices extends CommitServices {
  /** Called after the person has replaced a version on disk that the editor had not taken in. */
  onOverwritten(agentId: string, docPath: string): void;
  keptEdits: KeptEdits;
  /** The ordinary saves of each editor. */
  saves: JoiningQueue<LiveSaveOutcome>;
}

/** How a save may differ from the ordinary one. */
export interface SaveOptions {
  /** The disk revision that the person has agreed to replace. */
  overwrite?: DiskRevision | undefined;
  /** One of the documents in a canvas page. */
  docPath?: string | undefined;
  /**
   * Nobody has asked for this save, so it doesn't replace a file by an empty document. Its text would be
   * lost with the editor's history, and there is nothing in the editor that could be lost meanwhile.
   */
  isUnasked?: boolean | undefined;
}

/** How the save of an open document ended. */
export type LiveSaveOutcome =
  | { status: "conflict"; agentId: string; docPath: string; disk: DiskRevision }
  | { status: "saved" | "unchanged"; result: LiveDocumentCalls["save"]["result"] };

/** Saves the open document that a handle names, unless its file has changed meanwhile. */
export async function saveSession(
  host: SaveServices,
  handle: unknown,
  isUnasked: boolean,
): Promise<LiveSaveOutcome> {
  return saveMount(host, await resolveHandle(host, handle), { isUnasked });
}

/**
 * Saves the document on screen, for a person who waits for it. Returns null when there is none. What
 * goes wrong is told in a sentence that names the document; a save that takes long goes on.
 */
export async function saveOnScreen(
  host: SaveServices,
  options: SaveOptions = {},
): Promise<LiveSaveOutcome | null> {
  const mount = await editedMount(host, options.docPath);
  if (!mount) return null;
  const { docPath } = mount.announcement;
  try {
    const saving = saveMount(host, mount, options);
    return await withinTime(saving, SAVE_PATIENCE_MS, describeSlowSave(docPath));
  } catch (cause) {
    if (cause instanceof EditsGivenUpError || cause instanceof EmptiedError) return null;
    throw explainSaveFailure(docPath, cause);
  }
}

/**
 * Saves an open document, unless its file has changed meanwhile. Its edits are kept as soon as that
 * fails or takes long.
 */
export async function saveMount(
  host: SaveServices,
  mount: Mount,
  { overwrite, isUnasked = false }: SaveOptions = {},
): Promise<LiveSaveOutcome> {
  // The person may give them up while the save waits for its turn.
  const edits = await editsInHand(host, mount);
  const save = () => {
    const saving = writeEdits(host, mount, edits, { overwrite, isUnasked });
    void keepWhileSlow(host, mount, edits, saving);
    return saving;
  };
  // Where a folder hangs, each further save would only hang too.
  return overwrite === undefined ? host.saves.run(`${edits.key} ${isUnasked}`, save) : save();
}

/** From the moment a save takes long, keeps what is typed while it goes on. */
async function keepWhileSlow(
  host: SaveServices,
  mount: Mount,
  edits: EditsInHand,
  saving: Promise<unknown>,
): Promise<void> {
  const isOver = Promise.allSettled([saving]);
  while ((await valueWithin(isOver, SAVE_PATIENCE_MS)) === TIMED_OUT)
    await keepEdits(host, mount, edits);
}

/** The edits that an editor holds now. */
export async function editsInHand(host: SaveServices, mount: Mount): Promise<EditsInHand> {
  const { agentId, docPath } = mount.announcement;
  const root = await host.workspaceRootFor(agentId);
  return host.keptEdits.inHand(root, resolve(root, docPath), mount);
}

/**
 * Keeps what an editor holds, if it has unsaved edits or comments that are still being written. Never
 * rejects.
 */
async function keepEdits(host: SaveServices, mount: Mount, edits: EditsInHand): Promise<void> {
  try {
    const since = edits.keptVersion();
    const reading = readUnsentComments(mount, since).then(async (withComments) => {
      if (withComments) return withComments;
      // The same time as for the bytes: those of an editor without edits must never count as edits.
      const isEdited = await hasEdits(mount.source, VIEWER_PATIENCE_MS, { since });
      return isEdited === false ? null : readLiveBytes(mount);
    });
    const live = await withinTime(reading, VIEWER_PATIENCE_MS, "The viewer doesn't answer.");
    if (!live) return;
    // Another document in its place would be kept, and opened later, as this one.
    if (mount.source.current()?.generation !== mount.generation) return;
    await edits.keep(live, host.diskRevisions.latest(mount.source.id));
  } catch (error) {
    reportNotKept(error);
  }
}

function reportNotKept(error: unknown): void {
  console.error("[live-document-host] unsaved edits could not be kept", error);
}

/** Keeps the unsaved edits of all open documents. Never rejects. */
export async function keepAllEdits(host: SaveServices): Promise<void> {
  await Promise.all(mounts(host).map((mount) => keepMount(host, mount)));
}

/** Keeps the unsaved edits of an open document until they are saved or given up. Never rejects. */
export async function keepMount(host: SaveServices, mount: Mount): Promise<void> {
  const edits = await editsInHand(host, mount).catch(reportNotKept);
  if (edits) await keepEdits(host, mount, edits);
}

/** Notes that the person has given up the edits of an open document. */
export async function giveUpMount(host: SaveServices, mount: Mount): Promise<void> {
  const { agentId, docPath } = mount.announcement;
  // Of a job that is gone, nothing was kept.
  const root = await host.workspaceRootFor(agentId).catch(() => undefined);
  if (root !== undefined) host.keptEdits.giveUp(resolve(root, docPath), mount);
  // Nothing can take a document from a viewer that hangs, which has no edits to lose now.
  await mount.source.endIfHung?.();
}

async function writeEdits(
  host: SaveServices,
  mount: Mount,
  edits: EditsInHand,
  { overwrite, isUnasked }: SaveOptions,
): Promise<LiveSaveOutcome> {
  let hasEnded = false;
  try {
    const handle = await handleOfMount(host, mount);
    const opened = await resolveHandle(host, handle);
    // Read before the bytes, so that a reload during this save can't give it a newer base.
    const base = host.diskRevisions.base(opened.canonical, opened.source.id);
    const hangs = `${basename(opened.announcement.docPath)} can't be saved, because its viewer doesn't answer.`;
    // Unanswered, it counts as edited. Nobody waits for this, as the document's queue would stand still.
    let isEdited: boolean | undefined;
    void hasEdits(opened.source, VIEWER_PATIENCE_MS).then((answer) => {
      isEdited = answer;
    });
    const reading = Promise.all([readLiveBytes(opened), readUnsentComments(opened)]);
    const [live, withComments] = await withinTime(reading, VIEWER_PATIENCE_MS, hangs);
    const keep = () => edits.keep(withComments ?? live, base).catch(reportNotKept);
    const { source, announcement, canonical } = await resolveHandle(host, handle);
    const { agentId, docPath } = announcement;
    const outcome = await commitSave(host, {
      agentId,
      docPath,
      bytes: live.bytes,
      isBehindDisk: live.isBehindDisk,
      isEmptied: isUnasked && live.isEmpty,
      guard: { kind: "held", holder: source, base, overwrite },
      areGivenUp: edits.areGivenUp,
      beforeOverwriting: keep,
      async onEnd(isWritten) {
        hasEnded = true;
        // An editor that crashes now has left at least this.
        const keeping = withComments || (!isWritten && isEdited !== false) ? keep() : undefined;
        if (isWritten) edits.noteSaved(live.version);
        else await keeping;
      },
    });
    if (outcome.status === "conflict") return { ...outcome, agentId, docPath };

    if (overwrite !== undefined && outcome.status === "saved") host.onOverwritten(agentId, docPath);
    const marked = await markSaved(host, handle, live.version);
    await announceSave(host, agentId, docPath, outcome.written);
    const { length } = live.bytes;
    const result = { path: docPath, bytes: length, canonical, ...outcome.written, ...marked };
    return { status: outcome.status, result };
  } catch (error) {
    // Nobody waits for this, because the viewer may be what has failed.
    if (!hasEnded) void keepEdits(host, mount, edits);
    throw error;
  }
}

async function markSaved(
  host: SaveServices,
  handle: unknown,
  version: number,
): Promise<{ markSavedError?: string }> {
  try {
    const { source } = await resolveHandle(host, handle);
    const marking = source.request({ id: newId(), op: "markSaved", version });
    await withinTime(marking, VIEWER_PATIENCE_MS, "The viewer doesn't answer.");
    return {};
  } catch (error) {
    return { markSavedError: describeError(error) };
  }
}
