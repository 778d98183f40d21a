import { mkdir, realpath as realpathOnDisk, stat } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import {
  canonicalBundleDir,
  canonicalStoreRootDir,
  locateLegacyBundle,
} from "@kyr/agent-protocol/bundle-paths.ts";
import { withBundleLock } from "@kyr/docbundle/bundle-lock.ts";
import { DocBundle } from "@kyr/docbundle/doc-bundle.ts";
import { authoritativeStateOf, loadManifest, MANIFEST_FILENAME } from "@kyr/docbundle/manifest.ts";
import {
  type RenditionFormat,
  type RenditionProvider,
  sha256Hex,
  sniffFormat,
} from "@kyr/docbundle/renditions.ts";
import { exists, readIfPresent, unlessMissing } from "@kyr/node-kit/files.ts";
import { BundleHashIndex, INITIALIZERS_DIRNAME } from "./bundle-search.ts";
import { seedGlobalBundle } from "./bundle-seed.ts";
import { type ReadOptions, type ReadResult, readRendition } from "./rendition-reader.ts";
import { createWorkdir, type Realpath } from "./workdir.ts";

/** The files that get a bundle. Markdown and plain text need none. */
const DOCUMENT_EXTENSIONS = [".pdf", ".docx", ".xlsx", ".pptx", ".jpg", ".jpeg", ".png"] as const;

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

/** Whether a file of this name belongs in the store. */
export function isDocumentPath(path: string): boolean {
  return (DOCUMENT_EXTENSIONS as readonly string[]).includes(extname(path).toLowerCase());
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
  let workdirReal: Promise<string> | undefined;

  /** Finds the file that a path stands for, and where its bundles lie. */
  async function resolveCheckout(path: string) {
    workdirReal ??= source.realpath(workdir);
    const root = await workdirReal;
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

  async function forFile(path: string) {
    const checkout = await resolveCheckout(path);
    if (!checkout) return null;
    const { checkoutPath, bundleDir, legacyDir } = checkout;
    const bundle = (await isBundle(bundleDir))
      ? await openReconciled(store, bundleDir, checkoutPath)
      : await openSeeded(store, bundleDir, checkoutPath, legacyDir);
    if (!bundle) return null;
    hashIndex.add(bundle);
    return { bundle, checkoutPath };
  }

  async function readAs(
    path: string,
    preferredFormats: readonly RenditionFormat[],
    options: ReadOptions,
  ): Promise<ReadResult | null> {
    const found = await forFile(path);
    if (!found) return null;
    const reading = { ...options, bundle: found.bundle, providers, sourceName: basename(path) };
    for (const format of preferredFormats) {
      const result = await readRendition(reading, format);
      if (result) return result;
    }
    return null;
  }

  async function resolveByHash(sha256hex: string): Promise<DocBundle | null> {
    const dir = await hashIndex.find(sha256hex);
    return dir === undefined ? null : DocBundle.open(dir, { providers });
  }

  return { isDocumentPath, isDocumentBytes, openForRead, forFile, readAs, resolveByHash };
}

/** Where bundles are kept, what renders them, and how their documents are read. */
type Store = Required<Omit<BundleServiceOptions, "workdir">>;

async function openReconciled(
  { providers, source }: Store,
  bundleDir: string,
  checkoutPath: string,
) {
  const bundle = await DocBundle.open(bundleDir, { providers });
  return (await reconcileIfDiverged(source, bundle, checkoutPath)) ? bundle : null;
}

/** Brings a bundle in line with its document. False when the document is gone. */
async function reconcileIfDiverged(
  source: Store["source"],
  bundle: DocBundle,
  checkoutPath: string,
): Promise<boolean> {
  const state = authoritativeStateOf(bundle.getManifest());
  if (!state) throw new Error(`bundle at ${bundle.dir} has no authoritative rendition state`);
  const bytes = await source.readIfPresent(checkoutPath);
  if (!bytes) return false;
  if (sha256Hex(bytes) !== state.hash || (await isHalfWritten(bundle.dir))) {
    // Another process may have saved the document since, and taken that into the bundle.
    const readAgain = async () => (await source.readIfPresent(checkoutPath)) ?? bytes;
    await bundle.reconcile(state.id, { bytes: readAgain });
  }
  return true;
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
    const bytes = await source.readIfPresent(checkoutPath);
    if (!bytes || !isDocumentBytes(bytes)) return null;
    return seedGlobalBundle(bytes, { docbundlesRoot, bundleDir, legacyDir, providers });
  });
}

function isBundle(dir: string): Promise<boolean> {
  return exists(join(dir, MANIFEST_FILENAME));
}

/**
 * Whether a writer has died after it had replaced the bundle's own file and before it updated the
 * manifest. The lock is asked for only when it looks so, to distinguish a dead writer from one
 * still at work.
 */
async function isHalfWritten(dir: string): Promise<boolean> {
  return (await looksHalfWritten(dir)) && withBundleLock(dir, () => looksHalfWritten(dir));
}

async function looksHalfWritten(dir: string): Promise<boolean> {
  const state = authoritativeStateOf(await loadManifest(dir));
  const file = state && (await unlessMissing(stat(join(dir, state.path))));
  if (!file) return false;
  // The manifest is always written last.
  const manifest = await stat(join(dir, MANIFEST_FILENAME));
  return file.size !== state.size || file.mtimeMs > manifest.mtimeMs;
}
