import { extensionOf, isZipPackage } from "@kyr/agent-protocol/documents.ts";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { revisionOf } from "@kyr/agent-protocol/live-document-paths.ts";
import type { DiskRevision } from "@kyr/desktop-protocol/records.ts";
import { enumeratePdfRevisions, isPdf } from "@kyr/docbundle/pdf-revisions.ts";
import { readForUpdate } from "@kyr/node-kit/atomic-write.ts";
import { isReadOnly, unlessMissing } from "@kyr/node-kit/files.ts";
import type { BundleService } from "@kyr/runtime-contract/bundle-service.ts";
import type { BaseRevision } from "./disk-revisions.ts";
import { type DocumentSources, findSourceHolding } from "./held-documents.ts";
import type { DocumentSource } from "./page-document-source.ts";
import { EditsGivenUpError, EmptiedError, SaveRefusedError } from "./save-problems.ts";

/** What writing a document needs besides the open documents. */
export interface CommitServices extends DocumentSources {
  /** The path to write, confined to the workspace. The file may be missing. */
  resolveWritePath(root: string, subpath: string): Promise<string>;
  bundleService(agentId: string): Promise<Pick<BundleService, "forFile">>;
  /** Called after a PDF was written, with its new number of revisions. */
  onSaved(agentId: string, docPath: string, version: number): Promise<void>;
}

/** The state in which a save expects to find the file. */
type SaveGuard =
  | {
      kind: "held";
      holder: DocumentSource;
      base: BaseRevision | undefined;
      /** The disk revision that the person has agreed to replace. */
      overwrite?: DiskRevision | undefined;
    }
  | { kind: "native-hash"; hash: string };

interface Commit {
  agentId: string;
  docPath: string;
  bytes: Uint8Array;
  /** The bytes lack what the file has, whatever their base says. */
  isBehindDisk?: boolean | undefined;
  /** The document has no text, and nobody has asked to save it. It doesn't replace a file that has some. */
  isEmptied?: boolean | undefined;
  guard: SaveGuard;
  /** Whether the person has given up what the bytes hold. It is then not written any more. */
  areGivenUp?(): boolean;
  /** Called before the bytes are written in a way that a power failure can cut short. */
  beforeOverwriting?(): Promise<void>;
  /** Called with whether the file has the bytes now, before any other work on the document. */
  onEnd?(isWritten: boolean): Promise<void>;
}

interface Written {
  version?: number;
  storeRefreshError?: string;
}

type CommitOutcome =
  | { status: "conflict"; disk: DiskRevision }
  | { status: "unchanged"; written?: undefined }
  | { status: "saved"; written: Written };

/** Writes the bytes if the file is still as the guard expects it, inside the document's queue. */
export async function commitSave(host: CommitServices, commit: Commit): Promise<CommitOutcome> {
  const root = await host.workspaceRootFor(commit.agentId);
  const key = await host.diskRevisions.keyFor(root, commit.docPath);
  return host.diskRevisions.serialize(key, async () => {
    let outcome: CommitOutcome | undefined;
    try {
      const path = await host.resolveWritePath(root, commit.docPath);
      outcome = await commitSaveUnlocked(host, commit, key, path);
      return outcome;
    } finally {
      await commit.onEnd?.(outcome !== undefined && outcome.status !== "conflict");
    }
  });
}

async function commitSaveUnlocked(
  host: CommitServices,
  commit: Commit,
  key: string,
  path: string,
): Promise<CommitOutcome> {
  const { bytes, guard, docPath, areGivenUp = () => false } = commit;
  if (areGivenUp()) throw new EditsGivenUpError(docPath);
  const file = await unlessMissing(readForUpdate(path));
  if (guard.kind === "native-hash")
    await assertUntouched(host, commit.agentId, key, file?.bytes, guard.hash);
  const noteInFile = () => {
    if (guard.kind === "held")
      host.diskRevisions.advance(key, guard.holder.id, guard.base, revisionOf(bytes));
  };
  if (file?.bytes.equals(bytes)) {
    noteInFile();
    return { status: "unchanged" };
  }
  if (guard.kind === "held" && !guard.base && !guard.overwrite) {
    throw new Error(
      `no revision of "${docPath}" was recorded when it was opened, so a save cannot tell whether the file moved under it. Nothing was written.`,
    );
  }
  if (!file) {
    const message = `"${docPath}" was deleted since it was opened. Nothing was written.`;
    throw new SaveRefusedError(message, "ENOENT");
  }
  if (guard.kind === "held") {
    const disk = revisionOf(file.bytes);
    const isBehind =
      commit.isBehindDisk || (guard.holder.holdsForeignCopy && !extendsPdf(bytes, file.bytes));
    const isExpected = guard.overwrite
      ? disk === guard.overwrite
      : disk === guard.base?.revision && !isBehind;
    if (!isExpected) return { status: "conflict", disk };
  }
  if (commit.isEmptied && file.bytes.toString().trim() !== "") throw new EmptiedError(docPath);

  if (await isReadOnly(path))
    throw new SaveRefusedError(`"${docPath}" is read-only. Nothing was written.`, "EROFS");
  assertFormatFits(docPath, bytes);
  const version = isPdf(bytes) ? enumeratePdfRevisions(bytes).length : undefined;
  // If another program wrote the file meanwhile, repeat the comparison with its new content.
  const { beforeOverwriting } = commit;
  if (!(await file.replace(bytes, { isWanted: () => !areGivenUp(), beforeOverwriting })))
    return commitSaveUnlocked(host, commit, key, path);
  noteInFile();
  const refresh = await refreshBundle(host, commit.agentId, path);
  return { status: "saved", written: { ...(version !== undefined && { version }), ...refresh } };
}

async function assertUntouched(
  host: CommitServices,
  agentId: string,
  key: string,
  onDisk: Uint8Array | undefined,
  hash: string,
): Promise<void> {
  if (!onDisk || revisionOf(onDisk) !== hash) {
    throw new Error("The PDF changed on disk. Reopen it before saving native edits.");
  }
  if (await findSourceHolding(host, key, agentId)) {
    throw new Error(
      "The PDF is now open in the UI. Native edits were not saved; use the live viewer.",
    );
  }
}

/**
 * Whether the bytes start with the PDF on disk. A PDF is saved by appending, so a copy that doesn't
 * is outdated. True for other formats.
 */
function extendsPdf(bytes: Uint8Array, onDisk: Buffer): boolean {
  if (!isPdf(bytes) && !isPdf(onDisk)) return true;
  return onDisk.equals(bytes.subarray(0, onDisk.length));
}

/** The Word editor opens other formats too, but only exports DOCX. */
function assertFormatFits(docPath: string, bytes: Uint8Array): void {
  if (!isZipPackage(bytes) || extensionOf(docPath) === "docx") return;
  throw new Error(
    `"${docPath}" is not a .docx file, and the editor can only save that format. Nothing was written.`,
  );
}

async function refreshBundle(
  host: CommitServices,
  agentId: string,
  path: string,
): Promise<Written> {
  try {
    await (await host.bundleService(agentId)).forFile(path);
    return {};
  } catch (error) {
    console.error(
      "[live-document-host] save written but the document store was not refreshed",
      error,
    );
    return { storeRefreshError: describeError(error) };
  }
}

/** Reports a written PDF version to the pages. A failure is logged and does not fail the save. */
export async function announceSave(
  host: CommitServices,
  agentId: string,
  docPath: string,
  written: Written | undefined,
): Promise<void> {
  if (written?.version === undefined) return;
  try {
    await host.onSaved(agentId, docPath, written.version);
  } catch (error) {
    console.error("[live-document-host] save recorded but not announced to the UI", error);
  }
}
