import { DEFAULT_TOAST_LIFETIME_MS, ToastCard } from "@kyr/agent-ui/toasts/toast-card.tsx";
import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import { isFocusVisible } from "@kyr/core/utils/widget-internals.ts";
import { keyChord } from "@kyr/node-kit/key-chord.ts";
import { useCallback, useEffect, useState } from "react";
import { useStore } from "../shared/store.ts";
import { commitDelete, pendingDeletes, undoDelete } from "./job-deletion.ts";

interface DeleteUndoToastProps {
  agentId: string;
  title: string;
  onUndo: (agentId: string) => void;
  /** Called when the toast is dismissed or its lifetime ends. */
  onCommit: (agentId: string) => void;
}

/**
 * `autoFocus` would act only once the toast has faded in, and not if another element has the focus by then. The focus
 * has moved on from the deleted job's row before.
 */
function focusAtOnce(button: HTMLElement | null): void {
  button?.focus();
}

/** Offers to bring a deleted job back. */
function DeleteUndoToast({ agentId, title, onUndo, onCommit }: DeleteUndoToastProps) {
  // A new function would restart the countdown whenever another toast comes or goes.
  const commit = useCallback(() => onCommit(agentId), [onCommit, agentId]);
  // Whoever deletes by key could hardly reach the button in time. While it has the focus, the toast stays.
  const [isByKey] = useState(isFocusVisible);
  return (
    <ToastCard
      kind="info"
      title={`Deleted “${title}”`}
      durationMs={DEFAULT_TOAST_LIFETIME_MS}
      onDismiss={commit}
      actions={
        <ActionButton
          ref={isByKey ? focusAtOnce : undefined}
          label="Undo"
          className="ui-compact"
          onPress={() => onUndo(agentId)}
        />
      }
    />
  );
}

/**
 * One toast for each deletion that can still be undone, in the order asked. The key for undoing brings the
 * last one back.
 */
export function DeleteUndoToasts() {
  const undoable = useStore(pendingDeletes).filter(
    ({ isAsked, committed }) => !isAsked && !committed,
  );
  const last = undoable.at(-1)?.id;
  useEffect(() => {
    if (last === undefined) return;
    const undoByKey = (event: KeyboardEvent) => {
      const target = event.composedPath()[0] as HTMLElement;
      const isText = target.isContentEditable || target.matches("input, textarea");
      if (isText || !/^(Control|Meta)\+z$/.test(keyChord(event))) return;
      event.preventDefault();
      undoDelete(last);
    };
    document.addEventListener("keydown", undoByKey);
    return () => document.removeEventListener("keydown", undoByKey);
  }, [last]);
  return undoable.map(({ id, title }) => (
    <DeleteUndoToast
      key={id}
      agentId={id}
      title={title}
      onUndo={undoDelete}
      onCommit={commitDelete}
    />
  ));
}
