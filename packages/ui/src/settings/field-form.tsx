import type { ReactNode } from "react";

interface FieldFormProps {
  /** The form's accessible name. */
  name?: string;
  /** Called by the submit button, and by Enter in the field while that button is enabled. */
  onSubmit?(): void;
  /** The field, and then its buttons. */
  children: ReactNode;
}

/** A text field with its buttons beside it, or under it where the pane is narrow. */
export function FieldForm({ name, onSubmit, children }: FieldFormProps) {
  return (
    <form
      noValidate
      aria-label={name}
      className="flex flex-wrap items-end gap-2 *:first:w-auto *:first:flex-1 *:first:basis-48"
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit?.();
      }}
    >
      {children}
    </form>
  );
}
