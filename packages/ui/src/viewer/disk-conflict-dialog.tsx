import { AlertDialog } from "@kyr/core/dialogs/alert-dialog.tsx";
import { Modal, ModalContent } from "@kyr/core/dialogs/modal.tsx";

interface DiskConflictDialogProps {
  readonly docPath: string;
  /** The person gives up their edits for the file on disk. */
  readonly onReload: () => void;
  /** The person overwrites the file on disk. */
  readonly onKeep: () => void;
}

/** Asks which version survives when a file changed on disk under unsaved edits. It needs an answer. */
export function DiskConflictDialog({ docPath, onReload, onKeep }: DiskConflictDialogProps) {
  return (
    <Modal isOpen>
      <ModalContent isDismissable={false} isKeyboardDismissDisabled>
        <AlertDialog
          data-testid="disk-conflict-dialog"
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
