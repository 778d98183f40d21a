import type { HTMLAttributes, LabelHTMLAttributes, ReactNode, Ref } from "react";
import { mergeProps } from "react-aria/mergeProps";
import { useHover } from "react-aria/useHover";
import { disabledFieldClass } from "../primitives/shared-styles.css.ts";
import { joinClassNames } from "../styles/join-class-names.ts";
import type { RootProps } from "../utils/root-props.ts";
import { type LabelPosition, type ValidationState, validationIconFor } from "./field-message.tsx";
import {
  textFieldFrameVariants,
  textFieldGripClass,
  textFieldIconVariants,
  textFieldLabelClass,
  textFieldLabelRowVariants,
  textFieldRootVariants,
} from "./text-field-styles.css.ts";

/** How a field looks and what stands around its input. */
export interface FieldLook extends RootProps {
  readonly label?: ReactNode;
  /** Above the field, or before it in the same row; "top" by default. */
  readonly labelPosition?: LabelPosition;
  readonly validationState?: ValidationState;
  /** Gives the field the look of an error, whatever its validation state. */
  readonly isInvalid?: boolean;
  readonly isDisabled?: boolean;
  readonly isReadOnly?: boolean;
  /** "ghost" has no border until it is pointed at; "primary" by default. */
  readonly variant?: "primary" | "ghost";
  readonly isMultiLine?: boolean;
  readonly ref?: Ref<HTMLDivElement>;
}

export interface SharedInputProps extends FieldLook {
  readonly labelProps?: LabelHTMLAttributes<HTMLLabelElement>;
  /** The one message of the field, ready to show. */
  readonly message?: ReactNode;
  readonly isFocused?: boolean;
  /** The element that takes the text. */
  readonly children: ReactNode;
  readonly fieldProps?: HTMLAttributes<HTMLDivElement>;
  readonly wrapperRef?: Ref<HTMLDivElement>;
  readonly wrapperClassName?: string;
}

/** What all fields have around their input: a label, a frame and a message. */
export function SharedInput({
  label,
  labelProps,
  labelPosition = "top",
  message,
  isDisabled = false,
  className,
  style,
  ref,
  ...props
}: SharedInputProps) {
  const isLabelAtStart = labelPosition === "start";
  const hasMessage = Boolean(message);
  return (
    <div
      ref={ref}
      className={joinClassNames(textFieldRootVariants({ labelPosition }), className)}
      style={style}
      data-block-id={props["data-block-id"]}
      data-block-class={props["data-block-class"]}
    >
      {(label || (isLabelAtStart && hasMessage)) && (
        <div className={textFieldLabelRowVariants({ labelPosition, hasMessage })}>
          {label && (
            <label {...labelProps} htmlFor={labelProps?.htmlFor} className={textFieldLabelClass}>
              {label}
            </label>
          )}
          {isLabelAtStart && message}
        </div>
      )}
      <div className={joinClassNames(isDisabled && disabledFieldClass)}>
        <Frame {...props} isDisabled={isDisabled} />
        {!isLabelAtStart && message}
      </div>
    </div>
  );
}

function Frame({
  validationState: givenState = "valid",
  isInvalid = false,
  isFocused = false,
  isDisabled = false,
  isReadOnly = false,
  variant = "primary",
  isMultiLine = false,
  children,
  fieldProps = {},
  wrapperRef,
  wrapperClassName,
}: SharedInputProps) {
  const { hoverProps, isHovered } = useHover({ isDisabled });
  const validationState = isInvalid ? "error" : givenState;
  const ValidationIcon = validationIconFor(validationState, isReadOnly);
  return (
    <div
      {...mergeProps(hoverProps, fieldProps)}
      ref={wrapperRef}
      className={joinClassNames(
        textFieldFrameVariants({
          validationState,
          isHovered,
          isFocused,
          isDisabled,
          variant,
          isReadOnly,
          isMultiLine,
        }),
        wrapperClassName,
      )}
    >
      {children}
      {ValidationIcon && (
        <ValidationIcon
          size={16}
          className={textFieldIconVariants({ validationState, isReadOnly, isMultiLine })}
        />
      )}
      {isMultiLine && !isReadOnly && !isDisabled && <TextInputResizeGrip />}
    </div>
  );
}

/** Shows where the frame can be resized. The browser's own handle lies under it. */
function TextInputResizeGrip() {
  return (
    <span aria-hidden="true" data-testid="textinput-resize-grip" className={textFieldGripClass}>
      <svg width={6} height={6} viewBox="0 0 6 6" fill="currentColor" aria-hidden="true">
        <path d="M.25 5.05L5.05 .25A.5 .5 0 0 1 5.75 .95L.95 5.75A.5 .5 0 0 1 .25 5.05z" />
        <path d="M3.25 5.05L5.05 3.25A.5 .5 0 0 1 5.75 3.95L3.95 5.75A.5 .5 0 0 1 3.25 5.05z" />
      </svg>
    </span>
  );
}
