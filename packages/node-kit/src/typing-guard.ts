/**
 * Guards a dialog that can appear while the person types, so that no key that was meant for the text
 * answers it. The dialog itself takes the focus. Enter answers once the person has turned to a button
 * with Tab, and whoever types on has turned away from it again.
 *
 * Also injected into pages as source text: it must not refer to anything outside itself.
 */
export function guardFromTyping(dialog: HTMLElement | null): void {
  if (!dialog) return;
  dialog.tabIndex = -1;
  dialog.focus();
  dialog.addEventListener(
    "keydown",
    (event) => {
      if (event.key.length > 1 || event.ctrlKey || event.metaKey) return;
      event.preventDefault();
      event.stopPropagation();
      dialog.focus();
    },
    { capture: true },
  );
}
