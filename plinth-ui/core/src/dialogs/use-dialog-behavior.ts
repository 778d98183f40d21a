import { type RefObject, useEffect } from "react";
import { type AriaDialogProps, useDialog } from "react-aria/useDialog";
import { focusSafely } from "../utils/widget-internals.ts";

/**
 * Names a dialog and gives it the focus when it appears, unless something in it has it.
 *
 * The widget library would give it the focus once more half a second later if the page has no active
 * element by then, which is so while the person types outside the page's frame. That is for VoiceOver on
 * iOS alone, so the library is told to leave the focus to this hook.
 */
export function useDialogBehavior(props: AriaDialogProps, ref: RefObject<HTMLElement | null>) {
  const { isEntering = false } = props;
  useEffect(() => {
    const dialog = ref.current;
    if (!isEntering && dialog && !dialog.contains(document.activeElement)) focusSafely(dialog);
  }, [ref, isEntering]);
  return useDialog({ ...props, isEntering: true }, ref);
}
