import { resolveOptionWithDefaults } from "../primitives/attributes.ts";
import type { TooltipProps } from "../tooltip/tooltip.tsx";

type TooltipOptions = Omit<TooltipProps, "children">;

/**
 * A button's tooltip: `true` shows the button's own label, an object overrides the tooltip's props.
 */
export type ButtonTooltip = boolean | TooltipOptions;

interface ButtonTooltipOptions extends TooltipOptions {
  /** The button's accessible name. */
  readonly label?: string;
  readonly tooltip?: ButtonTooltip;
}

/** The props of the tooltip around a button, or none for a button without a tooltip. */
export function buttonTooltipProps({ label, tooltip = false, ...other }: ButtonTooltipOptions): {
  readonly tooltipProps?: TooltipOptions;
} {
  const defaults: TooltipOptions = {
    size: "sm",
    variant: "inverse",
    text: label,
    includeArrow: false,
    placement: "bottom start",
    offset: 4,
    ...other,
  };
  const tooltipProps = resolveOptionWithDefaults<TooltipOptions>(tooltip, defaults);
  return tooltipProps ? { tooltipProps } : {};
}
