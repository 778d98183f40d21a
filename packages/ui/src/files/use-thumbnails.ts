import type { DeskFile } from "@kyr/desktop-protocol/results.ts";
import { type RefObject, useEffect, useState } from "react";
import type { ThumbnailSource } from "../lib/desk-model.ts";

/** How many thumbnails are asked of one source at a time. */
const CONCURRENT_REQUESTS = 4;

/** A card this close to the visible area counts as in view, so that scrolling finds it drawn. */
const VIEW_MARGIN = { rootMargin: "160px", scrollMargin: "160px" };

const NO_IMAGES: readonly string[] = [];

type Request = (path: string, signal: AbortSignal) => Promise<string | undefined>;

const requestBySource = new WeakMap<ThumbnailSource, Request>();

/** The image URL of a file's thumbnail, once its card has come into view and one could be drawn. */
export function useThumbnail(
  file: DeskFile,
  thumbnail: ThumbnailSource,
  card: RefObject<Element | null>,
): string | undefined {
  return useThumbnails([file], thumbnail, card)[0];
}

/**
 * The thumbnails that could be drawn of some files, in their order, once all have settled. They are
 * asked for while `card` is in view; a card that scrolls away gives up its place in the queue. A new source
 * is asked again, and the old images stay until it has answered.
 */
export function useThumbnails(
  files: readonly DeskFile[],
  thumbnail: ThumbnailSource,
  card: RefObject<Element | null>,
): readonly string[] {
  const [images, setImages] = useState(NO_IMAGES);
  // Every listing makes new records, which must not clear the images of the same files.
  const pathsKey = JSON.stringify(files.flatMap((file) => (file.missing ? [] : file.absolutePath)));

  // biome-ignore lint/correctness/useExhaustiveDependencies: the images are those of the paths
  useEffect(() => setImages(NO_IMAGES), [pathsKey]);

  useEffect(() => {
    const paths: string[] = JSON.parse(pathsKey);
    if (paths.length === 0 || !card.current) return;
    const request = requestBySource.get(thumbnail) ?? queued(thumbnail);
    requestBySource.set(thumbnail, request);

    let visit: AbortController | undefined;
    const observer = new IntersectionObserver(async (entries) => {
      visit?.abort();
      if (!entries.at(-1)?.isIntersecting) return;
      visit = new AbortController();
      const { signal } = visit;
      const urls = await Promise.all(paths.map((path) => request(path, signal)));
      if (signal.aborted) return;
      observer.disconnect();
      setImages(urls.filter((url) => url !== undefined));
    }, VIEW_MARGIN);
    observer.observe(card.current);
    return () => {
      observer.disconnect();
      visit?.abort();
    };
  }, [pathsKey, thumbnail, card]);

  return images;
}

/** Asks a source for a few thumbnails at a time. A failed or aborted request gives undefined. */
function queued(thumbnail: ThumbnailSource): Request {
  const waiting: (() => void)[] = [];
  let running = 0;
  return async (path, signal) => {
    if (running < CONCURRENT_REQUESTS) running++;
    else await new Promise<void>((resolve) => waiting.push(resolve));
    const url = signal.aborted ? undefined : await thumbnail(path).catch(() => undefined);
    const next = waiting.shift();
    if (next) next();
    else running--;
    return url;
  };
}
