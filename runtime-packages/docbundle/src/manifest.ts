import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { atomicWrite } from "@kyr/node-kit/atomic-write.ts";
import { readIfPresent } from "@kyr/node-kit/files.ts";
import { ValidationError } from "./errors.ts";
import { memberOf, type RenditionSettings, type RenditionState } from "./renditions.ts";

export const MANIFEST_FILENAME = "manifest.json";

/** What a bundle holds. A bundle exists once its manifest does. */
export interface BundleManifest {
  readonly schemaVersion: 1;
  /** Stays with the bundle, whatever becomes of the document's content. */
  readonly documentId: string;
  /** The id of the rendition that holds the document's own bytes. */
  readonly authoritativeRendition: string;
  readonly renditions: Readonly<Record<string, RenditionState>>;
  /** By rendition id; a failure is not tried again while its source and provider stay the same. */
  readonly renditionFailures?: Readonly<Record<string, RenditionFailure>>;
  readonly extracts?: Readonly<Record<string, ExtractState>>;
}

export interface RenditionFailure {
  readonly sourceHash: string;
  readonly providerId: string;
  readonly providerVersion?: string;
  readonly reason: string;
  readonly message: string;
}

/** A named piece of data that a tool took from the document. */
export interface ExtractState {
  readonly key: string;
  readonly path: string;
  readonly hash: string;
  readonly size: number;
  readonly derivedFrom: {
    readonly rendition: string;
    readonly sourceHash: string;
    /** `<tool>:<extractor id>` */
    readonly converter: string;
    readonly settings: RenditionSettings;
  };
}

export async function loadManifest(dir: string): Promise<BundleManifest> {
  const path = join(dir, MANIFEST_FILENAME);
  const bytes = await readIfPresent(path);
  if (!bytes) throw new ValidationError(`manifest not found: ${path}`);
  const manifest = parse(bytes.toString("utf8"), path);
  if (manifest?.schemaVersion !== 1) {
    throw new ValidationError(
      `unsupported manifest schemaVersion ${manifest?.schemaVersion}: ${path}`,
    );
  }
  return manifest;
}

/**
 * Whether a folder has a manifest, and whether a crash or a power failure has damaged it. One of
 * another version counts as whole.
 */
export async function conditionOfManifest(dir: string): Promise<"missing" | "damaged" | "whole"> {
  const bytes = await readIfPresent(join(dir, MANIFEST_FILENAME));
  if (!bytes) return "missing";
  try {
    const manifest: BundleManifest | null = JSON.parse(bytes.toString("utf8"));
    const version = manifest?.schemaVersion;
    const isWhole = version === 1 ? authoritativeStateOf(manifest!) : version;
    return isWhole ? "whole" : "damaged";
  } catch {
    return "damaged";
  }
}

function parse(text: string, path: string): BundleManifest | null {
  try {
    return JSON.parse(text);
  } catch {
    throw new ValidationError(`manifest is not valid JSON: ${path}`);
  }
}

export async function saveManifest(dir: string, manifest: BundleManifest): Promise<void> {
  await writeBundleFile(dir, MANIFEST_FILENAME, JSON.stringify(manifest, null, 2));
}

/**
 * Writes a file of a bundle, by its path in the folder. It is not flushed: one that a power failure
 * damages is noticed by its hash, and made again from the document.
 */
export async function writeBundleFile(
  dir: string,
  path: string,
  data: Uint8Array | string,
): Promise<void> {
  const file = join(dir, path);
  await mkdir(dirname(file), { recursive: true });
  await atomicWrite(file, data, { flush: false });
}

/** The rendition that holds the document's own bytes, if the manifest has it. */
export function authoritativeStateOf(manifest: BundleManifest): RenditionState | undefined {
  return memberOf(manifest.renditions, manifest.authoritativeRendition);
}
