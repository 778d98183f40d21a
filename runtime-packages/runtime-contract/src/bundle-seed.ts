import { randomUUID } from "node:crypto";
import { cp, rename, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { CANONICAL_DIRECTORY } from "@kyr/agent-protocol/bundle-paths.ts";
import { LOCK_DIRNAME } from "@kyr/docbundle/bundle-lock.ts";
import { DocBundle, type OpenOptions } from "@kyr/docbundle/doc-bundle.ts";
import {
  authoritativeStateOf,
  conditionOfManifest,
  loadManifest,
  MANIFEST_FILENAME,
} from "@kyr/docbundle/manifest.ts";
import { sha256Hex } from "@kyr/docbundle/renditions.ts";
import { findManifests, IMPORT_INFIX } from "./bundle-search.ts";

export interface Seed extends OpenOptions {
  docbundlesRoot: string;
  /** Where the bundle goes. The caller ensures that no other process is creating it. */
  bundleDir: string;
  /** The document's own legacy bundle would lie here. */
  legacyDir?: string;
}

/**
 * Makes the canonical bundle of a document: a copy of a legacy bundle with the same content, so that
 * what was rendered from it is kept, or else a new one.
 */
export async function seedGlobalBundle(bytes: Uint8Array, seed: Seed): Promise<DocBundle> {
  const { bundleDir, legacyDir } = seed;
  const match = await legacyBundleFor(bytes, seed);
  if (!match) return DocBundle.create(bundleDir, bytes, seed);
  const copy = `${bundleDir}${IMPORT_INFIX}${randomUUID()}`;
  try {
    await cp(match, copy, {
      recursive: true,
      preserveTimestamps: true,
      filter: (path) => !basename(path).startsWith(LOCK_DIRNAME),
    });
    if (match !== legacyDir) await giveNewIdentity(copy);
    // A folder without a manifest is left over from an interrupted attempt.
    await rm(bundleDir, { recursive: true, force: true });
    await rename(copy, bundleDir);
  } finally {
    await rm(copy, { recursive: true, force: true });
  }
  return DocBundle.open(bundleDir, seed);
}

/** The folder of a legacy bundle of the same content, the document's own one first. */
async function legacyBundleFor(
  bytes: Uint8Array,
  { docbundlesRoot, legacyDir }: Seed,
): Promise<string | null> {
  let hash: string | undefined;
  for await (const path of legacyManifests(docbundlesRoot, legacyDir)) {
    const dir = dirname(path);
    if ((await conditionOfManifest(dir)) !== "whole") continue;
    hash ??= sha256Hex(bytes);
    if (authoritativeStateOf(await loadManifest(dir))?.hash === hash) return dir;
  }
  return null;
}

async function* legacyManifests(docbundlesRoot: string, legacyDir?: string) {
  const preferred = legacyDir && join(legacyDir, MANIFEST_FILENAME);
  if (preferred) yield preferred;
  for await (const path of findManifests(docbundlesRoot, CANONICAL_DIRECTORY)) {
    if (path !== preferred) yield path;
  }
}

/** Gives a copied bundle a new identity, because it now belongs to another document. */
async function giveNewIdentity(dir: string): Promise<void> {
  const manifest = { ...(await loadManifest(dir)), documentId: randomUUID() };
  await writeFile(join(dir, MANIFEST_FILENAME), JSON.stringify(manifest));
}
