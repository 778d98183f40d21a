/*
 * Shows the icon button in its variants, disabled and in its sizes, with one row component behind
 * the first two views.
 */
import { CloseIcon, SearchIcon } from "@kyr/icons/icons-24.tsx";
import { Box } from "../primitives/box.tsx";
import { ActionIconButton, type ActionIconButtonProps } from "./action-icon-button.tsx";

/**
 * The variant's name serves as the accessible name and, through `tooltip`, as the tooltip's text.
 * `variant` comes after the spread props, so they can't replace it.
 */
function EveryVariant(props: Partial<ActionIconButtonProps>) {
  return (
    <Box display="flex" flexWrap="wrap" alignItems="center" gap="lg">
      {(["primary", "secondary", "tertiary", "ghost", "toolbar", "popover"] as const).map(
        (variant) => (
          <ActionIconButton
            key={variant}
            icon={SearchIcon}
            aria-label={variant}
            tooltip
            {...props}
            variant={variant}
          />
        ),
      )}
    </Box>
  );
}

export function Variants() {
  return <EveryVariant />;
}

export function Disabled() {
  return <EveryVariant isDisabled />;
}

/**
 * Each name includes its size, so the five buttons can be told apart without seeing them.
 */
export function Sizes() {
  return (
    <Box display="flex" flexWrap="wrap" alignItems="center" gap="lg">
      {(["xxs", "xs", "sm", "md", "lg"] as const).map((size) => (
        <ActionIconButton key={size} icon={CloseIcon} aria-label={`Close ${size}`} size={size} />
      ))}
    </Box>
  );
}
