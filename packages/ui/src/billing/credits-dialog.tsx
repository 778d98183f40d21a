/*
 * Shows one refusal of the cloud service as a modal dialog. The headline, the explanation and the
 * label of the main button all derive from the refusal, while both outcomes, opening the payments
 * page and closing, are left to the parent.
 */
import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import { Dialog, DialogTitle } from "@kyr/core/dialogs/dialog.tsx";
import { Modal, ModalContent } from "@kyr/core/dialogs/modal.tsx";
import { describeTavriCredits, TAVRI_PAYMENTS_URL } from "@kyr/desktop-protocol/billing-rules.ts";
import type { TavriRefusal } from "@kyr/desktop-protocol/products.ts";
import { useCoverViewers } from "../lib/covering-dialogs.ts";

interface CreditsDialogProps {
  refusal: TavriRefusal;
  /** The dialog stays open. */
  onOpenPayments(url: string): void;
  onClose(): void;
}

/** Says what the cloud service refused and why, and leads to the payments page. */
export function CreditsDialog({ refusal, onOpenPayments, onClose }: CreditsDialogProps) {
  useCoverViewers();
  const { headline, detail, action } = describeTavriCredits(refusal);
  // The modal is open for as long as it is rendered, so the parent has to stop rendering it in
  // onClose. Each change of the open state that the modal reports is taken as a wish to close.
  return (
    <Modal isOpen onOpenChange={() => onClose()}>
      <ModalContent>
        <Dialog size="sm" className="flex max-w-88 flex-col gap-2 rounded-lg p-5">
          <DialogTitle>
            <h2 className="font-semibold text-base">{headline}</h2>
          </DialogTitle>
          <p className="mb-2 text-muted-foreground text-sm leading-relaxed">{detail}</p>
          <ActionButton label={action} onPress={() => onOpenPayments(TAVRI_PAYMENTS_URL)} />
          <ActionButton
            variant="secondary"
            label="Close"
            className="mt-1 self-end"
            onPress={() => onClose()}
          />
        </Dialog>
      </ModalContent>
    </Modal>
  );
}
