import { readdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { canonicalStoreRootDir } from "@kyr/agent-protocol/bundle-paths.ts";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { DocBundle } from "@kyr/docbundle/doc-bundle.ts";
import {
  authoritativeStateOf,
  type BundleManifest,
  MANIFEST_FILENAME,
} from "@kyr/docbundle/manifest.ts";
import { readIfPresent, unlessMissing } from "@kyr/node-kit/files.ts";

/** Holds a folder for each canonical bundle, whose lock is taken while that bundle is first made. */
export const INITIALIZERS_DIRNAME = ".initializers";
/** Inside a bundle: a folder for each rendition, whose lock is taken while it is rendered. */
export const DERIVATION_LOCKS_DIRNAME = ".derivation-locks";
/** Appears in the name of a folder into which a legacy bundle is being copied. */
export const IMPORT_INFIX = ".import-";

const NEVER_SEARCHED = ["content", DERIVATION_LOCKS_DIRNAME, INITIALIZERS_DIRNAME];

/** The manifests below a folder, depth first. Links are not followed. */
export async function* findManifests(dir: string, except?: string): AsyncGenerator<string> {
  for (const entry of (await unlessMissing(readdir(dir, { withFileTypes: true }))) ?? []) {
    if (entry.isFile() && entry.name === MANIFEST_FILENAME) yield join(dir, entry.name);
    if (!entry.isDirectory() || NEVER_SEARCHED.includes(entry.name) || entry.name === except) {
      continue;
    }
    yield* findManifests(join(dir, entry.name));
  }
}

/** Finds canonical bundles by the hash of their document. */
export class BundleHashIndex {
  private readonly storeDir: string;
  private folders = new Map<string, string>();
  private isBuilt = false;

  constructor(docbundlesRoot: string) {
    this.storeDir = canonicalStoreRootDir(docbundlesRoot);
  }

  add(bundle: DocBundle): void {
    this.folders.set(bundle.getAuthoritativeState().hash, bundle.dir);
  }

  /** The folder of a bundle. Other processes may have made or changed it since the last search. */
  async find(hash: string): Promise<string | undefined> {
    if (!this.isBuilt) await this.rescan();
    const known = this.folders.get(hash);
    if (known !== undefined && (await hashInBundle(known)) === hash) return known;
    await this.rescan();
    return this.folders.get(hash);
  }

  private async rescan(): Promise<void> {
    const folders = new Map<string, string>();
    for await (const path of findManifests(this.storeDir)) {
      const dir = dirname(path);
      // Skip the partial copy that a crashed process left behind.
      if (basename(dir).includes(IMPORT_INFIX)) continue;
      const hash = await hashInBundle(dir);
      if (hash) folders.set(hash, dir);
    }
    this.folders = folders;
    this.isBuilt = true;
  }
}

async function hashInBundle(dir: string): Promise<string | undefined> {
  const path = join(dir, MANIFEST_FILENAME);
  const text = await readIfPresent(path);
  try {
    const manifest: BundleManifest | null = text && JSON.parse(text.toString("utf8"));
    return manifest ? authoritativeStateOf(manifest)?.hash : undefined;
  } catch (error) {
    throw new Error(
      `bundle-service: corrupt manifest during hash-index scan at ${path}: ${describeError(error)}`,
      { cause: error },
    );
  }
}
