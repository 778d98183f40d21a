/*
 * Draws an icon button in two layers. The outer component works out the tooltip's text and wraps
 * the button only if there is a tooltip to show; the inner one merges the context, runs the
 * behaviour hook and renders the element. Both need the DOM node, so the outer layer creates an
 * object ref and passes it down. A variant that is only visual takes the same path and loses its
 * semantic attributes at the very end.
 */
import { ChevronDownIcon } from "@kyr/icons/icons-8.tsx";
import { type DragEventHandler, type ElementType, type HTMLAttributes, memo } from "react";
import { mergeProps } from "react-aria/mergeProps";
import { useObjectRef } from "react-aria/useObjectRef";
import { useContextProps } from "react-aria-components/slots";
import { stateAttributes } from "../primitives/ui-state.ts";
import { joinClassNames } from "../styles/join-class-names.ts";
import { Tooltip } from "../tooltip/tooltip.tsx";
import { useAccessibleNameText } from "../utils/accessible-name.ts";
import { resolveValue } from "../utils/resolve-value.ts";
import { warnOnce } from "../utils/warn-once.ts";
import { ActionButtonContext, type CommonButtonProps } from "./action-button-context.ts";
import { chevronVariants } from "./action-button-styles.css.ts";
import {
  type ActionIconButtonVariant,
  actionIconButtonVariants,
} from "./action-icon-button-styles.css.ts";
import { BUTTON_ICON_SIZES, type ButtonIcon } from "./button-icon.ts";
import { type ButtonTooltip, buttonTooltipProps } from "./button-tooltip-props.ts";
import { useActionButton } from "./use-action-button.ts";

export interface ActionIconButtonCoreProps extends CommonButtonProps {
  readonly icon: ButtonIcon;
  /** "md" by default. */
  readonly size?: "xxs" | "xs" | "sm" | "md" | "lg";
  /** "primary" by default. */
  readonly variant?: ActionIconButtonVariant;
  /** Removes the button from the tab order and from a toolbar's arrow-key navigation. */
  readonly isExcludedFromRovingFocus?: boolean;
  /**
   * Only looks like a button: for use inside another button, which carries the role and the name.
   */
  readonly UNSAFE_isVisuallyInteractiveOnly?: boolean;
  /**
   * Merged with the single drag props below, so handlers from both places run.
   */
  readonly dragProps?: HTMLAttributes<HTMLElement>;
  readonly draggable?: boolean;
  readonly onDragStart?: DragEventHandler<HTMLElement>;
  readonly onDrag?: DragEventHandler<HTMLElement>;
  readonly onDragEnd?: DragEventHandler<HTMLElement>;
}

export interface ActionIconButtonProps extends ActionIconButtonCoreProps {
  /** `true` shows the button's name; an object overrides the tooltip's props. */
  readonly tooltip?: ButtonTooltip;
}

/** A button with only an icon, named by `aria-label` or `aria-labelledby`. */
export const ActionIconButton = memo(function ActionIconButton({
  tooltip,
  ref,
  ...props
}: ActionIconButtonProps) {
  // Callers may pass a callback ref, an object ref or none. This gives an object in each case,
  // which the name lookup can read.
  const buttonRef = useObjectRef(ref);
  // The tooltip shows the text of the labelling elements, or else the button's own label.
  const labelText = useAccessibleNameText(
    { "aria-labelledby": tooltip ? props["aria-labelledby"] : undefined },
    buttonRef,
  );
  // An empty text from the labelling elements falls back to `aria-label`. With
  // `aria-labelledby="verb noun"` and spans reading "Close" and "canvas", the label is "Close
  // canvas".
  const { tooltipProps } = buttonTooltipProps({
    label: labelText || props["aria-label"],
    tooltip,
  });
  const button = <ActionIconButtonCore {...props} ref={buttonRef} />;
  return tooltipProps ? <Tooltip {...tooltipProps}>{button}</Tooltip> : button;
});

/**
 * Spread last, these override what the hook and the caller have set. React leaves out attributes
 * that are undefined, so the element around it remains the only one with a role and a name.
 */
const SEMANTIC_ATTRIBUTES = {
  tabIndex: undefined,
  role: undefined,
  "aria-label": undefined,
  "aria-labelledby": undefined,
  "aria-disabled": undefined,
};

/** The button without a tooltip. */
function ActionIconButtonCore({ ref, ...ownProps }: ActionIconButtonCoreProps) {
  const [merged, mergedRef] = useContextProps(ownProps, ref, ActionButtonContext);
  // `isVisualOnly` has to come before `elementType` in this pattern, because the default of the
  // latter reads it. An explicit `elementType` wins even for a visual button.
  const {
    icon: Icon,
    size = "md",
    variant = "primary",
    isExcludedFromRovingFocus = false,
    UNSAFE_isVisuallyInteractiveOnly: isVisualOnly = false,
    dragProps,
    draggable,
    onDragStart,
    onDrag,
    onDragEnd,
    className,
    style,
    slot: _,
    elementType = isVisualOnly ? "div" : "button",
    ...behavior
  } = merged;
  // Checked after the merge, so a name supplied by the context counts too.
  if (!isVisualOnly && !behavior["aria-label"] && !behavior["aria-labelledby"]) {
    warnOnce(
      "ActionIconButton:missingLabel",
      "An `ActionIconButton` requires an aria-label or aria-labelledby prop.",
    );
  }
  // `??` lets an explicit `false` through, which keeps the button in the tab order even if roving
  // focus skips it. With `||` that `false` would be lost.
  const { buttonProps, isExpanded, ...button } = useActionButton({
    ...behavior,
    elementType,
    excludeFromTabOrder: behavior.excludeFromTabOrder ?? isExcludedFromRovingFocus,
    ref: mergedRef,
  });
  const { isHovered, isFocusVisible, isDisabled } = button.uiStateOptions;
  // JSX treats a lower-case name as a literal tag, so the element type needs a capitalised one.
  const Root: ElementType = elementType;
  // `mergeProps` chains event handlers, where a plain spread would let a later `onDragStart`
  // replace an earlier one. An undefined `draggable` doesn't erase the one in `dragProps`. The
  // focus mark becomes undefined when it is false, so the attribute is absent and never reads
  // "false". Being pressed and having an open overlay are joined into the single `isActive` style.
  return (
    <Root
      {...mergeProps(buttonProps, dragProps, { draggable, onDragStart, onDrag, onDragEnd })}
      {...stateAttributes(button.uiStateOptions)}
      data-plu-avoid-focus={isExcludedFromRovingFocus || undefined}
      ref={button.ref}
      className={joinClassNames(
        actionIconButtonVariants({
          variant,
          size,
          isHovered,
          isFocusVisible,
          isDisabled,
          isActive: button.isPressed || isExpanded,
        }),
        "PlinthUI-ActionIconButton",
        resolveValue(className, button.uiStateOptions),
      )}
      style={resolveValue(style, button.uiStateOptions)}
      {...(isVisualOnly && SEMANTIC_ATTRIBUTES)}
    >
      <Icon size={BUTTON_ICON_SIZES[size]} role="presentation" />
      {variant === "popover" && (
        <ChevronDownIcon size={8} className={chevronVariants({ isExpanded })} />
      )}
    </Root>
  );
}
