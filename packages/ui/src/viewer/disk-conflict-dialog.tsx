import { AlertDialog } from "@kyr/core/dialogs/alert-dialog.tsx";
import { Modal, ModalContent } from "@kyr/core/dialogs/modal.tsx";
import { useEffect } from "react";

/** After this long without a character, the person has stopped typing. */
const TYPING_PAUSE_MS = 700;

interface DiskConflictDialogProps {
  readonly docPath: string;
  /** The person gives up their edits for the file on disk. */
  readonly onReload: () => void;
  /** The person overwrites the file on disk. */
  readonly onKeep: () => void;
}

/** Asks which version survives when a file changed on disk under unsaved edits. It needs an answer. */
export function DiskConflictDialog({ docPath, onReload, onKeep }: DiskConflictDialogProps) {
  useEffect(ignoreTypingInProgress, []);
  return (
    <Modal isOpen>
      <ModalContent isDismissable={false} isKeyboardDismissDisabled>
        <AlertDialog
          data-testid="disk-conflict-dialog"
          className="w-lg max-w-[calc(100vw-3rem)] rounded-lg p-2 [&_h3]:font-semibold [&_h3]:text-base"
          contentClassName="text-sm"
          buttonsClassName="flex-wrap gap-2"
          showCloseButton={false}
          title={<span className="wrap-anywhere">{`${docPath} changed on disk`}</span>}
          message="Something else wrote to this file while you had unsaved changes open — an agent, or another editor. Only one of the two versions can survive."
          cancelLabel="Discard mine, load from disk"
          onCancel={onReload}
          primaryActionLabel="Keep mine, overwrite the file"
          onPrimaryAction={onKeep}
          autoFocusButton="primary"
        />
      </ModalContent>
    </Modal>
  );
}

/**
 * Ignores Space and Enter until the person pauses or presses Tab. The dialog takes the focus while
 * they are typing, so the next space would otherwise overwrite the file unnoticed.
 */
function ignoreTypingInProgress(): () => void {
  let typingUntil = performance.now() + TYPING_PAUSE_MS;
  function onKeyDown(event: KeyboardEvent) {
    if (event.key === "Tab") {
      typingUntil = 0;
    } else if (/^\S$/u.test(event.key)) {
      typingUntil = event.timeStamp + TYPING_PAUSE_MS;
    } else if ([" ", "Enter"].includes(event.key) && event.timeStamp < typingUntil) {
      event.preventDefault();
      event.stopPropagation();
    }
  }
  window.addEventListener("keydown", onKeyDown, { capture: true });
  return () => window.removeEventListener("keydown", onKeyDown, { capture: true });
}
