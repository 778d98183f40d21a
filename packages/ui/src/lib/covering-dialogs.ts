import { HandlerSet } from "@kyr/node-kit/handler-set.ts";
import { useEffect, useSyncExternalStore } from "react";

// Native views, such as a document or the floating chat, are drawn above the page. They would hide a
// part of a dialog or menu that a component deep in the tree opens. Whoever places a view hides it for
// as long as such a dialog or menu is there.

let openCount = 0;
const listeners = new HandlerSet<[]>();

function count(change: number): void {
  openCount += change;
  listeners.call();
}

function subscribe(listener: () => void): () => void {
  return listeners.add(listener);
}

/** Asks for the native views to be hidden while the calling component is mounted and `isOpen`. */
export function useCoverViewers(isOpen = true): void {
  useEffect(() => {
    if (!isOpen) return;
    count(1);
    return () => count(-1);
  }, [isOpen]);
}

/** Whether a dialog or menu is open that native views would hide. */
export function useIsCoveredByDialog(): boolean {
  return useSyncExternalStore(subscribe, () => openCount > 0);
}
