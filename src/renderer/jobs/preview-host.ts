import type { PreviewHost } from "@kyr/agent-ui/files/desk-preview.tsx";
import { releaseViewer } from "../canvas/viewer-mount.ts";
import { desktop } from "../shared/desktop.ts";
import { createStore } from "../shared/store.ts";
import { setViewerBounds } from "../shared/viewer-placement.ts";

/** The document that the start screen previews, and whether a new job takes its view over. */
const preview = createStore<{ file: string; isCarried: boolean } | undefined>(undefined);

/** Shows the start screen's previews in a native viewer view. */
export const deskPreviewHost: PreviewHost = {
  mount(slot, file, key) {
    preview.set({ file, isCarried: false });
    return desktop().previewDeskDocument(slot, file, key);
  },
  release(slot) {
    const isCarried = preview.get()?.isCarried;
    preview.set(undefined);
    if (!isCarried) releaseViewer(slot);
  },
  bounds: setViewerBounds,
};

/** If this file is being previewed, its view keeps it when the start screen goes away. */
export function carryPreview(file: string): void {
  if (preview.get()?.file === file) preview.set({ file, isCarried: true });
}
