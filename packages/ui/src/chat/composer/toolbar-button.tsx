import { ActionButton, type ActionButtonProps } from "@kyr/core/buttons/action-button.tsx";
import type { ListOptionState } from "@kyr/core/lists/list-option.tsx";
import { ChevronDownIcon } from "@kyr/icons/icons-8.tsx";
import type { ReactNode } from "react";

interface ToolbarButtonProps extends Omit<ActionButtonProps, "label" | "className"> {
  /** Classes that colour the text; muted by default. */
  readonly tone?: string;
  /** What screen readers say in place of the children. */
  readonly spokenText?: string;
  readonly children: ReactNode;
}

const MUTED = "text-muted-foreground hover:text-foreground aria-expanded:text-foreground";

/** A small, quiet button of the composer. */
export function ToolbarButton({
  tone = MUTED,
  spokenText,
  children,
  ...props
}: ToolbarButtonProps) {
  return (
    <ActionButton
      {...props}
      variant="ghost"
      label={
        spokenText === undefined ? (
          children
        ) : (
          <>
            <span aria-hidden className="contents">
              {children}
            </span>
            <span className="sr-only">{spokenText}</span>
          </>
        )
      }
      className={`relative h-7 min-h-0 min-w-7 max-w-full gap-1.5 rounded-sm px-1.5 py-0 transition-colors enabled:hover:bg-foreground/5 disabled:opacity-50 aria-expanded:bg-foreground/5 ${tone}`}
    />
  );
}

/** Marks a toolbar button that opens a list of choices. */
export function PickerChevron() {
  return <ChevronDownIcon size={8} className="shrink-0 opacity-70" />;
}

/** The classes of a row in such a list, which is highlighted under the pointer or the focus. */
export function optionSurface({ isHovered, isFocusVisible, isDisabled }: ListOptionState): string {
  if (isDisabled) return "rounded-md opacity-50";
  if (isFocusVisible) return "rounded-md bg-foreground/6 ring-2 ring-ring ring-inset";
  return isHovered ? "rounded-md bg-foreground/6" : "rounded-md";
}
