import { VIEWER_HOSTED_BASE_URL } from "@kyr/desktop-protocol/viewer-handshake.ts";
import { TIMED_OUT, valueWithin } from "@kyr/node-kit/within-time.ts";
import type { PagewellInstance, PagewellLoadConfig, PagewellSdk } from "../shared/pagewell-sdk.ts";
import type { ViewerHandle } from "../shared/viewer-handle.ts";
import { handshakeFailure, MountStallError, MountSupersededError } from "./mount-errors.ts";
import { finishMount, type PdfHandleOptions } from "./pdf-handle.ts";
import { PDF_STYLE_SHEET } from "./pdf-theme.ts";

/** A PDF to mount, and how. */
export interface PdfMountOptions extends PdfHandleOptions {
  /** Names the document in errors. */
  docPath: string;
  bytes: Uint8Array;
  /** The load runs as a hosted session that the account pays for. */
  metered: boolean;
  hostedBaseUrl?: string;
  /** How long the whole mount may take, in milliseconds. */
  budgetMs?: number;
  /** True once a newer mount has replaced this one. */
  superseded?(): boolean;
}

const CONTAINER_SIZE_TIMEOUT_MS = 4000;
const UNLOAD_BARRIER_MS = 8000;
const SCRUB_TIMEOUT_MS = 5000;
const LOAD_TIMEOUT_MS = 12_000;
const MAX_LOAD_ATTEMPTS = 3;
/** The pause after an attempt is this value times the attempt's number. */
const BACKOFF_STEP_MS = 1500;
/** The least time that a further attempt must have left. */
const MIN_LOAD_SLICE_MS = 2000;
/** Enough for every wait, every attempt and both recoveries. */
const DEFAULT_MOUNT_BUDGET_MS =
  CONTAINER_SIZE_TIMEOUT_MS +
  UNLOAD_BARRIER_MS +
  MAX_LOAD_ATTEMPTS * (SCRUB_TIMEOUT_MS + LOAD_TIMEOUT_MS) +
  3 * BACKOFF_STEP_MS;

/**
 * The polling interval while waiting for a size, because a hidden view gets no animation frames.
 */
const SIZE_POLL_MS = 50;

/** The page never holds the token: the main process adds it to the handshake on its way out. */
const SESSION_PLACEHOLDER = "token-attached-by-main";

/** The unloads of destroyed viewers. The SDK must not load while another viewer is tearing down. */
const pendingUnloads = new Set<Promise<unknown>>();

/** One mount under way. */
interface Mount {
  sdk: PagewellSdk;
  element: HTMLElement;
  options: PdfMountOptions;
  budgetMs: number;
  /** What is left of the budget, or the given limit if that is less. */
  remaining(limit?: number): number;
}

/** Mounts a PDF in the element. The SDK can stall, so a load is tried up to three times. */
export async function mountPdfViaPagewell(
  element: HTMLElement,
  options: PdfMountOptions,
): Promise<ViewerHandle> {
  const sdk = veltraneViewerGlobal();
  const { budgetMs = DEFAULT_MOUNT_BUDGET_MS } = options;
  const deadline = performance.now() + budgetMs;
  const remaining = (limit = budgetMs) =>
    Math.max(0, Math.min(limit, deadline - performance.now()));
  const mount: Mount = { sdk, element, options, budgetMs, remaining };

  await waitForContainerSize(element, remaining(CONTAINER_SIZE_TIMEOUT_MS));
  assertCurrent(mount);
  await valueWithin(Promise.all(pendingUnloads), remaining(UNLOAD_BARRIER_MS));
  assertCurrent(mount);
  await scrub(mount);
  assertCurrent(mount);
  return finishMount(await loadWithRetries(mount), options, sdk, () => {
    const unloading = unloadQuietly(mount).finally(() => pendingUnloads.delete(unloading));
    pendingUnloads.add(unloading);
  });
}

function veltraneViewerGlobal(): PagewellSdk {
  const sdk = (globalThis as { VeltraneViewer?: PagewellSdk }).VeltraneViewer;
  if (sdk) return sdk;
  throw new Error(
    "Veltrane Pagewell failed to load from the CDN (window.VeltraneViewer is undefined).",
  );
}

/**
 * Waits until the element has a size. Returns at once when the page itself has none, because the
 * element would never get one.
 */
async function waitForContainerSize(element: HTMLElement, timeoutMs: number): Promise<void> {
  if (document.documentElement.clientWidth === 0) return;
  const deadline = performance.now() + timeoutMs;
  for (;;) {
    const { width, height } = element.getBoundingClientRect();
    if (width > 0 && height > 0) return;
    if (performance.now() > deadline) {
      throw new Error(
        `PdfViewer: container still has no size after ${Math.round(timeoutMs)}ms (${width}x${height}) — the Pagewell cannot mount into a zero-sized element.`,
      );
    }
    await valueWithin(new Promise(requestAnimationFrame), SIZE_POLL_MS);
  }
}

async function loadWithRetries(mount: Mount): Promise<PagewellInstance> {
  for (let attempt = 1; ; attempt++) {
    const limit = Math.round(mount.remaining(LOAD_TIMEOUT_MS));
    const loaded = await valueWithin(mount.sdk.load(loadConfig(mount)), limit).catch((error) => {
      throw handshakeFailure(error) ?? error;
    });
    if (loaded !== TIMED_OUT) return loaded;
    const stall = `viewer.load() did not settle within ${limit}ms`;
    if (attempt === MAX_LOAD_ATTEMPTS) throw new MountStallError(stall);
    assertCurrent(mount);
    const needed = SCRUB_TIMEOUT_MS + (attempt + 1) * BACKOFF_STEP_MS + MIN_LOAD_SLICE_MS;
    if (mount.remaining() <= needed) {
      throw new MountStallError(
        `mounting ${mount.options.docPath} ran out of its ${mount.budgetMs}ms budget after ${attempt} attempt(s); the last ${stall}`,
      );
    }
    await scrub(mount);
    await new Promise((resolve) => setTimeout(resolve, mount.remaining(attempt * BACKOFF_STEP_MS)));
    assertCurrent(mount);
  }
}

/** The SDK may detach its buffer, so every attempt gets a copy of its own. */
function loadConfig({ element, options }: Mount): PagewellLoadConfig {
  const { bytes, metered, hostedBaseUrl = VIEWER_HOSTED_BASE_URL } = options;
  return {
    container: element,
    theme: "AUTO",
    styleSheets: [PDF_STYLE_SHEET],
    document: new Uint8Array(bytes).buffer,
    ...(metered && { session: SESSION_PLACEHOLDER, hostedBaseUrl }),
  };
}

/** Clears the element of any viewer. A slow or failed unload does not stop the mount. */
async function scrub(mount: Mount): Promise<void> {
  await valueWithin(unloadQuietly(mount), mount.remaining(SCRUB_TIMEOUT_MS));
}

function unloadQuietly({ sdk, element }: Mount): Promise<unknown> {
  return Promise.try(() => sdk.unload(element)).catch(() => {});
}

function assertCurrent({ options }: Mount): void {
  if (options.superseded?.()) throw new MountSupersededError(options.docPath);
}
