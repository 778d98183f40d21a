/*
 * Renders a button that is either on or off and reports each change. The selection lives in a
 * toggle state, which `useToggleActionButton` flips on a press while it gathers the element's
 * props and interaction flags. Those flags then choose the styles, become state attributes, and
 * are handed to `className` and `style` when these are functions.
 */
import { type ElementType, memo, type ReactNode } from "react";
import { useToggleState } from "react-stately/useToggleState";
import { stateAttributes, type UiStateStyling } from "../primitives/ui-state.ts";
import { joinClassNames } from "../styles/join-class-names.ts";
import { resolveValue } from "../utils/resolve-value.ts";
import type { BlockProps } from "../utils/root-props.ts";
import { BUTTON_ICON_SIZES, type ButtonIcon } from "./button-icon.ts";
import { toggleButtonIconVariants, toggleButtonVariants } from "./toggle-button-styles.css.ts";
import { type ActionButtonBehaviorProps, useToggleActionButton } from "./use-action-button.ts";

export interface ToggleButtonProps extends ActionButtonBehaviorProps, UiStateStyling, BlockProps {
  readonly label?: ReactNode;
  readonly iconStart?: ButtonIcon;
  /** "md" by default. */
  readonly size?: "sm" | "md" | "lg";
  /** "toolbar" by default. */
  readonly variant?: "toolbar" | "primary";
  /**
   * Given, it fixes the selection: a press then only calls `onChange`, and the look follows once
   * the new value is passed back.
   */
  readonly isSelected?: boolean;
  readonly defaultSelected?: boolean;
  readonly onChange?: (isSelected: boolean) => void;
}

/** A button that stays pressed until it is pressed again. */
export const ToggleButton = memo(function ToggleButton({
  label,
  iconStart: Icon,
  size = "md",
  variant = "toolbar",
  isSelected: givenSelection,
  defaultSelected,
  onChange,
  className,
  style,
  ...behavior
}: ToggleButtonProps) {
  const state = useToggleState({ isSelected: givenSelection, defaultSelected, onChange });
  const { buttonProps, ref, uiStateOptions } = useToggleActionButton(behavior, state);
  // Taken from the state because the prop is undefined while the button keeps its own selection.
  const { isSelected } = state;
  const { isHovered, isPressed, isFocusVisible, isDisabled } = uiStateOptions;
  // `elementType` is read here but left in `behavior`, since the hook needs it too, to tell a
  // component from a plain tag.
  const Root: ElementType = behavior.elementType ?? "button";
  return (
    <Root
      {...buttonProps}
      {...stateAttributes(uiStateOptions)}
      ref={ref}
      className={joinClassNames(
        toggleButtonVariants({
          variant,
          size,
          isSelected,
          isHighlighted: isHovered || isPressed,
          isFocusVisible,
          isDisabled,
        }),
        "PlinthUI-ToggleButton",
        resolveValue(className, uiStateOptions),
      )}
      style={resolveValue(style, uiStateOptions)}
    >
      {Icon && (
        <Icon
          size={BUTTON_ICON_SIZES[size]}
          className={toggleButtonIconVariants({ isSelected, isDisabled })}
        />
      )}
      {label}
    </Root>
  );
});
