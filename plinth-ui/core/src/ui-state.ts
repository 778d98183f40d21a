import type { CSSProperties } from "react";

/** What a control is going through. Its `className` and `style` may be functions of it. */
export interface UiState {
  readonly isHovered: boolean;
  readonly isFocused: boolean;
  readonly isPressed: boolean;
  readonly isDisabled: boolean;
  readonly isFocusVisible: boolean;
  /** Only of controls that can be switched on, such as a toggle button. */
  readonly isSelected?: boolean;
}

/** A value, or how it follows from the control's state. */
export type ByUiState<Value> = Value | ((state: UiState) => Value);

export interface UiStateStyling {
  readonly className?: ByUiState<string | undefined>;
  readonly style?: ByUiState<CSSProperties | undefined>;
}

export function resolveByUiState<Value>(value: ByUiState<Value>, state: UiState): Value {
  return typeof value === "function" ? (value as (state: UiState) => Value)(state) : value;
}
