import { type ViewerRect, ViewerViewport } from "../viewer/viewer-viewport.tsx";

/** Shows desk documents read-only in a native viewer slot. */
export interface PreviewHost {
  /**
   * Rejects with an error whose message says why the document can't be shown. The host may call `close` when
   * the person closes the document by other means than its tab.
   */
  mount: (slot: number, file: string, key: string, close: () => void) => Promise<unknown>;
  release: (slot: number) => void;
  /** Places the slot's view over the page, or hides it for null. */
  bounds: (slot: number, rect: ViewerRect | null) => void;
}

interface DeskPreviewProps {
  readonly file: string;
  readonly host: PreviewHost;
  readonly onClose: () => void;
}

/** The read-only view of one document, by its absolute path. Key it by the file. */
export function DeskPreview({ file, host, onClose }: DeskPreviewProps) {
  return (
    <ViewerViewport
      slot={0}
      docPath={file}
      mountKey={file}
      onMount={({ slot, docPath, mountKey }) => host.mount(slot, docPath, mountKey, onClose)}
      onRelease={host.release}
      onBounds={host.bounds}
    />
  );
}
