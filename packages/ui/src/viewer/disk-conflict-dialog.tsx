import { AlertDialog } from "@kyr/core/dialogs/alert-dialog.tsx";
import { Modal, ModalContent } from "@kyr/core/dialogs/modal.tsx";
import { useEffect } from "react";
import { useCoverViewers } from "../lib/covering-dialogs.ts";

/** Whoever presses Enter this long after the dialog has come is answering it. */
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
  useCoverViewers();
  useEffect(ignoreKeysForTheText, []);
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
 * Lets only Enter and clicks answer. The dialog takes the focus while the person is typing, so the
 * next key may be meant for the text: Enter counts once they have paused without typing on, or have
 * moved the focus with Tab.
 */
function ignoreKeysForTheText(): () => void {
  let enterCountsFrom = performance.now() + TYPING_PAUSE_MS;
  function onKeyDown(event: KeyboardEvent) {
    const isText = event.key.length === 1 && !event.ctrlKey && !event.metaKey;
    if (event.key === "Tab") enterCountsFrom = 0;
    else if (isText) enterCountsFrom = Infinity;
    if (isText || (event.key === "Enter" && event.timeStamp < enterCountsFrom)) {
      event.preventDefault();
      event.stopPropagation();
    }
  }
  window.addEventListener("keydown", onKeyDown, { capture: true });
  return () => window.removeEventListener("keydown", onKeyDown, { capture: true });
}
