/*
 * Renders a switch as a label around a visually hidden checkbox input and a drawn track. The
 * toggle state holds the value, the input takes focus and keys, and the resulting flags choose the
 * styles and data attributes. A press on the text or the track reaches the input because the label
 * wraps them all. The accessible name is assembled from ids when there is a description, so that
 * the description is announced separately.
 */
import { memo, type ReactNode, type Ref, useId, useRef } from "react";
import { mergeProps } from "react-aria/mergeProps";
import { useFocusRing } from "react-aria/useFocusRing";
import { useHover } from "react-aria/useHover";
import { type AriaSwitchProps, useSwitch } from "react-aria/useSwitch";
import { VisuallyHidden } from "react-aria/VisuallyHidden";
import { useToggleState } from "react-stately/useToggleState";
import { compactAttributes } from "../primitives/attributes.ts";
import { stateAttributes } from "../primitives/ui-state.ts";
import { joinClassNames } from "../styles/join-class-names.ts";
import type { RootProps } from "../utils/root-props.ts";
import {
  descriptionVariants,
  knobVariants,
  statusClass,
  statusLabelVariants,
  switchVariants,
  textClass,
  trackVariants,
} from "./switch-styles.css.ts";

/**
 * `children` is left out because the visible text comes in as `label`, which is handed to the
 * switch hook as its children.
 */
export interface SwitchProps extends RootProps, Omit<AriaSwitchProps, "children"> {
  readonly label?: ReactNode;
  /** Above the track, or in its row; "top" by default. */
  readonly labelPosition?: "top" | "start" | "end";
  readonly description?: ReactNode;
  /** A word for each state, shown beside the track. */
  readonly statusLabel?: { readonly on: ReactNode; readonly off: ReactNode };
  /**
   * Points to the wrapping label; the input has an internal ref of its own.
   */
  readonly ref?: Ref<HTMLLabelElement>;
}

/** An on/off control whose change takes effect immediately. */
export const Switch = memo(function Switch({
  label,
  labelPosition = "top",
  description,
  statusLabel,
  className,
  style,
  ref,
  "data-block-id": blockId,
  "data-block-class": blockClass,
  ...props
}: SwitchProps) {
  // The ids tie the name to the rendered text. With a description, a label "Share" and the status
  // "Off", the input is labelled by both ids and is called "Share Off"; without a status the
  // second id is dropped.
  const [labelId, statusId] = [useId(), useId()];
  // A name given by the caller wins, and then neither the label nor the status is added to it.
  const isNamed = Boolean(props["aria-label"] || props["aria-labelledby"]);
  // Otherwise the wrapping element would include the description in the switch's accessible name.
  const ownName = description && label && !isNamed && [labelId, statusLabel && statusId];
  const inputRef = useRef<HTMLInputElement>(null);
  // Created before the switch hook, which reads the value from it and reports changes to it.
  const state = useToggleState(props);
  const { labelProps, inputProps, descriptionProps, ...toggle } = useSwitch(
    {
      ...props,
      children: label,
      "aria-labelledby": ownName ? ownName.filter(Boolean).join(" ") : props["aria-labelledby"],
    },
    state,
    inputRef,
  );
  const { isSelected, isDisabled, isReadOnly } = toggle;
  // The focus handlers go on the input, since that is what receives focus, while the flags style
  // the track and mark the label.
  const { focusProps, isFocused, isFocusVisible } = useFocusRing();
  // Hover is tracked on the whole label, so pointing at the text counts too.
  const { hoverProps, isHovered } = useHover(props);
  const labelText = label && (
    <span id={labelId} className="PlinthUI-Switch-Label">
      {label}
    </span>
  );
  // Built once because it goes in one of two places: beside the status word, or directly in the
  // label.
  const track = <Track {...{ isSelected, isDisabled, isReadOnly, isFocusVisible }} />;
  return (
    <label
      {...mergeProps(labelProps, hoverProps)}
      {...stateAttributes({ ...toggle, isFocused, isFocusVisible, isHovered })}
      {...compactAttributes({ "data-readonly": isReadOnly })}
      ref={ref}
      className={joinClassNames(
        switchVariants({
          labelPosition,
          hasDescription: Boolean(description),
          isDisabled,
          isReadOnly,
        }),
        "PlinthUI-Switch",
        className,
      )}
      style={style}
      data-block-id={blockId}
      data-block-class={blockClass}
    >
      {description ? (
        <span className={textClass}>
          {labelText}
          <span
            {...descriptionProps}
            className={joinClassNames(
              descriptionVariants({ isDisabled }),
              "PlinthUI-Switch-Description",
            )}
          >
            {description}
          </span>
        </span>
      ) : (
        labelText
      )}
      <VisuallyHidden>
        <input {...mergeProps(inputProps, focusProps)} ref={inputRef} />
      </VisuallyHidden>
      {statusLabel ? (
        <span className={statusClass}>
          <span
            id={statusId}
            className={joinClassNames(
              statusLabelVariants({ isDisabled }),
              "PlinthUI-Switch-Status-Label",
            )}
          >
            {isSelected ? statusLabel.on : statusLabel.off}
          </span>
          {track}
        </span>
      ) : (
        track
      )}
    </label>
  );
});

interface TrackProps {
  readonly isSelected: boolean;
  readonly isDisabled: boolean;
  readonly isReadOnly: boolean;
  readonly isFocusVisible: boolean;
}

/**
 * Focus is split off because the ring is drawn around the track alone; the knob's styles have no
 * variant for it.
 */
function Track({ isFocusVisible, ...state }: TrackProps) {
  return (
    <span
      className={joinClassNames(
        trackVariants({ ...state, isFocusVisible }),
        "PlinthUI-Switch-Track",
      )}
    >
      <span
        data-testid="switch-knob"
        className={joinClassNames(knobVariants(state), "PlinthUI-Switch-Knob")}
      />
    </span>
  );
}
