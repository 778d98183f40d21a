/*
 * Feeds one toast stack from several stores. The general toasts go in as a list, while the privacy
 * notice and the undo toasts are children that exist only while their stores call for them. The
 * stack also exchanges positions with the viewer placement module, through keepLeftOf and onPlace.
 */
import { PrivacyNoticeToast } from "@kyr/agent-ui/toasts/privacy-notice-toast.tsx";
import { ToastStack } from "@kyr/agent-ui/toasts/toast-stack.tsx";
import {
  dismissPrivacyNotice,
  openPrivacySettings,
  showsPrivacyNotice,
} from "../account/privacy-notice.ts";
import { DeleteUndoToasts } from "../jobs/delete-undo-toast.tsx";
import { pendingDeletes } from "../jobs/job-deletion.ts";
import { dismissToast, toasts } from "../shared/app-toasts.ts";
import { useStore } from "../shared/store.ts";
import { setToastBox, viewersLeftEdge } from "../shared/viewer-placement.ts";

/** The window's toasts: the privacy notice, the deletions that can be undone, and above them all others. */
export function WindowToasts() {
  // A committed deletion no longer counts, so an empty list or one with only committed entries
  // mounts no undo toasts.
  const canUndo = useStore(pendingDeletes).some(({ committed }) => !committed);
  return (
    <ToastStack
      toasts={useStore(toasts)}
      onDismiss={dismissToast}
      keepLeftOf={useStore(viewersLeftEdge)}
      onPlace={setToastBox}
    >
      {useStore(showsPrivacyNotice) && (
        <PrivacyNoticeToast onOpenSettings={openPrivacySettings} onDismiss={dismissPrivacyNotice} />
      )}
      {canUndo && <DeleteUndoToasts />}
    </ToastStack>
  );
}
