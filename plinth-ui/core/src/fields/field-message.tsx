/*
 * Chooses what a field shows about its state: one message out of three, and an icon. The message
 * is picked by the name of its prop, and that name also leads to the attributes for its element,
 * so text and attributes stay paired.
 */
import {
  ExclamationCircleIcon,
  PencilSlashIcon,
  WarningTriangleIcon,
} from "@kyr/icons/icons-16.tsx";
import type { HTMLAttributes, ReactNode } from "react";
import { selectFieldMessage } from "../primitives/field-message.ts";
import { fieldMessageVariants } from "./text-field-styles.css.ts";

export type ValidationState = "valid" | "error" | "warning";
export type LabelPosition = "top" | "start";

/**
 * Each message needs a partner with the same name plus "Props", since the component builds that
 * key from the chosen name.
 */
export interface FieldMessageProps {
  readonly description?: ReactNode;
  readonly errorMessage?: ReactNode;
  readonly warningMessage?: ReactNode;
  readonly descriptionProps?: HTMLAttributes<HTMLElement>;
  readonly errorMessageProps?: HTMLAttributes<HTMLElement>;
  readonly warningMessageProps?: HTMLAttributes<HTMLElement>;
  readonly labelPosition?: LabelPosition;
  readonly isDisabled?: boolean;
}

/** Shows a field's most urgent message: its error, warning or description. */
export function FieldMessage({
  labelPosition = "top",
  isDisabled = false,
  ...messages
}: FieldMessageProps) {
  const shown = selectFieldMessage(messages);
  // With nothing to show there is no element at all, so no empty box takes up space.
  if (!shown) return null;
  return (
    <div
      {...messages[`${shown}Props`]}
      aria-disabled={isDisabled}
      className={fieldMessageVariants({ labelPosition, hasError: shown === "errorMessage" })}
    >
      {messages[shown]}
    </div>
  );
}

/** The icon for a field's state. Read-only takes precedence over error and warning. */
export function validationIconFor(validationState: ValidationState, isReadOnly: boolean) {
  // A valid field that can be edited gets undefined, so callers must check before rendering the
  // icon.
  if (isReadOnly) return PencilSlashIcon;
  return { valid: undefined, error: ExclamationCircleIcon, warning: WarningTriangleIcon }[
    validationState
  ];
}
