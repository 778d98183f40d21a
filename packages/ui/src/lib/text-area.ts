import { changeBetween } from "@kyr/desktop-protocol/typed-words.ts";

/** Focuses a text area with the caret behind its text. */
export function focusAtEnd(field: HTMLTextAreaElement | null): void {
  field?.focus();
  field?.setSelectionRange(field.value.length, field.value.length);
}

/**
 * Shows a text that was changed elsewhere, with the caret between the same characters as before. In a field
 * that was empty it stands behind the text, where the person goes on writing.
 */
export function adoptText(field: HTMLTextAreaElement, text: string): void {
  const { value, selectionStart, selectionEnd } = field;
  if (value === text) return;
  const { at, removed, inserted } = changeBetween(value, text);
  const moved = (place: number) =>
    value !== "" && place <= at ? place : Math.max(at, place - removed + inserted.length);
  field.value = text;
  field.setSelectionRange(moved(selectionStart), moved(selectionEnd));
}
