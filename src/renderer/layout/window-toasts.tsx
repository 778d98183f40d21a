import { ToastStack } from "@kyr/agent-ui/toasts/toast-stack.tsx";
import { DeleteUndoToasts } from "../jobs/delete-undo-toast.tsx";
import { pendingDeletes } from "../jobs/job-deletion.ts";
import { dismissToast, toasts } from "../shared/app-toasts.ts";
import { useStore } from "../shared/store.ts";
import { setToastBox, viewersLeftEdge } from "../shared/viewer-placement.ts";

/** The window's toasts: the deletions that can be undone, and above them all others. */
export function WindowToasts() {
  const canUndo = useStore(pendingDeletes).some(({ committed }) => !committed);
  return (
    <ToastStack
      toasts={useStore(toasts)}
      onDismiss={dismissToast}
      keepLeftOf={useStore(viewersLeftEdge)}
      onPlace={setToastBox}
    >
      {canUndo && <DeleteUndoToasts />}
    </ToastStack>
  );
}
