/*
 * Draws a text button from three sources: its own props merged with those of the surrounding
 * context, the behaviour hook, and the variant styles. The merge comes first, because a context
 * may supply handlers or a name that the hook has to see. The interaction state that the hook
 * returns then drives the data attributes, the class names, the icons' colour and any `className`
 * or `style` given as a function.
 */
import { ChevronDownIcon } from "@kyr/icons/icons-8.tsx";
import { type ElementType, memo, type ReactNode } from "react";
import { useContextProps } from "react-aria-components/slots";
import { stateAttributes } from "../primitives/ui-state.ts";
import { joinClassNames } from "../styles/join-class-names.ts";
import { resolveValue } from "../utils/resolve-value.ts";
import { ActionButtonContext, type CommonButtonProps } from "./action-button-context.ts";
import {
  type ActionButtonVariant,
  actionButtonIconVariants,
  actionButtonVariants,
  chevronVariants,
} from "./action-button-styles.css.ts";
import { BUTTON_ICON_SIZES, type ButtonIcon } from "./button-icon.ts";
import { useActionButton } from "./use-action-button.ts";

export interface ActionButtonProps extends CommonButtonProps {
  readonly label?: ReactNode;
  readonly iconStart?: ButtonIcon;
  readonly iconEnd?: ButtonIcon;
  /** "primary" by default. */
  readonly variant?: ActionButtonVariant;
  /** "sm" by default. */
  readonly size?: "sm" | "md" | "lg";
}

/** A button with a text label. */
export const ActionButton = memo(function ActionButton({ ref, ...ownProps }: ActionButtonProps) {
  const [merged, mergedRef] = useContextProps(ownProps, ref, ActionButtonContext);
  // What only concerns the looks is taken out, and the rest goes to the hook. `slot` has done its
  // work in the merge and is dropped.
  const {
    label,
    iconStart: IconStart,
    iconEnd: IconEnd,
    variant = "primary",
    size = "sm",
    className,
    style,
    slot: _,
    ...behavior
  } = merged;
  // The merged ref goes through the hook, and the ref that comes back is the one to put on the
  // element.
  const button = useActionButton({ ...behavior, ref: mergedRef });
  const { buttonProps, isPressed, isExpanded, uiStateOptions } = button;
  const { isHovered, isFocusVisible, isDisabled } = uiStateOptions;
  // Hover and visible focus both count as highlighted, and the start and end icons share the
  // result.
  const icon = {
    size: BUTTON_ICON_SIZES[size],
    className: actionButtonIconVariants({
      variant,
      isDisabled,
      isHighlighted: isHovered || isFocusVisible,
    }),
  };
  // `elementType` also stays in `behavior`, so the hook knows which element it is serving.
  const Root: ElementType = behavior.elementType ?? "button";
  return (
    <Root
      {...buttonProps}
      {...stateAttributes(uiStateOptions)}
      ref={button.ref}
      className={joinClassNames(
        actionButtonVariants({
          variant,
          size,
          isHovered,
          isFocusVisible,
          isDisabled,
          isPressed,
          isExpanded,
        }),
        "PlinthUI-ActionButton",
        resolveValue(className, uiStateOptions),
      )}
      style={resolveValue(style, uiStateOptions)}
    >
      {IconStart && <IconStart {...icon} />}
      {label}
      {IconEnd && <IconEnd {...icon} />}
      {variant === "popover" && (
        <ChevronDownIcon size={8} className={chevronVariants({ isExpanded })} />
      )}
    </Root>
  );
});
