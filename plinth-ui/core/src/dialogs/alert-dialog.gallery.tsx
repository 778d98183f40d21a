/*
 * Draws alert dialogs side by side, without a modal around them and without callbacks, so pressing
 * their buttons changes nothing.
 */
import { WarningTriangleIcon } from "@kyr/icons/icons-20.tsx";
import { Box } from "../primitives/box.tsx";
import { AlertDialog, type AlertDialogProps } from "./alert-dialog.tsx";

const QUESTION: AlertDialogProps = {
  title: "Keep your changes?",
  message: "The file was changed by another program while you edited it.",
  cancelLabel: "Discard",
  primaryActionLabel: "Keep",
};

/**
 * The empty `cancelLabel` leaves a single action that takes the whole row. The last example has no
 * labels, and so neither actions nor a separator.
 */
export function Examples() {
  return (
    <Box display="flex" flexWrap="wrap" alignItems="flex-start" gap="xl">
      <AlertDialog {...QUESTION} />
      <AlertDialog {...QUESTION} showCloseButton={false} />
      <AlertDialog {...QUESTION} icon={WarningTriangleIcon} isPrimaryActionDisabled />
      <AlertDialog {...QUESTION} icon={WarningTriangleIcon} showCloseButton={false} />
      <AlertDialog {...QUESTION} cancelLabel="" textInputProps={{ label: "New name" }} />
      <AlertDialog title="Saved" message="You can close this now." />
    </Box>
  );
}
