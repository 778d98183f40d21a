import { readFile } from "node:fs/promises";
import { resolve } from "node:path";
import {
  classifyDocument,
  expectsZipPackage,
  isCompoundFile,
  isZipPackage,
  resolveViewerKind,
} from "@kyr/agent-protocol/documents.ts";
import { revisionOf } from "@kyr/agent-protocol/live-document-paths.ts";
import type { FsBroker } from "@kyr/agent-runtime/files/fs-broker.ts";
import type { DiskRevision } from "@kyr/desktop-protocol/records.ts";
import type { DocumentBytes, OpenedDocumentBytes } from "@kyr/desktop-protocol/results.ts";
import { MalformedPdfError } from "@kyr/docbundle/errors.ts";
import {
  currentPdfVersion,
  enumeratePdfRevisions,
  isPdf,
  type PdfRevision,
  sliceRevision,
} from "@kyr/docbundle/pdf-revisions.ts";
import type { BaseRevision, DiskRevisions } from "../live-documents/disk-revisions.ts";
import type { KeptEdits } from "../live-documents/kept-edits.ts";
import type { WiringContext } from "./wiring-context.ts";

/** The base of edits that no version on disk can take, so that the person has to choose. */
const NO_REVISION: DiskRevision = "0".repeat(64);

/** What reading documents needs. */
export interface DocumentReaderServices {
  fsBroker: FsBroker;
  diskRevisions: DiskRevisions;
}

/** What opening documents in an editor needs. */
export interface DocumentOpenerServices extends DocumentReaderServices {
  keptEdits: Pick<KeptEdits, "leftBehind">;
}

/** A document that was read in order to be edited. */
export interface OpenedDocument extends Omit<OpenedDocumentBytes, "agentSince"> {
  /**
   * Makes the read revision the base of the source with this id. Call it when that source starts to
   * hold these bytes: until then its saves still belong to its previous copy. Returns the base, which
   * changes with each save of the copy.
   */
  recordBase(sourceId: string): BaseRevision;
  /** When the agent began that alone has made this version of that one; see `DiskRevisions`. */
  agentSince(from: DiskRevision | undefined): number | undefined;
  /** Why no viewer can open it. */
  damage?: MalformedPdfError;
  /** Call it when the edits of an earlier editor can't be the reason if this one doesn't open. */
  uncount?(): void;
}

/** The steps that read a job's documents, inside its workspace or outside. */
export function createDocumentReader(
  { fsBroker }: DocumentReaderServices,
  { outsidePath }: Pick<WiringContext, "outsidePath">,
) {
  async function readDocumentFile(root: string, subpath: string) {
    const outside = await outsidePath(root, subpath);
    return outside === undefined
      ? { bytes: await fsBroker.readFileBytes(root, subpath), outside: false }
      : { bytes: await readFile(outside), outside: true };
  }

  async function readCurrentDocumentBytes(root: string, subpath: string): Promise<DocumentBytes> {
    const { damage, ...document } = describeBytes(await readDocumentFile(root, subpath));
    if (damage) throw damage;
    return document;
  }

  return {
    readDocumentFile,
    readCurrentDocumentBytes,

    /** The bytes of a PDF's revision, counted from 1. */
    async readVersionBytes(root: string, subpath: string, version: number): Promise<Uint8Array> {
      const { bytes } = await readDocumentFile(root, subpath);
      return sliceRevision(bytes, requireRevision(subpath, enumeratePdfRevisions(bytes), version));
    },
  };
}

function describeBytes({
  bytes,
  outside,
}: {
  bytes: Uint8Array;
  outside: boolean;
}): DocumentBytes & Pick<OpenedDocument, "damage"> {
  const readOnly = outside && { readOnly: true as const };
  try {
    const version = currentPdfVersion(bytes);
    return { bytes, ...(version !== undefined && { version }), ...readOnly };
  } catch (error) {
    if (!(error instanceof MalformedPdfError)) throw error;
    return { bytes, ...readOnly, damage: error };
  }
}

/**
 * Returns the function that opens a job's document for an editor. It reads inside the document's queue,
 * so that no save of it is half done. Where an editor has ended before its edits were saved, the next
 * one gets the document with them, on their old base.
 */
export function createDocumentOpener(
  services: DocumentOpenerServices,
  context: Pick<WiringContext, "outsidePath">,
): (root: string, subpath: string) => Promise<OpenedDocument> {
  const { diskRevisions, keptEdits } = services;
  const { readDocumentFile } = createDocumentReader(services, context);
  return async (root, subpath) => {
    const key = await diskRevisions.keyFor(root, subpath);
    return diskRevisions.serialize(key, async () => {
      const read = await readDocumentFile(root, subpath).then(describeBytes);
      const at = (revision: DiskRevision) => ({
        revision,
        recordBase: (sourceId: string) => diskRevisions.record(key, sourceId, revision),
        agentSince: (from: DiskRevision | undefined) => diskRevisions.agentSince(from, revision),
      });
      const left = await keptEdits.leftBehind(resolve(root, subpath), read.bytes);
      if (!left) return { ...read, ...at(revisionOf(read.bytes)) };
      const { bytes, base = NO_REVISION, uncount } = left;
      return { ...read, ...at(base), bytes, hasUnsavedEdits: true, uncount };
    });
  };
}

/** The revision with this number, counted from 1. Throws when there is none. */
export function requireRevision(
  subpath: string,
  revisions: readonly PdfRevision[],
  version: number,
): PdfRevision {
  const revision = revisions[version - 1];
  if (revision) return revision;
  throw new Error(
    `"${subpath}" has ${revisions.length} revision(s); version ${version} does not exist.`,
  );
}

/** The engine that shows a document in a native viewer. Throws for every other kind of file. */
export function engineFor(method: string, subpath: string): "pdf" | "inkwright" {
  const kind = resolveViewerKind(subpath, classifyDocument(subpath));
  if (kind === "pdf" || kind === "inkwright") return kind;
  throw new Error(
    `${method}: "${subpath}" gets no engine — the viewer page mounts PDFs and Inkwright documents; text and markdown are edited as files and rendered in the app's own window.`,
  );
}

/** Throws when the bytes lack the signature of the format that the file name indicates. */
export function assertEngineBytes(
  subpath: string,
  engine: "pdf" | "inkwright",
  bytes: Uint8Array,
): void {
  if (engine === "pdf" && !isPdf(bytes)) {
    throw new Error(
      `"${subpath}" does not start with the %PDF- signature (${bytes.length} bytes), so the PDF viewer was not asked to open it.`,
    );
  }
  if (engine === "inkwright" && expectsZipPackage(subpath) && !isZipPackage(bytes)) {
    if (isCompoundFile(bytes))
      throw new Error(
        `"${subpath}" is protected by a password, or is in an older binary format, so the Inkwright editor was not asked to open it.`,
      );
    throw new Error(
      `"${subpath}" does not start with the ZIP signature (${bytes.length} bytes), so the Inkwright editor was not asked to open it. That format is a ZIP package: the file is truncated, or it is not one under that name.`,
    );
  }
}
