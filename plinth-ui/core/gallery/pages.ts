import type { ComponentType } from "react";

type GalleryPage = Readonly<Record<string, ComponentType>>;

const FILES = import.meta.glob<GalleryPage>("../../*/src/**/*.gallery.tsx");

/** Every `*.gallery.tsx` beside a component, by its file's name: `box` for `box.gallery.tsx`. */
export const GALLERY_PAGES: ReadonlyMap<string, () => Promise<GalleryPage>> = new Map(
  Object.entries(FILES)
    .map(([path, load]) => [path.replace(/^.*\/|\.gallery\.tsx$/g, ""), load] as const)
    .sort(([a], [b]) => a.localeCompare(b)),
);
