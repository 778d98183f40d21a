import { createHash } from "node:crypto";
import { createReadStream, realpathSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { canonicalBundleDir, locateLegacyBundle } from "@kyr/agent-protocol/bundle-paths.ts";
import { normaliseForQuote } from "@kyr/agent-protocol/quote-match.ts";
import type { CitationMiss } from "@kyr/desktop-protocol/grounding.ts";
import { MANIFEST_FILENAME } from "@kyr/docbundle/manifest.ts";
import { computeRenditionId, memberOf } from "@kyr/docbundle/renditions.ts";
import { realpathDeepest } from "@kyr/node-kit/files.ts";

import { z } from "zod";
import { loadIndex, MIN_BLOCK_ID_PREFIX } from "./block-index.ts";
import { cellLines, resolveCurrentRow, resolveCurrentText } from "./current-text.ts";
import {
  type BlockLookupResult,
  type BlockMiss,
  type LocatedBlock,
  resolveOne,
  withoutRow,
} from "./located-block.ts";

/**
 * Finds the blocks that an answer cites: where they lie and what they say. The job's processes have
 * stored that in the documents' bundles; here it is only read.
 */

export type BundlePath =
  | {
      ok: true;
      value: {
        /** The document's real path. */
        checkoutPath: string;
        /** Relative to the workspace, but the real path for a document outside it. */
        relPath: string;
        bundleDir: string;
        /** Where earlier versions kept the bundle of a workspace document. */
        legacyBundleDir?: string;
      };
    }
  | { ok: false; refusal: "no-workspace" | "escapes-workspace" };

/** Where the bundles of a document lie. Its path is relative to the workspace, or absolute. */
export function resolveBundlePath(
  docbundlesRoot: string,
  workspaceRoot: string,
  documentPath: string,
  /** Whether the document may lie outside the workspace. */
  { allowExternal = false }: { allowExternal?: boolean } = {},
): BundlePath {
  let workspace: string;
  try {
    workspace = realpathSync.native(workspaceRoot);
  } catch {
    return { ok: false, refusal: "no-workspace" };
  }
  const checkoutPath = realpathDeepest(resolve(workspace, documentPath));
  const bundleDir = canonicalBundleDir(docbundlesRoot, checkoutPath);
  const legacy = locateLegacyBundle(docbundlesRoot, workspace, checkoutPath);
  if (legacy.ok) {
    const { relPath, bundleDir: legacyBundleDir } = legacy.value;
    return { ok: true, value: { checkoutPath, relPath, bundleDir, legacyBundleDir } };
  }
  if (!allowExternal) return { ok: false, refusal: "escapes-workspace" };
  return { ok: true, value: { checkoutPath, relPath: checkoutPath, bundleDir } };
}

export interface BlockLookupRequest {
  bundleDir: string;
  legacyBundleDir?: string;
  /** The document itself. */
  checkoutPath: string;
  /** Each by its id or the beginning of it. */
  blocks: readonly { blockId: string }[];
  /** The document's present text by page. Asked for only when the document has changed. */
  currentPageTexts?: () => Promise<readonly string[] | null | undefined>;
}

/** The misses after which a legacy bundle of the document is tried. */
const MISSES_OF_NEW_BUNDLES: readonly CitationMiss[] = ["no-bundle", "no-irlite", "unknown-id"];

/** One result for each block, in their order. */
export async function lookupBlocks(request: BlockLookupRequest): Promise<BlockLookupResult[]> {
  const { bundleDir, legacyBundleDir } = request;
  const results = await lookupInOneBundle(request);
  const isOpen = (result: BlockLookupResult) =>
    !result.ok && MISSES_OF_NEW_BUNDLES.includes(result.miss);
  if (!legacyBundleDir || legacyBundleDir === bundleDir || !results.some(isOpen)) return results;
  const earlier = await lookupInOneBundle({ ...request, bundleDir: legacyBundleDir });
  return results.map((result, place) => {
    const other = earlier[place];
    return isOpen(result) && other?.ok ? other : result;
  });
}

async function lookupInOneBundle(request: BlockLookupRequest): Promise<BlockLookupResult[]> {
  const ids = request.blocks.map(({ blockId }) => blockId);
  const longIds = ids.filter((id) => id.length >= MIN_BLOCK_ID_PREFIX);
  const found = longIds.length > 0 ? await lookupLongIds(longIds, request) : [];
  const results = found.values();
  return ids.map((id) =>
    id.length < MIN_BLOCK_ID_PREFIX ? missed("id-too-short") : results.next().value!,
  );
}

function missed(miss: CitationMiss): BlockMiss {
  return { ok: false, miss };
}

async function lookupLongIds(
  ids: readonly string[],
  { bundleDir, checkoutPath, currentPageTexts }: BlockLookupRequest,
): Promise<BlockLookupResult[]> {
  const manifest = await unlessFailed(readManifest(bundleDir));
  const original = memberOf(manifest?.renditions, manifest?.authoritativeRendition ?? "");
  if (!manifest || !original) return ids.map(() => missed("no-bundle"));

  const rendition = pickCurrentIrlite(Object.values(manifest.renditions));
  const index =
    rendition?.path && rendition.hash
      ? await unlessFailed(loadIndex(join(bundleDir, rendition.path), rendition.hash))
      : undefined;
  if (!index?.hasIds) return ids.map(() => missed("no-irlite"));

  const results = ids.map((id) => resolveOne(index, id));
  const source = rendition?.derivedFrom;
  const isIndexCurrent =
    !source || hasHash(memberOf(manifest.renditions, source.rendition ?? ""), source.sourceHash);
  const isCurrent =
    isIndexCurrent && hasHash(original, await unlessFailed(sha256OfFile(checkoutPath)));
  const isOutdated = (result: BlockLookupResult) =>
    !isCurrent || (result.ok && result.value.isOutdated === true);
  const outdated = results.filter(isOutdated);
  if (outdated.length === 0) return results;
  const placed = (await placeInCurrentText(outdated, currentPageTexts)).values();
  return results.map((result) => (isOutdated(result) ? placed.next().value! : result));
}

/** Any failure here just means that the block is not found. */
async function unlessFailed<T>(work: Promise<T>): Promise<T | undefined> {
  try {
    return await work;
  } catch {
    return undefined;
  }
}

function hasHash(rendition: Rendition | undefined, hash: string | undefined): boolean {
  return hash !== undefined && rendition?.hash === hash;
}

const lenientText = z.string().optional().catch(undefined);

/** A malformed rendition counts as absent, so that look-ups in the others still work. */
const RenditionSchema = z
  .object({
    id: lenientText,
    format: lenientText,
    path: lenientText,
    hash: lenientText,
    derivedFrom: z.object({ rendition: lenientText, sourceHash: lenientText }).nullish().catch({}),
  })
  .catch({});
type Rendition = z.infer<typeof RenditionSchema>;

/** The part of a bundle's manifest that a look-up needs. */
const ManifestSchema = z.object({
  authoritativeRendition: z.string(),
  renditions: z.record(z.string(), RenditionSchema),
});

/** Takes no lock: writers replace the manifest as a whole. */
async function readManifest(bundleDir: string): Promise<z.infer<typeof ManifestSchema>> {
  const text = await readFile(join(bundleDir, MANIFEST_FILENAME), "utf8");
  return ManifestSchema.parse(JSON.parse(text));
}

/** The block index in its present form, or else any. */
function pickCurrentIrlite(renditions: readonly Rendition[]): Rendition | undefined {
  const indexes = renditions.filter(({ format }) => format === "irlite");
  const currentId = computeRenditionId("irlite");
  return indexes.find(({ id }) => id === currentId) ?? indexes[0];
}

/**
 * Hashes a file in chunks, so that a large document neither fills the memory nor blocks the
 * process.
 */
async function sha256OfFile(path: string): Promise<string> {
  const hash = createHash("sha256");
  for await (const piece of createReadStream(path, { highWaterMark: 1 << 20 })) hash.update(piece);
  return hash.digest("hex");
}

/** Gives each text another form, once for each list. */
function madeOnce(form: (text: string) => string) {
  const made = new WeakMap<readonly string[], readonly string[]>();
  return (texts: readonly string[]): readonly string[] => {
    const pages = made.get(texts) ?? texts.map(form);
    made.set(texts, pages);
    return pages;
  };
}

const normalised = madeOnce(normaliseForQuote);
const inCellLines = madeOnce(cellLines);

/** Finds blocks of an earlier state of the document by their texts. This gives only their pages. */
async function placeInCurrentText(
  results: readonly BlockLookupResult[],
  currentPageTexts: BlockLookupRequest["currentPageTexts"],
): Promise<BlockLookupResult[]> {
  const hasTexts = results.some((result) => result.ok && result.value.wholeText);
  const texts = hasTexts && currentPageTexts && (await unlessFailed(currentPageTexts()));
  const pages = texts || [];
  return results.map((result) => {
    if (!result.ok) return missed("stale");
    const inRow = placeInCurrentRow(result.value, pages);
    if (inRow) return { ok: true, value: inRow };
    const { bounds: _bounds, isOutdated: _, ...block } = result.value;
    const { pointer: _pointer, ...value } = block.row === undefined ? block : withoutRow(block);
    const pageIndex = resolveCurrentText(value.wholeText ?? "", normalised(pages));
    return pageIndex === undefined ? missed("stale") : { ok: true, value: { ...value, pageIndex } };
  });
}

/**
 * Finds a row of a PDF's table, or a cell of a Word document's with its row. The cell's pointer still says in
 * which column it is.
 */
function placeInCurrentRow(
  block: LocatedBlock,
  pages: readonly string[],
): LocatedBlock | undefined {
  const { isOutdated: _, bounds: _bounds, ...value } = block;
  const { row, opening, shownText, pointer } = value;
  const isCell = row !== undefined && opening !== undefined;
  const isRow = pointer === undefined && shownText?.includes("|");
  if (!isCell && !isRow) return undefined;
  const table = isCell ? opening : [opening, shownText].filter(Boolean).join("\n");
  const pageIndex = resolveCurrentRow(table, inCellLines(pages), isCell ? "cell" : "row");
  return pageIndex === undefined ? undefined : { ...value, pageIndex };
}
