import { type RefObject, useLayoutEffect } from "react";

/** Keeps a text area as tall as its text, between the minimum and maximum heights of its style. */
export function useFitToText(ref: RefObject<HTMLTextAreaElement | null>, text: string): void {
  useLayoutEffect(() => {
    const field = ref.current;
    if (!field) return;
    field.style.height = "auto";
    // An empty field needs one line, and would otherwise be measured by its placeholder.
    if (text !== "") field.style.height = `${field.scrollHeight}px`;
  }, [ref, text]);
}

/** Focuses a text area with the caret behind its text. */
export function focusAtEnd(field: HTMLTextAreaElement | null): void {
  field?.focus();
  field?.setSelectionRange(field.value.length, field.value.length);
}
