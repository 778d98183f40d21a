/*
 * Shows a modal opened by a button, in three forms: centred, with more text than fits, and as a
 * drawer. One example component serves them all and passes modal settings through to the content.
 * The dialog also holds a popover, so that the two kinds of overlay can be tried together.
 */
import { useState } from "react";
import { ActionButton } from "../buttons/action-button.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../popover/popover.tsx";
import { Box } from "../primitives/box.tsx";
import { Text } from "../primitives/text.tsx";
import { Dialog, DialogTitle } from "./dialog.tsx";
import { Modal, ModalContent, type ModalContentProps } from "./modal.tsx";

interface ExampleProps extends ModalContentProps {
  readonly label: string;
  readonly paragraphs?: number;
}

/** A button that opens a modal with a dialog that has a popover in it. */
function Example({ label, paragraphs = 1, ...props }: ExampleProps) {
  // The state is held here because both the opening button, which lies outside the modal, and
  // "Done" within it change it. The modal reports its own closing, by Escape or a press outside,
  // through the same setter.
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <ActionButton label={label} variant="secondary" onPress={() => setIsOpen(true)} />
      <Modal isOpen={isOpen} onOpenChange={setIsOpen}>
        <ModalContent {...props}>
          <Dialog inheritDrawer>
            <Box display="grid" gap="lg" padding="xl">
              <DialogTitle>
                <Text elementType="h2" style={{ margin: 0 }}>
                  Choose a plan
                </Text>
              </DialogTitle>
              {Array.from({ length: paragraphs }, (_, index) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: the paragraphs are all the same
                <Text key={index} type="body">
                  Every plan includes citations that open at the exact place, and documents that
                  stay on this computer.
                </Text>
              ))}
              <Box display="flex" gap="md" justifyContent="flex-end">
                <Popover type="dialog">
                  <PopoverTrigger>
                    <ActionButton label="Details" variant="secondary" />
                  </PopoverTrigger>
                  <PopoverContent placement="top end" includeArrow>
                    <Dialog size="content" aria-label="Details">
                      <Box padding="xl" typography="body.md.regular">
                        Billed once a month
                      </Box>
                    </Dialog>
                  </PopoverContent>
                </Popover>
                <ActionButton label="Done" onPress={() => setIsOpen(false)} />
              </Box>
            </Box>
          </Dialog>
        </ModalContent>
      </Modal>
    </>
  );
}

export function Centred() {
  return <Example label="Open the modal" />;
}

/**
 * Thirty paragraphs are meant to outgrow the window, which shows how the dialog behaves at its
 * greatest height.
 */
export function WithMuchContent() {
  return <Example label="Open the long modal" paragraphs={30} />;
}

/**
 * A drawer on every device, not only on mobile ones. As the dialog opts in, its heading "Choose a
 * plan" moves to the drawer's header.
 */
export function AsDrawer() {
  return <Example label="Open the drawer" enableDrawer paragraphs={3} />;
}
