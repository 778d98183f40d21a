import type { PreviewHost } from "@kyr/agent-ui/files/desk-preview.tsx";
import { releaseViewer } from "../canvas/viewer-mount.ts";
import { desktop } from "../shared/desktop.ts";
import { createStore } from "../shared/store.ts";
import { setViewerBounds } from "../shared/viewer-placement.ts";

interface Preview {
  readonly file: string;
  /** Whether a new job takes its view over. */
  readonly isCarried: boolean;
  readonly close: () => void;
}

/** The document that the start screen previews. */
const preview = createStore<Preview | undefined>(undefined);

/** Shows the start screen's previews in a native viewer view. */
export const deskPreviewHost: PreviewHost = {
  mount(slot, file, key, close) {
    preview.set({ file, isCarried: false, close });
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
  preview.update((shown) => (shown?.file === file ? { ...shown, isCarried: true } : shown));
}

/** Brings back the start screen's desk, if it previews a document. */
export function closePreview(): void {
  preview.get()?.close();
}
