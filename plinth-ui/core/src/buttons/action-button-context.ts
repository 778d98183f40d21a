import { createContext } from "react";
import type { ContextValue } from "react-aria-components/slots";
import type { UiStateStyling } from "../primitives/ui-state.ts";
import type { BlockProps } from "../utils/root-props.ts";
import type { ActionButtonBehaviorProps } from "./use-action-button.ts";

/** The props shared by text buttons and icon buttons. */
export interface CommonButtonProps extends ActionButtonBehaviorProps, UiStateStyling, BlockProps {
  /** Picks one of the named entries of the context around the button. */
  readonly slot?: string | null;
}

/** Props that a component hands to the buttons inside it. A button's own props win over them. */
export const ActionButtonContext = createContext<ContextValue<CommonButtonProps, HTMLElement>>({});
