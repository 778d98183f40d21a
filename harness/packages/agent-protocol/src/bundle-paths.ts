import { createHash } from "node:crypto";
import { isAbsolute, join, relative, sep } from "node:path";

/** The folder of the store that holds one bundle per document, named by the document's path. */
export const CANONICAL_DIRECTORY = "by-path";

/** Where the canonical bundles lie, `root` being the store's own folder. */
export function canonicalStoreRootDir(root: string): string {
  return join(root, CANONICAL_DIRECTORY);
}

/** The bundle folder of a document, from the document's absolute real path. */
export function canonicalBundleDir(root: string, documentPathReal: string): string {
  if (!isAbsolute(documentPathReal)) {
    throw new Error(`bundle path must be absolute: ${documentPathReal}`);
  }
  return join(canonicalStoreRootDir(root), sha256OfText(documentPathReal));
}

/** The folder of the store under which the legacy bundles of one workspace lie. */
export function workspaceNamespace(workspaceRootReal: string): string {
  return sha256OfText(workspaceRootReal);
}

export type LegacyBundleLocation =
  | { ok: true; value: { relPath: string; bundleDir: string } }
  | { ok: false; refusal: "outside-root" };

/**
 * The legacy bundle folder of a workspace document, which bears the document's relative path.
 * Legacy bundles are read and copied, never made. Both paths are real paths.
 */
export function locateLegacyBundle(
  root: string,
  workspaceRootReal: string,
  documentPathReal: string,
): LegacyBundleLocation {
  const relPath = relative(workspaceRootReal, documentPathReal);
  if (relPath === ".." || relPath.startsWith(`..${sep}`) || isAbsolute(relPath)) {
    return { ok: false, refusal: "outside-root" };
  }
  const bundleDir = join(root, workspaceNamespace(workspaceRootReal), relPath);
  return { ok: true, value: { relPath, bundleDir } };
}

function sha256OfText(text: string): string {
  return createHash("sha256").update(text, "utf8").digest("hex");
}
