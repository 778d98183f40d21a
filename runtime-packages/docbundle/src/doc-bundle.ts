import { randomUUID } from "node:crypto";
import { mkdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { exists, readIfPresent } from "@kyr/node-kit/files.ts";
import { withBundleLock } from "./bundle-lock.ts";
import {
  DivergenceError,
  ProviderRouteError,
  RenditionExtractionError,
  StaleHandleError,
  UnsupportedFormatError,
  ValidationError,
} from "./errors.ts";
import {
  authoritativeStateOf,
  type BundleManifest,
  type ExtractState,
  loadManifest,
  MANIFEST_FILENAME,
  type RenditionFailure,
  saveManifest,
  writeBundleFile,
} from "./manifest.ts";
import {
  type Conversion,
  computeRenditionId,
  detectedFormat,
  EXTENSIONS,
  EXTRACT_KEY_PATTERN,
  isRenditionFresh,
  memberOf,
  type RenditionFormat,
  type RenditionProvider,
  type RenditionSettings,
  type RenditionState,
  routeProvider,
  sha256Hex,
} from "./renditions.ts";

export interface OpenOptions {
  /** What can render here, in order of preference. */
  providers?: readonly RenditionProvider[];
}

export interface CreateOptions extends OpenOptions {
  /** Needed when the format can't be detected from the bytes. */
  format?: RenditionFormat;
}

export interface ReconcileOptions {
  bytes?: Uint8Array | (() => Promise<Uint8Array>);
  /** Needed when the format of the bytes has changed and can't be detected from them. */
  format?: RenditionFormat;
}

export interface ExtractEntry {
  key: string;
  bytes: Uint8Array;
  tool: string;
  extractorId: string;
  params: RenditionSettings;
}

/** One conversion of the document's own bytes. */
interface RenderJob {
  id: string;
  to: RenditionFormat;
  source: RenditionState;
  provider: RenditionProvider;
}

/**
 * A handle on the folder that keeps one document: its own bytes, what was rendered and extracted
 * from them, and the manifest that says which belongs to which.
 *
 * The handle keeps the manifest as it was when the handle was opened and moves on only with its own
 * writes. Every write reads the manifest on disk again under the bundle's lock, so that the work of
 * other processes is kept, and is refused when the document itself has changed in the meantime.
 */
export class DocBundle {
  readonly dir: string;
  private view: BundleManifest;
  private readonly providers: readonly RenditionProvider[];

  private constructor(dir: string, view: BundleManifest, { providers = [] }: OpenOptions) {
    this.dir = dir;
    this.view = view;
    this.providers = providers;
  }

  /** Makes the bundle of a document from the document's bytes. */
  static async create(
    dir: string,
    source: Uint8Array,
    options: CreateOptions = {},
  ): Promise<DocBundle> {
    const format = options.format ?? detectedFormat(source);
    if (!format) {
      throw new UnsupportedFormatError(
        "could not determine rendition format from bytes; pass CreateOptions.format explicitly",
      );
    }
    const manifest = newManifest(randomUUID(), format, source);
    await mkdir(dir, { recursive: true, mode: 0o700 });
    await withBundleLock(dir, async () => {
      if (await exists(join(dir, MANIFEST_FILENAME))) {
        throw new ValidationError(`bundle directory already holds a manifest: ${dir}`);
      }
      await writeBundleFile(dir, authoritativeStateOf(manifest)!.path, source);
      await saveManifest(dir, manifest);
    });
    return new DocBundle(dir, manifest, options);
  }

  static async open(dir: string, options: OpenOptions = {}): Promise<DocBundle> {
    return new DocBundle(dir, await loadManifest(dir), options);
  }

  get documentId(): string {
    return this.view.documentId;
  }

  /** A copy of the manifest as this handle knows it. */
  getManifest(): BundleManifest {
    return structuredClone(this.view);
  }

  /** The rendition that holds the document's own bytes, as this handle knows it. */
  getAuthoritativeState(): RenditionState {
    const state = authoritativeStateOf(this.view);
    if (!state) throw missingAuthoritativeState(this.view);
    return state;
  }

  /**
   * Updates the bundle to the document's current content: the given bytes, or else those of the
   * bundle's own file. A function is called for the bytes under the lock, so that the later of two
   * writers has the later content. Everything derived from the earlier content becomes out of date.
   * Given bytes also repair a damaged or missing file, and may be of another format than before.
   */
  async reconcile(
    renditionId: string,
    { bytes: content, format }: ReconcileOptions = {},
  ): Promise<RenditionState> {
    return withBundleLock(this.dir, async () => {
      const given = typeof content === "function" ? await content() : content;
      const fresh = await loadManifest(this.dir);
      const current = fresh.authoritativeRendition;
      if (renditionId !== current) {
        throw new ValidationError(
          `reconcile() only reconciles the authoritative rendition ('${current}'), not '${renditionId}'`,
        );
      }
      const state = authoritativeStateOf(fresh);
      if (!state) throw missingAuthoritativeState(fresh);
      const bytes = given ?? (await readIfPresent(join(this.dir, state.path)));
      if (!bytes) {
        throw new ValidationError(
          `authoritative rendition '${renditionId}' file is missing on disk`,
        );
      }
      const hash = sha256Hex(bytes);
      const newFormat = given && (format ?? detectedFormat(given));
      if (newFormat && newFormat !== state.format) {
        await this.publishAuthoritative(newManifest(fresh.documentId, newFormat, given), given);
        await rm(join(this.dir, state.path), { force: true });
      } else if (hash !== state.hash || (given && !(await this.holds(state)))) {
        const next = { ...state, hash, size: bytes.byteLength };
        const renditions = { ...fresh.renditions, [state.id]: next };
        await this.publishAuthoritative({ ...fresh, renditions }, given);
      } else {
        this.view = fresh;
      }
      return this.getAuthoritativeState();
    });
  }

  /**
   * The document in another format: the stored rendition if it is still fresh, or else a new one. A
   * permanently failed conversion is not retried unless `force` is set.
   */
  async render(
    to: RenditionFormat,
    { settings, force = false }: { settings?: RenditionSettings; force?: boolean } = {},
  ): Promise<RenditionState> {
    const source = this.getAuthoritativeState();
    if (to === source.format) {
      throw new ValidationError(`cannot render '${to}': it is already the authoritative rendition`);
    }
    const id = computeRenditionId(to, settings);
    const bytes = await this.readAuthoritativeFile(source);
    const fresh = await loadManifest(this.dir);
    this.requireCurrent(fresh, sha256Hex(bytes));

    const provider = routeProvider(this.providers, source.format, to);
    const existing = force ? undefined : memberOf(fresh.renditions, id);
    if (existing && isRenditionFresh(existing, fresh.renditions, provider)) {
      if (await this.holds(existing)) return existing;
    }
    if (!provider) throw this.noRoute(source.format, to);
    const failure = force ? undefined : memberOf(fresh.renditionFailures, id);
    if (failure && isSameAttempt(failure, source, provider)) {
      throw new RenditionExtractionError(failure.reason, failure.message);
    }
    const job = { id, to, source, provider };
    const conversion = await this.convert(job, bytes, { ...settings, documentId: this.documentId });
    return this.storeRendition(job, conversion);
  }

  /** Stores a named extract of the document, replacing an earlier one of the same key. */
  async putExtract(entry: ExtractEntry): Promise<ExtractState> {
    const { key, bytes, tool, extractorId, params } = entry;
    if (!EXTRACT_KEY_PATTERN.test(key) || key === "." || key === "..") {
      throw new ValidationError(
        `invalid extract key '${key}': must match ${EXTRACT_KEY_PATTERN.source}`,
      );
    }
    return withBundleLock(this.dir, async () => {
      const { state: source, hash: sourceHash, fresh } = await this.gateForWrite();
      const state: ExtractState = {
        key,
        path: `content/extracts/${key}`,
        hash: sha256Hex(bytes),
        size: bytes.byteLength,
        derivedFrom: {
          rendition: source.id,
          sourceHash,
          converter: `${tool}:${extractorId}`,
          settings: params,
        },
      };
      await writeBundleFile(this.dir, state.path, bytes);
      await this.publish(fresh, (manifest) => ({
        ...manifest,
        extracts: { ...manifest.extracts, [key]: state },
      }));
      return state;
    });
  }

  /** An extract's bytes, or null when there is none of the document's present content. */
  async getExtract(key: string): Promise<Uint8Array | null> {
    const manifest = await loadManifest(this.dir);
    const extract = memberOf(manifest.extracts, key);
    if (!extract) return null;
    if (extract.derivedFrom.sourceHash !== authoritativeStateOf(manifest)?.hash) return null;
    const bytes = await readIfPresent(join(this.dir, extract.path));
    return bytes && sha256Hex(bytes) === extract.hash ? bytes : null;
  }

  private async readAuthoritativeFile(state: RenditionState): Promise<Uint8Array> {
    const path = join(this.dir, state.path);
    const bytes = await readIfPresent(path);
    if (bytes) return bytes;
    throw new DivergenceError(
      `authoritative rendition file missing: ${path}; call reconcile() first`,
    );
  }

  /**
   * Returns the state that a write starts from, or why it is refused. Must run under the bundle's
   * lock.
   */
  private async gateForWrite() {
    const state = this.getAuthoritativeState();
    const hash = sha256Hex(await this.readAuthoritativeFile(state));
    const fresh = await loadManifest(this.dir);
    this.requireCurrent(fresh, hash);
    return { state, hash, fresh };
  }

  /** Refuses when this handle no longer describes the bundle, whose own file now has `fileHash`. */
  private requireCurrent(fresh: BundleManifest, fileHash: string): void {
    const held = this.getAuthoritativeState();
    if (fileHash !== held.hash) {
      if (fileHash === authoritativeStateOf(fresh)?.hash) {
        throw new StaleHandleError(
          `this DocBundle handle is behind the bundle: it holds '${held.id}' at ${held.hash}, while the bundle's authoritative file now hashes to ${fileHash}. Re-open the bundle and redo the work.`,
        );
      }
      throw new DivergenceError(
        `authoritative rendition '${held.format}' diverged from the manifest (expected ${held.hash}, found ${fileHash}); call reconcile() first`,
      );
    }
    const { documentId, authoritativeRendition } = this.view;
    if (
      fresh.documentId !== documentId ||
      fresh.authoritativeRendition !== authoritativeRendition
    ) {
      throw new StaleHandleError(
        `this DocBundle handle no longer describes the bundle on disk (handle: document ${documentId}; disk: document ${fresh.documentId}). Re-open the bundle before writing.`,
      );
    }
  }

  /** Whether the file of a rendition is there, with the content that the manifest records. */
  private async holds({ path, hash }: RenditionState): Promise<boolean> {
    const bytes = await readIfPresent(join(this.dir, path));
    return bytes !== null && sha256Hex(bytes) === hash;
  }

  /** Writes the document's new bytes, unless they are in the bundle already, and what they are. */
  private async publishAuthoritative(manifest: BundleManifest, bytes?: Uint8Array): Promise<void> {
    if (bytes) await writeBundleFile(this.dir, authoritativeStateOf(manifest)!.path, bytes);
    await saveManifest(this.dir, manifest);
    this.view = manifest;
  }

  /** Saves one change to the manifest on disk, and makes the same change to this handle's view. */
  private async publish(
    fresh: BundleManifest,
    change: (manifest: BundleManifest) => BundleManifest,
  ): Promise<void> {
    await saveManifest(this.dir, change(fresh));
    this.view = change(this.view);
  }

  private noRoute(from: RenditionFormat, to: RenditionFormat): ProviderRouteError {
    const tried = this.providers.map(({ id }) => id).join(", ") || "(none configured)";
    return new ProviderRouteError(`no provider routes ${from} -> ${to} (tried: ${tried})`);
  }

  /** Runs outside any lock: a conversion may take minutes. */
  private async convert(
    job: RenderJob,
    bytes: Uint8Array,
    settings: RenditionSettings,
  ): Promise<Conversion> {
    const { to, source, provider } = job;
    let conversion: Conversion;
    try {
      conversion = await provider.convert(bytes, source.format, to, settings);
    } catch (error) {
      if (error instanceof RenditionExtractionError) await this.recordFailure(job, error);
      throw error;
    }
    if (!conversion.converter.startsWith(`${provider.id}:`)) {
      throw new ValidationError(
        `provider '${provider.id}' recorded converter '${conversion.converter}'; a converter names its provider as '${provider.id}:<method>'`,
      );
    }
    return conversion;
  }

  private recordFailure(
    { id, source, provider }: RenderJob,
    { reason, message }: RenditionExtractionError,
  ): Promise<void> {
    const failure: RenditionFailure = {
      sourceHash: source.hash,
      providerId: provider.id,
      ...versionOf(provider),
      reason,
      message,
    };
    return withBundleLock(this.dir, async () => {
      const { fresh } = await this.gateForWrite();
      await this.publish(fresh, (manifest) => ({
        ...manifest,
        renditionFailures: { ...manifest.renditionFailures, [id]: failure },
      }));
    });
  }

  private storeRendition(
    { id, to, source, provider }: RenderJob,
    { bytes: converted, converter, settings, expires }: Conversion,
  ): Promise<RenditionState> {
    return withBundleLock(this.dir, async () => {
      const { fresh } = await this.gateForWrite();
      const earlier = memberOf(fresh.renditions, id);
      const isOfSameBytes = earlier?.derivedFrom?.sourceHash === source.hash;
      const replaced =
        provider.carryOver && earlier
          ? await readIfPresent(join(this.dir, earlier.path))
          : undefined;
      // A damaged one has nothing to give.
      const isWhole = replaced && sha256Hex(replaced) === earlier?.hash;
      const bytes = isWhole ? provider.carryOver!(replaced, converted, isOfSameBytes) : converted;
      const state: RenditionState = {
        id,
        format: to,
        role: "derived",
        path: contentPath(id, to),
        hash: sha256Hex(bytes),
        size: bytes.byteLength,
        derivedFrom: {
          rendition: source.id,
          sourceHash: source.hash,
          converter,
          ...versionOf(provider),
          ...(settings && { settings }),
          ...(expires !== undefined && { expires }),
        },
      };
      await writeBundleFile(this.dir, state.path, bytes);
      await this.publish(fresh, (manifest) => {
        const { [id]: _settled, ...renditionFailures } = manifest.renditionFailures ?? {};
        return {
          ...manifest,
          renditions: { ...manifest.renditions, [id]: state },
          renditionFailures,
        };
      });
      return state;
    });
  }
}

/** The manifest of a bundle that holds nothing but the document's own bytes. */
function newManifest(
  documentId: string,
  format: RenditionFormat,
  bytes: Uint8Array,
): BundleManifest {
  const original: RenditionState = {
    id: format,
    format,
    role: "original",
    path: contentPath(format, format),
    hash: sha256Hex(bytes),
    size: bytes.byteLength,
  };
  return {
    schemaVersion: 1,
    documentId,
    authoritativeRendition: format,
    renditions: { [format]: original },
  };
}

function contentPath(id: string, format: RenditionFormat): string {
  return `content/${id}.${EXTENSIONS[format]}`;
}

function versionOf({ version }: RenditionProvider): { providerVersion?: string } {
  return version === undefined ? {} : { providerVersion: version };
}

function isSameAttempt(
  failure: RenditionFailure,
  source: RenditionState,
  provider: RenditionProvider,
): boolean {
  return (
    failure.sourceHash === source.hash &&
    failure.providerId === provider.id &&
    failure.providerVersion === provider.version
  );
}

function missingAuthoritativeState(manifest: BundleManifest): ValidationError {
  return new ValidationError(
    `manifest is missing state for its authoritative rendition: ${manifest.authoritativeRendition}`,
  );
}
