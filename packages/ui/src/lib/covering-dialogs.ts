import { HandlerSet } from "@kyr/node-kit/handler-set.ts";
import { useEffect, useSyncExternalStore } from "react";

// Native viewer views are drawn above the page, and would hide a part of a dialog that a component
// deep in the tree opens. Whoever places a view hides it for as long as such a dialog is there.

let openCount = 0;
const listeners = new HandlerSet<[]>();

function count(change: number): void {
  openCount += change;
  listeners.call();
}

function subscribe(listener: () => void): () => void {
  return listeners.add(listener);
}

/** Asks for the native viewer views to be hidden while the calling dialog is mounted. */
export function useCoverViewers(): void {
  useEffect(() => {
    count(1);
    return () => count(-1);
  }, []);
}

/** Whether a dialog that needs the whole window is open. */
export function useIsCoveredByDialog(): boolean {
  return useSyncExternalStore(subscribe, () => openCount > 0);
}
