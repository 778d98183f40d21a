import { mkdir, realpath as realpathOnDisk, rm, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import {
  canonicalBundleDir,
  canonicalStoreRootDir,
  locateLegacyBundle,
} from "@kyr/agent-protocol/bundle-paths.ts";
import { isDocumentPath } from "@kyr/agent-protocol/documents.ts";
import { withBundleLock } from "@kyr/docbundle/bundle-lock.ts";
import { DocBundle } from "@kyr/docbundle/doc-bundle.ts";
import { DivergenceError, StaleHandleError } from "@kyr/docbundle/errors.ts";
import {
  authoritativeStateOf,
  conditionOfManifest,
  loadManifest,
  MANIFEST_FILENAME,
} from "@kyr/docbundle/manifest.ts";
import {
  detectedFormat,
  type RenditionFormat,
  type RenditionProvider,
  sha256Hex,
  sniffFormat,
} from "@kyr/docbundle/renditions.ts";
import { readIfPresent, unlessMissing } from "@kyr/node-kit/files.ts";
import { BundleHashIndex, INITIALIZERS_DIRNAME } from "./bundle-search.ts";
import { seedGlobalBundle } from "./bundle-seed.ts";
import { type ReadOptions, type ReadResult, readRendition } from "./rendition-reader.ts";
import { createWorkdir, type Realpath } from "./workdir.ts";

/** How often a read is tried while the document is being saved. */
const READ_ATTEMPTS = 3;

/** Why the store does not handle a path, worded to complete a sentence. */
const SCOPE_REFUSAL_REASONS = {
  "not-a-document": "its extension is not one this store bundles",
} as const;

/** Why a document can't be read from the store, worded to complete a sentence. */
const READ_REFUSAL_REASONS = {
  ...SCOPE_REFUSAL_REASONS,
  "not-bundled": "nothing has read it through the document store yet",
} as const;

export interface BundleServiceOptions {
  /** The folder that the paths given to the service are relative to. */
  workdir: string;
  docbundlesRoot: string;
  /** What can render here, in order of preference. */
  providers: readonly RenditionProvider[];
  /** How the documents of the working folder are found and read, instead of from the disk. */
  source?: {
    realpath: Realpath;
    readIfPresent(path: string): Promise<Uint8Array | null>;
  };
}

export type OpenForReadResult =
  { ok: true; bundle: DocBundle } | { ok: false; refusal: keyof typeof READ_REFUSAL_REASONS };

/** The bundles of a working folder's documents. Paths are relative to that folder, or absolute. */
export interface BundleService {
  isDocumentPath(path: string): boolean;
  isDocumentBytes(bytes: Uint8Array): boolean;
  /** The bundle as it stands, which may be behind the document. Never makes one. */
  openForRead(path: string): Promise<OpenForReadResult>;
  /**
   * The bundle of a document, made if need be and brought in line with the document's present
   * bytes; null when there is no such document.
   */
  forFile(path: string): Promise<{ bundle: DocBundle; checkoutPath: string } | null>;
  /** The document in the first of these formats in which it can be had, or null. */
  readAs(
    path: string,
    preferredFormats: readonly RenditionFormat[],
    options: ReadOptions,
  ): Promise<ReadResult | null>;
  /** The bundle of a document with this SHA-256. */
  resolveByHash(sha256hex: string): Promise<DocBundle | null>;
}

export function isDocumentBytes(bytes: Uint8Array): boolean {
  return sniffFormat(bytes) !== "bin";
}

export function createBundleService({
  workdir,
  docbundlesRoot,
  providers,
  source = { realpath: realpathOnDisk, readIfPresent },
}: BundleServiceOptions): BundleService {
  const { resolveForWrite } = createWorkdir(workdir, source.realpath);
  const hashIndex = new BundleHashIndex(docbundlesRoot);
  const store = { docbundlesRoot, providers, source };

  /** Finds the file that a path stands for, and where its bundles lie. */
  async function resolveCheckout(path: string) {
    const root = await source.realpath(workdir);
    const writable = await resolveForWrite(path);
    const checkoutPath = (await unlessMissing(source.realpath(writable))) ?? writable;
    if (!isDocumentPath(checkoutPath)) return null;
    const legacy = locateLegacyBundle(docbundlesRoot, root, checkoutPath);
    return {
      checkoutPath,
      bundleDir: canonicalBundleDir(docbundlesRoot, checkoutPath),
      legacyDir: legacy.ok ? legacy.value.bundleDir : undefined,
    };
  }

  async function openForRead(path: string): Promise<OpenForReadResult> {
    const checkout = await resolveCheckout(path);
    if (!checkout) return { ok: false, refusal: "not-a-document" };
    for (const dir of [checkout.bundleDir, checkout.legacyDir]) {
      if (dir && (await isBundle(dir))) {
        return { ok: true, bundle: await DocBundle.open(dir, { providers }) };
      }
    }
    return { ok: false, refusal: "not-bundled" };
  }

  /** `isSuspect` has the bundle's own copy of the document compared byte by byte. */
  async function forFile(path: string, isSuspect = false) {
    const checkout = await resolveCheckout(path);
    if (!checkout) return null;
    const { checkoutPath, bundleDir, legacyDir } = checkout;
    const bundle = (await isBundle(bundleDir))
      ? await openReconciled(store, bundleDir, checkoutPath, isSuspect)
      : await openSeeded(store, bundleDir, checkoutPath, legacyDir);
    if (!bundle) return null;
    hashIndex.add(bundle);
    return { bundle, checkoutPath };
  }

  async function readOnce(
    path: string,
    preferredFormats: readonly RenditionFormat[],
    options: ReadOptions,
    isSuspect: boolean,
  ): Promise<ReadResult | null> {
    const found = await forFile(path, isSuspect);
    if (!found) return null;
    const reading = { ...options, bundle: found.bundle, providers, sourceName: basename(path) };
    for (const format of preferredFormats) {
      const result = await readRendition(reading, format);
      if (result) return result;
    }
    return null;
  }

  /** Starts again when the document is saved meanwhile, or the bundle's copy of it is damaged. */
  async function readAs(
    path: string,
    preferredFormats: readonly RenditionFormat[],
    options: ReadOptions,
  ): Promise<ReadResult | null> {
    for (let attempt = 1; ; attempt++) {
      try {
        return await readOnce(path, preferredFormats, options, attempt > 1);
      } catch (error) {
        const isBehind = error instanceof StaleHandleError || error instanceof DivergenceError;
        if (!isBehind || attempt === READ_ATTEMPTS) throw error;
      }
    }
  }

  async function resolveByHash(sha256hex: string): Promise<DocBundle | null> {
    const dir = await hashIndex.find(sha256hex);
    return dir === undefined ? null : DocBundle.open(dir, { providers });
  }

  return {
    isDocumentPath,
    isDocumentBytes,
    openForRead,
    forFile: (path) => forFile(path),
    readAs,
    resolveByHash,
  };
}

/** Where bundles are kept, what renders them, and how their documents are read. */
type Store = Required<Omit<BundleServiceOptions, "workdir">>;

async function openReconciled(
  { providers, source }: Store,
  bundleDir: string,
  checkoutPath: string,
  isSuspect = false,
): Promise<DocBundle | null> {
  const bundle = await DocBundle.open(bundleDir, { providers });
  const { id, format, hash } = bundle.getAuthoritativeState();
  const bytes = await source.readIfPresent(checkoutPath);
  if (!bytes) return null;
  const isCurrent = sha256Hex(bytes) === hash && (detectedFormat(bytes) ?? format) === format;
  if (isSuspect || !isCurrent || (await looksDamaged(bundleDir))) {
    // Another process may have saved the document since, and taken that into the bundle.
    const readAgain = async () => (await source.readIfPresent(checkoutPath)) ?? bytes;
    await bundle.reconcile(id, { bytes: readAgain });
  }
  return bundle;
}

/** Creates the first bundle of a file. When several processes try at once, only one creates it. */
async function openSeeded(
  store: Store,
  bundleDir: string,
  checkoutPath: string,
  legacyDir?: string,
) {
  const { docbundlesRoot, providers, source } = store;
  const seedingDir = join(
    canonicalStoreRootDir(docbundlesRoot),
    INITIALIZERS_DIRNAME,
    basename(bundleDir),
  );
  await mkdir(seedingDir, { recursive: true, mode: 0o700 });
  return withBundleLock(seedingDir, async () => {
    // The process that created the bundle may have read the document before its last save.
    if (await isBundle(bundleDir)) return openReconciled(store, bundleDir, checkoutPath);
    // The document is the source of all that a bundle holds, so a damaged one is made anew.
    if ((await conditionOfManifest(bundleDir)) === "damaged") {
      await rm(join(bundleDir, MANIFEST_FILENAME));
    }
    const bytes = await source.readIfPresent(checkoutPath);
    if (!bytes || !isDocumentBytes(bytes)) return null;
    return seedGlobalBundle(bytes, { docbundlesRoot, bundleDir, legacyDir, providers });
  });
}

async function isBundle(dir: string): Promise<boolean> {
  return (await conditionOfManifest(dir)) === "whole";
}

/**
 * Whether the bundle's own copy of the document seems to differ from what the manifest records,
 * because it was damaged or its writer died before it had updated the manifest.
 */
async function looksDamaged(dir: string): Promise<boolean> {
  const state = authoritativeStateOf(await loadManifest(dir));
  const file = state && (await unlessMissing(stat(join(dir, state.path))));
  if (!file) return true;
  // The manifest is always written last.
  const manifest = await stat(join(dir, MANIFEST_FILENAME));
  return file.size !== state.size || file.mtimeMs > manifest.mtimeMs;
}
