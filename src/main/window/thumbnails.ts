import { readFile, stat } from "node:fs/promises";
import { basename, dirname, extname } from "node:path";
import { INKWRIGHT_RELEASE, SERVICE_ADDRESSES } from "@kyr/agent-protocol/service-addresses.ts";
import { assertAnswers } from "@kyr/node-kit/folder-state.ts";
import { KeyedQueue } from "@kyr/node-kit/keyed-queue.ts";
import { dataUrlOf } from "@kyr/shell/image.ts";
import type { SystemPrograms } from "@kyr/shell/system.ts";
import type { Drawing } from "./thumbnail-page.ts";

/** The longer side of a thumbnail, in pixels. */
const THUMBNAIL_SIDE = 320;

/** A larger file is not worth reading whole for a thumbnail. */
const MAX_DOCUMENT_BYTES = 200_000_000;

/** How many thumbnails are cached: enough for a full desk of stacks. */
const CACHE_SIZE = 400;

const PICTURE = {};
const WORD = { drawerUrl: INKWRIGHT_RELEASE.base + INKWRIGHT_RELEASE.moduleFile };

/** The kinds of file that the app draws itself, by extension. The system is asked for all others. */
const DRAWERS = new Map<string, Pick<Drawing, "drawerUrl">>([
  [".pdf", { drawerUrl: `${SERVICE_ADDRESSES.pagewellCdn}/first-page.js` }],
  ...[".docx", ".dotx", ".docm"].map((extension) => [extension, WORD] as const),
  ...[".png", ".jpg", ".jpeg", ".gif", ".webp"].map((extension) => [extension, PICTURE] as const),
]);

interface ThumbnailParts {
  page: { draw(drawing: Drawing): Promise<string> };
  system: Pick<SystemPrograms, "thumbnail">;
}

/**
 * Returns the function that makes a PNG data URL of a file's first page, and rejects when none can be
 * drawn. A file is drawn again only when it has changed.
 */
export function createThumbnailRenderer({ page, system }: ThumbnailParts) {
  const queue = new KeyedQueue();
  const cache = new Map<string, Promise<string>>();

  function draw(path: string, size: number): Promise<string> {
    const longerSide = THUMBNAIL_SIDE;
    const drawer = DRAWERS.get(extname(path).toLowerCase());
    if (!drawer)
      return queue.run("system", () => system.thumbnail(path, longerSide).then(dataUrlOf));
    if (size > MAX_DOCUMENT_BYTES)
      throw new Error(`${basename(path)} is too large for a thumbnail.`);
    return queue.run("page", async () => {
      // A drive that is gone by now would hold up all later thumbnails.
      await assertAnswers(dirname(path));
      return page.draw({ ...drawer, longerSide, bytes: await readFile(path) });
    });
  }

  return async function renderThumbnail(path: string): Promise<string> {
    const { size, mtimeMs, ctimeMs } = await stat(path);
    const key = JSON.stringify([path, size, mtimeMs, ctimeMs]);
    const thumbnail = cache.get(key) ?? draw(path, size);
    // A map keeps the order of insertion, so its first key is the one that was asked for longest ago.
    cache.delete(key);
    cache.set(key, thumbnail);
    if (cache.size > CACHE_SIZE) cache.delete(cache.keys().next().value!);
    thumbnail.catch(() => cache.delete(key));
    return thumbnail;
  };
}
