/*
 * Shows overlays nested in one another, to be tried by hand. `Controls` is the common content: it
 * stands on the page, in the popover of `Details` and in the modal of `Surface`, and takes further
 * openers as children. The nesting ends where `Controls` gets no children. Whether a modal is open
 * is kept in the component that renders it, so the copies open and close independently.
 */
import { GearIcon } from "@kyr/icons/icons-24.tsx";
import { type ReactNode, useState } from "react";
import { ActionButton } from "./buttons/action-button.tsx";
import { ActionIconButton } from "./buttons/action-icon-button.tsx";
import { AlertDialog } from "./dialogs/alert-dialog.tsx";
import { Dialog, DialogTitle } from "./dialogs/dialog.tsx";
import { Modal, ModalContent } from "./dialogs/modal.tsx";
import { Menu } from "./lists/menu.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "./popover/popover.tsx";
import { Box } from "./primitives/box.tsx";

/**
 * The ids are the keys that the menu's `onAction` compares; "share" has entries of its own, which
 * makes a submenu.
 */
const ITEMS = [
  {
    id: "share",
    label: "Share",
    items: [
      { id: "link", label: "Copy link" },
      { id: "mail", label: "Send by mail" },
    ],
  },
  { id: "delete", label: "Delete" },
];

/** A button with a tooltip, a menu whose "Delete" asks before it acts, and what else is given. */
function Controls({ children }: { readonly children?: ReactNode }) {
  // Set by the menu's choice: the key "delete" gives true and opens the question, while "link"
  // gives false. Both answers only close it again, so nothing is deleted.
  const [isAsking, setIsAsking] = useState(false);
  const close = () => setIsAsking(false);
  return (
    <Box display="flex" flexWrap="wrap" alignItems="center" gap="md" padding="xl">
      <ActionIconButton icon={GearIcon} aria-label="Settings" tooltip />
      <Menu
        items={ITEMS}
        triggerLabel="Document"
        onAction={(key) => setIsAsking(key === "delete")}
      />
      {children}
      <Modal isOpen={isAsking} onOpenChange={setIsAsking}>
        <ModalContent isDismissable={false}>
          <AlertDialog
            title="Delete the document?"
            message="It can't be brought back."
            cancelLabel="Keep"
            onCancel={close}
            primaryActionLabel="Delete"
            onPrimaryAction={close}
            autoFocusButton="cancel"
          />
        </ModalContent>
      </Modal>
    </Box>
  );
}

/**
 * Passes its children on to the `Controls` in its popover, which is how a further overlay gets
 * inside. Unlike the modals here, the popover is given no open state.
 */
function Details({ children }: { readonly children?: ReactNode }) {
  return (
    <Popover type="dialog">
      <PopoverTrigger>
        <ActionButton label="Details" variant="secondary" />
      </PopoverTrigger>
      <PopoverContent placement="bottom start" includeArrow>
        <Dialog size="content" aria-label="Details">
          <Controls>{children}</Controls>
        </Dialog>
      </PopoverContent>
    </Popover>
  );
}

/**
 * Its `Details` has no children, so the chain ends there: the innermost `Controls` offers just the
 * tooltip, the menu and its question.
 */
function Surface({ label, isDrawer }: { readonly label: string; readonly isDrawer?: boolean }) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <ActionButton label={label} variant="secondary" onPress={() => setIsOpen(true)} />
      <Modal isOpen={isOpen} onOpenChange={setIsOpen}>
        <ModalContent enableDrawer={isDrawer}>
          <Dialog inheritDrawer>
            <Box paddingX="xl">
              <DialogTitle>{label}</DialogTitle>
            </Box>
            <Controls>
              <Details />
            </Controls>
          </Dialog>
        </ModalContent>
      </Modal>
    </>
  );
}

/** Everything that floats, opened from everything that floats. */
export function OverlaysInOverlays() {
  // The longest path leads from `Details` to its "Modal", from there to another `Details`, and
  // then to the menu, whose "Delete" opens one more modal.
  return (
    <Controls>
      <Details>
        <Surface label="Modal" />
      </Details>
      <Surface label="Modal" />
      <Surface label="Drawer" isDrawer />
    </Controls>
  );
}
