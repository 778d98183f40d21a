import type { CSSProperties } from "react";
import { compactAttributes } from "./attributes.ts";

/** The state of a control. Its `className` and `style` may be functions of it. */
export interface UiState {
  readonly isHovered: boolean;
  readonly isFocused: boolean;
  readonly isPressed: boolean;
  readonly isDisabled: boolean;
  readonly isFocusVisible: boolean;
  /** Only of controls that can be switched on, such as a toggle button. */
  readonly isSelected?: boolean;
}

/** A value, or a function that computes it from the control's state. */
type ByUiState<Value> = Value | ((state: UiState) => Value);

export interface UiStateStyling {
  readonly className?: ByUiState<string | undefined>;
  readonly style?: ByUiState<CSSProperties | undefined>;
}

/** The data attributes that expose each state to pages and tests while it holds. */
export function stateAttributes(state: Partial<UiState>) {
  return compactAttributes({
    "data-hovered": state.isHovered,
    "data-pressed": state.isPressed,
    "data-focused": state.isFocused,
    "data-focus-visible": state.isFocusVisible,
    "data-disabled": state.isDisabled,
    "data-selected": state.isSelected,
  });
}
