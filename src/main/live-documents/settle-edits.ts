import { mkdir } from "node:fs/promises";
import { basename, dirname, resolve } from "node:path";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { canonicalise, revisionOf } from "@kyr/agent-protocol/live-document-paths.ts";
import type { UnsavedChangesAnswer } from "@kyr/desktop-protocol/results.ts";
import { type SaveObstacle, settleUnsavedEdits } from "@kyr/desktop-protocol/unsaved-edits.ts";
import { createFile } from "@kyr/node-kit/atomic-write.ts";
import { isMissing, realpathDeepest } from "@kyr/node-kit/files.ts";
import { withinTime } from "@kyr/node-kit/within-time.ts";
import type { LastWorkDecision } from "@kyr/shell/window.ts";
import {
  dirtyOnScreen,
  handleOfMount,
  hasEdits,
  type Mount,
  mayHoldEdits,
  mounts,
  newId,
  readLiveBytes,
} from "./held-documents.ts";
import {
  type LiveSaveOutcome,
  type SaveOptions,
  type SaveServices,
  saveOnScreen,
  saveSession,
} from "./live-document-save.ts";
import type { DocumentSource } from "./page-document-source.ts";
import { describeSaveFailure } from "./save-problems.ts";
import type { UnsavedCopies } from "./unsaved-copies.ts";

/** Keeps the edits that a save could not write, and settles all edits before their pages go. */

export interface EditServices extends SaveServices {
  unsavedCopies: UnsavedCopies;
  /** `problem` says why the edits are not saved yet. */
  askAboutUnsavedChanges(docPath: string, problem?: string): Promise<UnsavedChangesAnswer>;
}

/** A save that takes longer goes on while the person is asked whether to wait for it. */
const SAVE_PATIENCE_MS = 10_000;

/** How long a busy page may take to say whether it has unsaved edits, when nobody waits for it. */
const PAGE_PATIENCE_MS = 10_000;

/** A viewer that reports edits after this many saves will always do so, and the person is asked. */
const UNASKED_SAVES = 3;

/**
 * Saves the document on screen. When that fails, copies are kept of all unsaved edits, and the error
 * names the document.
 */
export async function saveOnScreenOrKeep(
  host: EditServices,
  options?: SaveOptions,
): Promise<LiveSaveOutcome | null> {
  let outcome: LiveSaveOutcome | null | undefined;
  try {
    outcome = await saveOnScreen(host, options);
  } catch (cause) {
    const docPath = (await dirtyOnScreen(host).catch(() => null))?.docPath;
    const problem = docPath && describeSaveFailure(docPath, cause);
    throw problem ? new Error(`${problem}.`, { cause }) : cause;
  } finally {
    // A page that hangs must not hold up the answer.
    if (!outcome || outcome.status === "conflict") void keepUnsaved(host);
    else await host.unsavedCopies.drop(outcome.result.canonical);
  }
  return outcome;
}

/**
 * Asks whether to save a document that is about to leave the screen. When its edits are given up, so is
 * their copy.
 */
export async function askBeforeClosing(
  host: EditServices,
  docPath: string,
): Promise<UnsavedChangesAnswer> {
  const answer = await host.askAboutUnsavedChanges(docPath);
  if (answer === "discard") {
    await forEachMount(host, async (mount) => {
      if (!mount.source.onScreen || mount.announcement.docPath !== docPath) return;
      await host.unsavedCopies.drop(await pathOf(host, mount));
    });
  }
  return answer;
}

/**
 * Saves all edits, and asks the person about those that can't be saved, and about those in an agent's
 * page, which are never saved unasked. Resolves to "stay" when the person cancels.
 */
export async function settleAllEdits(host: EditServices): Promise<LastWorkDecision> {
  const discarded: Mount[] = [];
  const saved: DocumentSource[] = [];
  // The person can type on until the last save has finished, so every document is looked at again.
  for (;;) {
    const mount = await findUnsaved(host, discarded);
    if (!mount) break;
    const { source } = mount;
    const saves = saved.filter((other) => other === source).length;
    const isAutosaved = !source.holdsForeignCopy && saves < UNASKED_SAVES;
    const outcome = await settleEdits(host, mount, isAutosaved);
    if (outcome === "kept") return "stay";
    if (outcome === "discarded") discarded.push(mount);
    else saved.push(source);
  }
  await host.unsavedCopies.dropAll();
  return "leave";
}

/** Saves all edits that need no consent, and keeps copies of the others only. Never rejects. */
export async function saveOrKeepAllEdits(host: EditServices): Promise<void> {
  const settled = new Set<string>();
  // One document can be held twice, with edits in one place only.
  const unsettled = new Set<string>();
  await forEachMount(host, async (mount) => {
    const isUnsaved = await hasEdits(mount.source, PAGE_PATIENCE_MS, true);
    // A page that doesn't answer can't give its document either.
    if (isUnsaved === undefined) return;
    const path = await pathOf(host, mount);
    if (!isUnsaved || (!mount.source.holdsForeignCopy && (await isSaved(host, mount)))) {
      settled.add(path);
    } else {
      unsettled.add(path);
      await keep(host, mount);
    }
  });
  const needless = [...settled.difference(unsettled)];
  await Promise.allSettled(needless.map((path) => host.unsavedCopies.drop(path)));
}

/** Keeps a copy of every document that has unsaved edits. Never rejects. */
export async function keepUnsaved(host: EditServices): Promise<void> {
  await forEachMount(host, async (mount) => {
    const isUnsaved = await hasEdits(mount.source, PAGE_PATIENCE_MS);
    if (isUnsaved) await keep(host, mount);
    if (isUnsaved === false) await host.unsavedCopies.drop(await pathOf(host, mount));
  });
}

async function forEachMount(host: EditServices, work: (mount: Mount) => Promise<void>) {
  for (const result of await Promise.allSettled(mounts(host).map(work))) {
    if (result.status === "rejected")
      console.error("[live-document-host] unsaved edits could not be kept", result.reason);
  }
}

async function isSaved(host: EditServices, mount: Mount): Promise<boolean> {
  try {
    const outcome = await saveSession(host, await handleOfMount(host, mount));
    return outcome.status !== "conflict";
  } catch (error) {
    console.error("[live-document-host] save before the end failed", error);
    return false;
  }
}

async function keep(host: EditServices, mount: Mount): Promise<void> {
  const { bytes } = await readLiveBytes(mount);
  await host.unsavedCopies.keep(await pathOf(host, mount), bytes);
}

async function pathOf(host: EditServices, { announcement }: Mount): Promise<string> {
  const root = await host.workspaceRootFor(announcement.agentId);
  return realpathDeepest(resolve(root, announcement.docPath));
}

async function findUnsaved(
  host: EditServices,
  discarded: readonly Mount[],
): Promise<Mount | undefined> {
  for (const mount of mounts(host)) {
    const isDiscarded = discarded.some(
      ({ source, generation }) => source === mount.source && generation === mount.generation,
    );
    if (!isDiscarded && (await mayHoldEdits(mount.source, true))) return mount;
  }
  return undefined;
}

function settleEdits(
  host: EditServices,
  mount: Mount,
  isAutosaved: boolean,
): ReturnType<typeof settleUnsavedEdits> {
  let isGone = false;
  let saving: Promise<LiveSaveOutcome> | undefined;
  return settleUnsavedEdits({
    docPath: mount.announcement.docPath,
    isAutosaved,
    ask(docPath, obstacle) {
      isGone = obstacle?.kind === "failed" && isMissing(obstacle.error);
      return host.askAboutUnsavedChanges(docPath, obstacle && problemOf(docPath, obstacle));
    },
    async save(options) {
      // Another document has come in its place, which the next look finds.
      if (mount.source.current()?.generation !== mount.generation) return null;
      if (isGone) return recreate(host, mount);
      saving ??= handleOfMount(host, mount)
        .then((handle) => saveSession(host, handle, options))
        .finally(() => {
          saving = undefined;
        });
      return withinTime(
        saving,
        SAVE_PATIENCE_MS,
        `Saving ${mount.announcement.docPath} takes unusually long`,
      );
    },
  });
}

function problemOf(docPath: string, obstacle: SaveObstacle): string {
  return obstacle.kind === "failed"
    ? `${describeSaveFailure(docPath, obstacle.error) ?? describeError(obstacle.error)}.`
    : `${basename(docPath)} has changed on disk. Saving replaces that version.`;
}

/** Writes a document whose file is gone to its old place, as the person has asked. */
async function recreate(host: EditServices, mount: Mount) {
  const { agentId, docPath } = mount.announcement;
  const { bytes, version } = await readLiveBytes(mount);
  const path = await host.resolveWritePath(await host.workspaceRootFor(agentId), docPath);
  await mkdir(dirname(path), { recursive: true });
  await createFile(path, bytes);
  host.diskRevisions.record(await canonicalise(path), mount.source.id, revisionOf(bytes));
  await mount.source.request({ id: newId(), op: "markSaved", version });
  return { status: "saved" } as const;
}
