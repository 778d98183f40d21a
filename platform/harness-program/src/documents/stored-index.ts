import { stat } from "node:fs/promises";
import { join } from "node:path";
import type { DocBundle } from "@kyr/docbundle/doc-bundle.ts";
import { MANIFEST_FILENAME } from "@kyr/docbundle/manifest.ts";
import {
  computeRenditionId,
  isRenditionFresh,
  memberOf,
  type RenditionProvider,
  routeProvider,
} from "@kyr/docbundle/renditions.ts";
import type { BundleService } from "@kyr/runtime-contract/bundle-service.ts";

/**
 * Whether a document was read before and looks unchanged since. Telling for sure takes reading the
 * whole file, which is left to the search.
 */
export async function seemsIndexed(
  bundles: BundleService,
  providers: readonly RenditionProvider[],
  path: string,
): Promise<boolean> {
  const opened = await bundles.openForRead(path);
  if (!opened.ok || !hasIndex(opened.bundle, providers)) return false;
  const { dir } = opened.bundle;
  const [file, manifest] = await Promise.all([stat(path), stat(join(dir, MANIFEST_FILENAME))]);
  const { size } = opened.bundle.getAuthoritativeState();
  return file.size === size && file.mtimeMs < manifest.mtimeMs;
}

function hasIndex(bundle: DocBundle, providers: readonly RenditionProvider[]): boolean {
  const { renditions } = bundle.getManifest();
  const provider = routeProvider(providers, bundle.getAuthoritativeState().format, "irlite");
  const index = memberOf(renditions, computeRenditionId("irlite"));
  return index !== undefined && isRenditionFresh(index, renditions, provider);
}
