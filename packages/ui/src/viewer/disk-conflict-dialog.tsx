import { AlertDialog } from "@kyr/core/dialogs/alert-dialog.tsx";
import { Modal, ModalContent } from "@kyr/core/dialogs/modal.tsx";
import { guardFromStrayPresses } from "@kyr/node-kit/press-guard.ts";
import { useCoverViewers } from "../lib/covering-dialogs.ts";

interface DiskConflictDialogProps {
  readonly docPath: string;
  /** What is on disk can't be opened. */
  readonly isUnreadable: boolean;
  /** The person gives up their edits for the file on disk. */
  readonly onReload: () => void;
  /** The person overwrites the file on disk. */
  readonly onKeep: () => void;
}

const CHANGED =
  "Something else wrote to this file while you had unsaved changes open — an agent, or another editor.";

/** Returns what ends the guard, because React can give the same element to a callback twice. */
const guard = (dialog: HTMLElement | null) =>
  dialog ? guardFromStrayPresses(dialog, { isModal: true }) : undefined;

/** Asks which version survives when a file changed on disk under unsaved edits. It needs an answer. */
export function DiskConflictDialog(props: DiskConflictDialogProps) {
  const { docPath, isUnreadable, onReload, onKeep } = props;
  useCoverViewers();
  return (
    <Modal isOpen>
      <ModalContent isDismissable={false} isKeyboardDismissDisabled>
        <AlertDialog
          data-testid="disk-conflict-dialog"
          className="w-lg max-w-[calc(100vw-3rem)] rounded-lg p-2 [&_h3]:font-semibold [&_h3]:text-base"
          contentClassName="text-sm"
          buttonsClassName="flex-wrap gap-2 in-aria-disabled:opacity-60"
          showCloseButton={false}
          title={<span className="wrap-anywhere">{`${docPath} changed on disk`}</span>}
          message={`${CHANGED} ${isUnreadable ? "What it wrote can't be opened, so yours is the only version that can be read." : "Only one of the two versions can survive."}`}
          cancelLabel="Discard mine, load from disk"
          onCancel={onReload}
          primaryActionLabel="Keep mine, overwrite the file"
          onPrimaryAction={onKeep}
          ref={guard}
        />
      </ModalContent>
    </Modal>
  );
}
