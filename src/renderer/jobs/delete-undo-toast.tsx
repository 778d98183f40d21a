import { DEFAULT_TOAST_LIFETIME_MS, ToastCard } from "@kyr/agent-ui/toasts/toast-card.tsx";
import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import { useCallback } from "react";
import { useStore } from "../shared/store.ts";
import { commitDelete, pendingDeletes, undoDelete } from "./job-deletion.ts";

interface DeleteUndoToastProps {
  agentId: string;
  title: string;
  onUndo: (agentId: string) => void;
  /** Called when the toast is dismissed or its lifetime ends. */
  onCommit: (agentId: string) => void;
}

/** Offers to bring a deleted job back. */
function DeleteUndoToast({ agentId, title, onUndo, onCommit }: DeleteUndoToastProps) {
  // A new function would restart the countdown whenever another toast comes or goes.
  const commit = useCallback(() => onCommit(agentId), [onCommit, agentId]);
  return (
    <ToastCard
      kind="info"
      title={`Deleted “${title}”`}
      durationMs={DEFAULT_TOAST_LIFETIME_MS}
      onDismiss={commit}
      actions={<ActionButton label="Undo" className="ui-compact" onPress={() => onUndo(agentId)} />}
    />
  );
}

/** One toast for each deletion that can still be undone, in the order asked. */
export function DeleteUndoToasts() {
  return useStore(pendingDeletes)
    .filter(({ isAsked, committed }) => !isAsked && !committed)
    .map(({ id, title }) => (
      <DeleteUndoToast
        key={id}
        agentId={id}
        title={title}
        onUndo={undoDelete}
        onCommit={commitDelete}
      />
    ));
}
