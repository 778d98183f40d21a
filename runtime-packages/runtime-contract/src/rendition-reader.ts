import { mkdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { withBundleLock } from "@kyr/docbundle/bundle-lock.ts";
import { DocBundle } from "@kyr/docbundle/doc-bundle.ts";
import { ProviderRouteError, RenditionExtractionError } from "@kyr/docbundle/errors.ts";
import { authoritativeStateOf, type BundleManifest } from "@kyr/docbundle/manifest.ts";
import {
  computeRenditionId,
  isRenditionFresh,
  memberOf,
  type RenditionFormat,
  type RenditionProvider,
  type RenditionSettings,
  type RenditionState,
  routeProvider,
  sha256Hex,
} from "@kyr/docbundle/renditions.ts";
import { readIfPresent } from "@kyr/node-kit/files.ts";
import { DERIVATION_LOCKS_DIRNAME } from "./bundle-search.ts";

export interface ReadOptions {
  /** When given, only these providers may have made the rendition. */
  allowedProviderIds?: readonly string[];
  settings?: RenditionSettings;
  /** Whether a rendition that the bundle lacks may be made now. */
  mayRender?: boolean;
}

export interface Reading extends ReadOptions {
  bundle: DocBundle;
  providers: readonly RenditionProvider[];
  /** The document's file name, which the providers receive. */
  sourceName: string;
}

export interface ReadResult {
  format: RenditionFormat;
  bytes: Uint8Array;
  renditionId: string;
}

/** A rendition and the format that it was made from. */
interface Found {
  from: RenditionFormat;
  state: RenditionState;
  bytes: Uint8Array;
}

/** How long a reader waits for another one that renders the same thing. */
const RENDER_LEASE_TIMEOUT_MS = 600_000;

/** The provider that reads documents on this machine. */
const LOCAL_PROVIDER_ID = "local";
/** Stands between the pages of a PDF's Markdown rendition. */
const PAGE_SEPARATOR = "\n\n---\n\n";
const NO_TEXT_LAYER = "no text layer";
/**
 * A recorded refusal with exactly this message came from an earlier rule, so the conversion is
 * retried.
 */
const SPARSE_TEXT_RULE_MESSAGE = "no text layer";

/**
 * A document in another format, stored or rendered now; null when that format is unavailable and
 * the reader should try the next one.
 */
export async function readRendition(
  reading: Reading,
  format: RenditionFormat,
): Promise<ReadResult | null> {
  const source = authoritativeStateOf(reading.bundle.getManifest());
  if (!source || !isAllowed(reading, source.format, format)) return null;
  const id = computeRenditionId(format, reading.settings);
  const stored = await findStored(reading, id, format);
  if (!stored && !reading.mayRender) return null;
  const maker = stored
    ? makerOf(stored.state)
    : routeProvider(reading.providers, source.format, format)?.id;
  try {
    const found = stored ?? (await renderOnce(reading, id, format));
    if (!found) return null;
    requireLocalPdfTextLayer(found.from, format, makerOf(found.state), found.bytes);
    return { format, bytes: found.bytes, renditionId: found.state.id };
  } catch (error) {
    if (error instanceof ProviderRouteError) return null;
    const isScan = isTextLayerRefusal(error) && isLocalPdfText(source.format, format, maker);
    if (isScan && !reading.allowedProviderIds) return null;
    throw error;
  }
}

/**
 * Rejects the Markdown that the local provider made of a PDF without text, such as a scan, so that
 * the document is not mistaken for an empty one.
 */
function requireLocalPdfTextLayer(
  from: RenditionFormat,
  to: RenditionFormat,
  providerId: string | undefined,
  bytes: Uint8Array,
): void {
  if (!isLocalPdfText(from, to, providerId)) return;
  const text = Buffer.from(bytes).toString("utf8").replaceAll(PAGE_SEPARATOR, "");
  if (text.trim() !== "") return;
  throw new RenditionExtractionError(
    NO_TEXT_LAYER,
    `${NO_TEXT_LAYER}: no page has extractable text`,
  );
}

function isLocalPdfText(from: RenditionFormat, to: RenditionFormat, providerId?: string): boolean {
  return from === "pdf" && to === "md" && providerId === LOCAL_PROVIDER_ID;
}

function isTextLayerRefusal(error: unknown): boolean {
  return error instanceof RenditionExtractionError && error.reason === NO_TEXT_LAYER;
}

function makerOf({ derivedFrom }: RenditionState): string | undefined {
  return derivedFrom?.converter.startsWith(`${LOCAL_PROVIDER_ID}:`) ? LOCAL_PROVIDER_ID : undefined;
}

/** Whether the reader accepts the provider for these formats; true when there is none. */
function isAllowed(reading: Reading, from: RenditionFormat, to: RenditionFormat): boolean {
  const { providers, allowedProviderIds } = reading;
  const provider = routeProvider(providers, from, to);
  return !allowedProviderIds || (!!provider && allowedProviderIds.includes(provider.id));
}

async function findStored(
  { bundle, providers }: Reading,
  id: string,
  format: RenditionFormat,
): Promise<Found | null> {
  const { renditions } = bundle.getManifest();
  const state = memberOf(renditions, id);
  const origin = state?.derivedFrom && memberOf(renditions, state.derivedFrom.rendition);
  if (!state || !origin) return null;
  const provider = routeProvider(providers, origin.format, format);
  if (!isRenditionFresh(state, renditions, provider)) return null;
  const bytes = await readIfPresent(join(bundle.dir, state.path));
  // A damaged file is made again.
  if (!bytes || sha256Hex(bytes) !== state.hash) return null;
  return { from: origin.format, state, bytes };
}

/** Renders under a lock shared between processes; a process that waited reuses the result. */
async function renderOnce(
  reading: Reading,
  id: string,
  format: RenditionFormat,
): Promise<Found | null> {
  const { dir } = reading.bundle;
  const lease = join(dir, DERIVATION_LOCKS_DIRNAME, id);
  await mkdir(lease, { recursive: true });
  const rendered = await withBundleLock(
    lease,
    async () => {
      const bundle = await DocBundle.open(dir, { providers: wrapProviders(reading) });
      const manifest = bundle.getManifest();
      const source = authoritativeStateOf(manifest);
      if (!source || !isAllowed(reading, source.format, format)) return null;
      const force = isSparseTextFailure(manifest, id);
      const state = await bundle.render(format, { settings: reading.settings, force });
      return { from: source.format, state };
    },
    RENDER_LEASE_TIMEOUT_MS,
  );
  return rendered && { ...rendered, bytes: await readFile(join(dir, rendered.state.path)) };
}

function isSparseTextFailure(manifest: BundleManifest, id: string): boolean {
  const failure = memberOf(manifest.renditionFailures, id);
  return (
    failure?.providerId === LOCAL_PROVIDER_ID &&
    failure.reason === NO_TEXT_LAYER &&
    failure.message === SPARSE_TEXT_RULE_MESSAGE
  );
}

/** The providers as this read may use them. What one of them refuses here is recorded as a failure. */
function wrapProviders({
  providers,
  allowedProviderIds,
  sourceName,
}: Reading): RenditionProvider[] {
  return providers.map((provider) => ({
    id: provider.id,
    version: provider.version,
    supports: (from, to) => provider.supports(from, to),
    ...(provider.carryOver && { carryOver: provider.carryOver }),
    async convert(bytes, from, to, settings) {
      if (allowedProviderIds && !allowedProviderIds.includes(provider.id)) {
        throw new ProviderRouteError(`provider '${provider.id}' is not allowed for this read`);
      }
      const conversion = await provider.convert(bytes, from, to, { ...settings, sourceName });
      requireLocalPdfTextLayer(from, to, provider.id, conversion.bytes);
      return conversion;
    },
  }));
}
