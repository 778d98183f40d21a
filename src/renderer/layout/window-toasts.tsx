import { ToastStack } from "@kyr/agent-ui/toasts/toast-stack.tsx";
import { DeleteUndoToast } from "../jobs/delete-undo-toast.tsx";
import { commitDelete, pendingDeletes, undoDelete } from "../jobs/job-deletion.ts";
import { dismissToast, toasts } from "../shared/app-toasts.ts";
import { useStore } from "../shared/store.ts";
import { setToastBox, viewersLeftEdge } from "../shared/viewer-placement.ts";

/** The window's toasts: the deletions that can be undone, and above them all others. */
export function WindowToasts() {
  const undoable = useStore(pendingDeletes).filter(({ committed }) => !committed);
  return (
    <ToastStack
      toasts={useStore(toasts)}
      onDismiss={dismissToast}
      keepLeftOf={useStore(viewersLeftEdge)}
      onPlace={setToastBox}
    >
      {undoable.map(({ id, title }) => (
        <DeleteUndoToast
          key={id}
          agentId={id}
          title={title}
          onUndo={undoDelete}
          onCommit={commitDelete}
        />
      ))}
    </ToastStack>
  );
}
