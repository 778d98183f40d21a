/*
 * Draws toggle buttons for viewing, six per example: three sizes, each unselected and selected.
 */
import { PencilIcon } from "@kyr/icons/icons-24.tsx";
import { Box } from "../primitives/box.tsx";
import { ToggleButton, type ToggleButtonProps } from "./toggle-button.tsx";

/**
 * The selection is only a default, so enabled buttons can be toggled in place. `props` is spread
 * last, so an example can override whatever is set here.
 */
function EverySize(props: ToggleButtonProps) {
  return (
    <Box display="flex" flexWrap="wrap" alignItems="center" gap="lg">
      {(["sm", "md", "lg"] as const).flatMap((size) =>
        [false, true].map((isSelected) => (
          <ToggleButton
            key={`${size} ${isSelected}`}
            size={size}
            defaultSelected={isSelected}
            label="Edit"
            iconStart={PencilIcon}
            {...props}
          />
        )),
      )}
    </Box>
  );
}

export function Toolbar() {
  return <EverySize />;
}

export function Primary() {
  return <EverySize variant="primary" />;
}

export function Disabled() {
  return <EverySize variant="primary" isDisabled />;
}
