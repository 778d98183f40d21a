import { mkdir } from "node:fs/promises";
import { basename, dirname, join, normalize, resolve } from "node:path";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { canonicalise, revisionOf } from "@kyr/agent-protocol/live-document-paths.ts";
import type { DiskRevision } from "@kyr/desktop-protocol/records.ts";
import type { SettleOutcome, UnsavedChangesAnswer } from "@kyr/desktop-protocol/results.ts";
import { createFile } from "@kyr/node-kit/atomic-write.ts";
import { isMissing, unlessCode } from "@kyr/node-kit/files.ts";
import { withinTime } from "@kyr/node-kit/within-time.ts";
import {
  hasEdits,
  type Mount,
  mayHoldEdits,
  mounts,
  newId,
  readLiveBytes,
} from "./held-documents.ts";
import {
  editsInHand,
  giveUpMount,
  keepMount,
  PAGE_PATIENCE_MS,
  SAVE_PATIENCE_MS,
  type SaveServices,
  saveMount,
} from "./live-document-save.ts";
import type { DocumentSource } from "./page-document-source.ts";
import { createBeside } from "./recovered-edits.ts";
import {
  describeSlowSave,
  EditsGivenUpError,
  EmptiedError,
  explainSaveFailure,
  isWriteProtected,
} from "./save-problems.ts";

/**
 * Settles the edits in open documents before they leave the screen, for whatever reason: each is saved
 * or given up by the person.
 */

/** What leaving needs besides saving. */
export interface LeavingServices extends SaveServices {
  /** `problem` says why the edits are not saved yet. */
  askAboutUnsavedChanges(docPath: string, problem?: string): Promise<UnsavedChangesAnswer>;
  /** Takes the copies of documents whose own folder is gone or read-only. */
  homeFolder: string;
}

export interface LeavingOptions {
  /** Without it, nothing is asked: a save that fails is thrown, and other edits "need-consent". */
  mayAsk: boolean;
  /** The caller asks which version of a changed file survives. Otherwise that is asked here. */
  returnsConflicts?: boolean;
  /** The path of a document whose edits the person has given up already. */
  givenUp?: string | undefined;
}

/** A viewer that reports edits after this many saves will always do so, and the person is asked. */
const UNASKED_SAVES = 3;

/** The one way in which documents with edits leave. */
export interface Leaving {
  /**
   * Settles the edits of all open documents. Who asks while an earlier call is at it gets the same
   * answer, so that the person is asked once.
   */
  settle(options: LeavingOptions): Promise<SettleOutcome>;
  /** Saves what needs no consent, and keeps the rest. For when nobody can be asked; never rejects. */
  saveOrKeep(): Promise<void>;
  /** Resolves once nothing is being settled, to whether the last edits have just been settled. */
  hasJustSettled(): Promise<boolean>;
}

export function createLeaving(host: LeavingServices): Leaving {
  let running: Promise<SettleOutcome> | undefined;
  return {
    async settle(options) {
      while (running) {
        const outcome = await running.catch(() => null);
        if (outcome?.status === "settled" || outcome?.status === "kept") return outcome;
      }
      running = settleAll(host, options).finally(() => {
        running = undefined;
      });
      return running;
    },
    async saveOrKeep() {
      await Promise.allSettled(mounts(host).map((mount) => saveOrKeepMount(host, mount)));
    },
    hasJustSettled: async () => (await running?.catch(() => null))?.status === "settled",
  };
}

async function settleAll(host: LeavingServices, options: LeavingOptions): Promise<SettleOutcome> {
  const discarded = mounts(host).filter(
    ({ announcement }) => announcement.docPath === options.givenUp,
  );
  for (const mount of discarded) await giveUpMount(host, mount);
  const saves = new Map<DocumentSource, number>();
  // The person can type on until the last save has finished, so every document is looked at again.
  for (;;) {
    const mount = await findUnsaved(host, discarded);
    if (!mount) return { status: "settled", ...(discarded.length > 0 && { hasDiscarded: true }) };
    const { source } = mount;
    const savesSoFar = saves.get(source) ?? 0;
    const isAutosaved = !source.holdsForeignCopy && savesSoFar < UNASKED_SAVES;
    const outcome = await settleMount(host, mount, isAutosaved, options);
    if (outcome === "saved") saves.set(source, savesSoFar + 1);
    else if (outcome === "discarded") {
      discarded.push(mount);
      const others = mounts(host).filter(
        (other) => other.source !== mount.source && isSame(other, mount),
      );
      for (const other of others) await giveUpMount(host, other);
    } else return outcome;
  }
}

async function saveOrKeepMount(host: LeavingServices, mount: Mount): Promise<void> {
  const { source } = mount;
  // A page that doesn't answer can't give its document either.
  if (!(await hasEdits(source, PAGE_PATIENCE_MS, { isLeaving: true }))) return;
  // The save may take longer than the editor has left.
  const keeping = keepMount(host, mount);
  const isAutosaved = !source.holdsForeignCopy;
  await settleMount(host, mount, isAutosaved, { mayAsk: false }).catch((error) => {
    console.error("[live-document-host] save before the end failed", error);
  });
  await keeping;
  // The person may have typed on meanwhile.
  await keepMount(host, mount);
}

async function findUnsaved(
  host: LeavingServices,
  discarded: readonly Mount[],
): Promise<Mount | undefined> {
  for (const mount of mounts(host)) {
    const isDiscarded = discarded.some((other) => isSame(other, mount));
    if (!isDiscarded && (await mayHoldEdits(mount.source, true))) return mount;
  }
  return undefined;
}

/**
 * A page of the agent can announce its document anew at any time, and in many viewers as "a.docx", "./a.docx"
 * and so on. The person must not be asked about it for ever.
 */
function isSame(mount: Mount, other: Mount): boolean {
  const [a, b] = [mount.announcement, other.announcement];
  if (mount.source.holdsForeignCopy && other.source.holdsForeignCopy) {
    return a.agentId === b.agentId && normalize(a.docPath) === normalize(b.docPath);
  }
  return mount.source === other.source && mount.generation === other.generation;
}

type SaveResult =
  { status: "saved" | "unchanged" | "copied" } | { status: "conflict"; disk: DiskRevision };

/**
 * Saves the document's edits, and asks about those that can't be saved until they are saved or given
 * up. Agreeing to save replaces the version that the last save has found on disk, or writes a copy when
 * the file is read-only. When its folder can't take one either, or is gone, the copy goes into the home
 * folder.
 */
async function settleMount(
  host: LeavingServices,
  mount: Mount,
  isAutosaved: boolean,
  { mayAsk, returnsConflicts = !mayAsk }: LeavingOptions,
): Promise<"saved" | "discarded" | SettleOutcome> {
  const { docPath } = mount.announcement;
  let save: () => Promise<SaveResult> = () => saveMount(host, mount, { isUnasked: isAutosaved });
  let problem: string | undefined;
  let isFolderTried = false;
  const giveUp = async () => {
    await giveUpMount(host, mount);
    return "discarded" as const;
  };
  for (let needsConsent = !isAutosaved; ; needsConsent = true) {
    if (needsConsent) {
      if (!mayAsk) return { status: "needs-consent" };
      void keepMount(host, mount);
      const answer = await host.askAboutUnsavedChanges(docPath, problem);
      if (answer === "cancel") return { status: "kept" };
      if (answer === "discard") return giveUp();
    }
    // Another document has come in its place, which the next look finds.
    if (mount.source.current()?.generation !== mount.generation) return "saved";
    try {
      const outcome = await withinTime(save(), SAVE_PATIENCE_MS, describeSlowSave(docPath));
      if (outcome.status === "copied") return giveUp();
      if (outcome.status !== "conflict") return "saved";
      const { disk } = outcome;
      if (returnsConflicts) return { status: "conflict", docPath, disk };
      save = () => saveMount(host, mount, { overwrite: disk });
      problem = `${basename(docPath)} has changed on disk. Saving replaces that version.`;
    } catch (error) {
      if (error instanceof EmptiedError) save = () => saveMount(host, mount);
      else if (!mayAsk) throw explainSaveFailure(docPath, error);
      problem = describeError(explainSaveFailure(docPath, error));
      const isProtected = isWriteProtected(error);
      if (!isProtected && !isMissing(error)) continue;
      if (isFolderTried) {
        save = () => saveCopy(host, mount, join(host.homeFolder, basename(docPath)));
        problem += " Saving puts a copy with your edits into your home folder.";
      } else if (isProtected) {
        save = () => saveCopy(host, mount);
        problem += " Saving puts a copy with your edits beside it.";
      } else {
        const path = resolve(await host.workspaceRootFor(mount.announcement.agentId), docPath);
        save = () => recreate(host, mount);
        problem = `${basename(docPath)} was deleted or moved. Saving writes it anew as ${path}.`;
      }
      isFolderTried = true;
    }
  }
}

/** Writes a document whose file can't be written to a new file beside it, or beside another path. */
async function saveCopy(
  host: LeavingServices,
  mount: Mount,
  elsewhere?: string,
): Promise<SaveResult> {
  const { agentId, docPath } = mount.announcement;
  const edits = await editsInHand(host, mount);
  const { bytes } = await readLiveBytes(mount);
  const path =
    elsewhere ?? (await host.resolveWritePath(await host.workspaceRootFor(agentId), docPath));
  if (edits.areGivenUp()) throw new EditsGivenUpError(docPath);
  await createBeside(path, path, bytes);
  return { status: "copied" };
}

/** Writes a document whose file is gone to its old place, as the person has asked, unless it is back. */
async function recreate(host: LeavingServices, mount: Mount): Promise<SaveResult> {
  const { agentId, docPath } = mount.announcement;
  const edits = await editsInHand(host, mount);
  const { bytes, version } = await readLiveBytes(mount);
  const path = await host.resolveWritePath(await host.workspaceRootFor(agentId), docPath);
  await mkdir(dirname(path), { recursive: true });
  // The folder may have hung until after the person has decided otherwise.
  if (edits.areGivenUp()) throw new EditsGivenUpError(docPath);
  const isBack = (await unlessCode(createFile(path, bytes), "EEXIST")) === null;
  if (isBack) return saveMount(host, mount);
  const key = await canonicalise(path);
  const { id } = mount.source;
  // The base that the document's view holds, too, and compares the file with when it is shown again.
  host.diskRevisions.advance(key, id, host.diskRevisions.base(key, id), revisionOf(bytes));
  await mount.source.request({ id: newId(), op: "markSaved", version });
  edits.noteSaved(version);
  return { status: "saved" };
}
