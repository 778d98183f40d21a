import {
  type AriaAttributes,
  type AriaRole,
  type ElementType,
  type HTMLAttributes,
  type Ref,
  type RefObject,
  useContext,
  useMemo,
} from "react";
import { chain } from "react-aria/chain";
import { mergeProps } from "react-aria/mergeProps";
import { mergeRefs } from "react-aria/mergeRefs";
import { type AriaButtonProps, useButton } from "react-aria/useButton";
import { useFocusRing } from "react-aria/useFocusRing";
import { type HoverEvents, useHover } from "react-aria/useHover";
import { useObjectRef } from "react-aria/useObjectRef";
import { popoverTriggerContext } from "../overlays/popover-contexts.ts";
import type { UiState } from "../primitives/ui-state.ts";

type ButtonOptions = Omit<AriaButtonProps<ElementType>, keyof AriaAttributes | "children">;

export interface ActionButtonBehaviorProps extends ButtonOptions, AriaAttributes, HoverEvents {
  readonly role?: AriaRole;
  readonly ref?: Ref<HTMLElement>;
}

interface ActionButtonAria {
  /** The props for the root element. */
  readonly buttonProps: HTMLAttributes<HTMLElement>;
  readonly ref: RefObject<HTMLElement | null>;
  readonly isPressed: boolean;
  readonly isFocused: boolean;
  readonly isFocusVisible: boolean;
  readonly isHovered: boolean;
  /** Whether the button's overlay is open. */
  readonly isExpanded: boolean;
  /** The same states, for a `className` or `style` that is a function. */
  readonly uiStateOptions: UiState;
}

/** Lets an element be pressed, and open the popover whose trigger it is. */
export function useActionButton({
  ref: ownRef,
  ...ownProps
}: ActionButtonBehaviorProps): ActionButtonAria {
  const { isSelected: _, ref: triggerRef, ...triggerProps } = useContext(popoverTriggerContext);
  const ref = useObjectRef(useMemo(() => mergeRefs(ownRef, triggerRef), [ownRef, triggerRef]));
  const props = mergeProps(ownProps, triggerProps) as ActionButtonBehaviorProps;
  const { isDisabled = false } = props;
  const { buttonProps, isPressed } = useButton(props, ref);
  const { focusProps, ...focus } = useFocusRing();
  const { hoverProps, isHovered } = useHover(props);
  // A button that is disabled while it has the focus gets no blur event.
  const isFocused = focus.isFocused && !isDisabled;
  const isFocusVisible = focus.isFocusVisible && !isDisabled;
  const attributes: HTMLAttributes<HTMLElement> = mergeProps(
    buttonProps,
    furtherAttributes(props),
    focusProps,
    hoverProps,
    isComponent(props.elementType) ? { type: "button", disabled: isDisabled } : {},
  );
  return {
    // After "pointerdown" the library waits for a click, which a disabled button never gets. It would
    // still be waiting once the button is enabled, and ignore the first press.
    buttonProps: isDisabled ? { ...attributes, onPointerDown: undefined } : attributes,
    ref,
    isPressed,
    isFocused,
    isFocusVisible,
    isHovered,
    isExpanded: String(attributes["aria-expanded"]) === "true",
    uiStateOptions: { isHovered, isFocused, isPressed, isDisabled, isFocusVisible },
  };
}

interface ToggleState {
  readonly isSelected: boolean;
  toggle(): void;
}

/** The equivalent for a toggle button, which stays on until it is pressed again. */
export function useToggleActionButton(
  props: ActionButtonBehaviorProps,
  state: ToggleState,
): ActionButtonAria {
  const { isSelected } = state;
  const saysItself = props.role === "radio" || props.role === "checkbox";
  const { uiStateOptions, ...button } = useActionButton({
    ...props,
    "aria-pressed": saysItself ? undefined : isSelected,
    onPress: chain(() => state.toggle(), props.onPress),
  });
  return { ...button, uiStateOptions: { ...uiStateOptions, isSelected } };
}

function isComponent(elementType: ElementType = "button"): boolean {
  return typeof elementType !== "string";
}

/** The role and those aria attributes that the library's button leaves out. */
function furtherAttributes(props: ActionButtonBehaviorProps): HTMLAttributes<HTMLElement> {
  const attributes = Object.entries(props).filter(([name]) => name.startsWith("aria-"));
  return { ...Object.fromEntries(attributes), role: props.role };
}
