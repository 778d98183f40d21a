/*
 * Shows the text button in its variants, disabled, in its sizes and as the trigger of a popover.
 * The first two views share one row component and differ only in the props they hand to it.
 */
import { ChevronDownIcon, PlusIcon } from "@kyr/icons/icons-24.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../popover/popover.tsx";
import { Box } from "../primitives/box.tsx";
import { ActionButton, type ActionButtonProps } from "./action-button.tsx";

/**
 * Written out by hand, so a new variant appears in the gallery only once it is added here. `as
 * const` lets each name be checked against the button's `variant` type.
 */
const VARIANTS = [
  "primary",
  "secondary",
  "tertiary",
  "ghost",
  "popover",
  "toolbar",
  "success",
  "success-secondary",
  "success-tertiary",
  "warning",
  "warning-secondary",
  "warning-tertiary",
  "error",
  "error-secondary",
  "error-tertiary",
] as const;

/**
 * The given props can replace the label and the icon, but not the variant, which comes after them.
 */
function EveryVariant(props: ActionButtonProps) {
  return (
    <Box display="flex" flexWrap="wrap" gap="lg">
      {VARIANTS.map((variant) => (
        <ActionButton
          key={variant}
          label={variant}
          iconStart={PlusIcon}
          {...props}
          variant={variant}
        />
      ))}
    </Box>
  );
}

export function Variants() {
  return <EveryVariant />;
}

export function Disabled() {
  return <EveryVariant isDisabled />;
}

export function Sizes() {
  return (
    <Box display="flex" flexWrap="wrap" alignItems="center" gap="lg">
      {(["sm", "md", "lg"] as const).map((size) => (
        <ActionButton
          key={size}
          size={size}
          label="New task"
          iconStart={PlusIcon}
          iconEnd={ChevronDownIcon}
        />
      ))}
    </Box>
  );
}

/**
 * The `tabIndex` of -1 lets code focus the dialog without making it a tab stop.
 */
export function OpensPopover() {
  return (
    <Popover type="dialog">
      <PopoverTrigger>
        <ActionButton variant="popover" label="Model" />
      </PopoverTrigger>
      <PopoverContent>
        <Box role="dialog" aria-label="Model" tabIndex={-1} padding="xl">
          A model for this task
        </Box>
      </PopoverContent>
    </Popover>
  );
}
