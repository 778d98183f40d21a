import { type DragEvent, useRef, useState } from "react";

/** The data type that a drag of files from the operating system announces. */
const FILE_DRAG_TYPE = "Files";

/** Whether a drag holds files rather than text or a link. */
export function carriesFiles(event: { dataTransfer: DataTransfer | null }): boolean {
  return event.dataTransfer?.types.includes(FILE_DRAG_TYPE) ?? false;
}

/**
 * Makes the element that takes `dropZoneProps` a drop zone for files; `over` is true while a drag of
 * files is over it. Without `onFiles` the zone ignores every drag.
 */
export function useDocumentDrop(onFiles?: (files: File[]) => void) {
  const [over, setOver] = useState(false);
  // The browser enters a child before it leaves the parent, so only a count shows when the zone is left.
  const depth = useRef(0);

  const forFiles = (handle: (event: DragEvent) => void) => (event: DragEvent) => {
    if (onFiles && carriesFiles(event)) handle(event);
  };

  const dropZoneProps = {
    onDragEnter: forFiles((event) => {
      event.preventDefault();
      depth.current += 1;
      setOver(true);
    }),
    onDragOver: forFiles((event) => {
      event.preventDefault();
      event.dataTransfer.dropEffect = "copy";
    }),
    onDragLeave: forFiles(() => {
      depth.current = Math.max(0, depth.current - 1);
      if (depth.current === 0) setOver(false);
    }),
    onDrop: forFiles((event) => {
      event.preventDefault();
      depth.current = 0;
      setOver(false);
      const files = [...event.dataTransfer.files];
      if (files.length > 0) onFiles?.(files);
    }),
  };

  return { over, dropZoneProps };
}
