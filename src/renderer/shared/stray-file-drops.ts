import { useEffect } from "react";

/** Keeps a file that is dropped outside every drop zone from replacing the page. */
export function useSwallowStrayFileDrops(): void {
  useEffect(() => {
    const swallow = (event: DragEvent) => event.preventDefault();
    addEventListener("dragover", swallow);
    addEventListener("drop", swallow);
    return () => {
      removeEventListener("dragover", swallow);
      removeEventListener("drop", swallow);
    };
  }, []);
}
