/*
 * Joins the behaviour of react-aria's text field with the frame, label and message drawn by
 * `SharedInput`. The caller's validation state goes into the hook, and the errors that the hook
 * reports come back out, so the state shown is settled after the hook has run. From the
 * description, error and warning one message is chosen, which is both drawn and tied to the input
 * through `aria-describedby`.
 */
import {
  type CSSProperties,
  type ElementType,
  memo,
  type ReactNode,
  type Ref,
  type RefObject,
  useId,
} from "react";
import { mergeProps } from "react-aria/mergeProps";
import { useFocusRing } from "react-aria/useFocusRing";
import { useObjectRef } from "react-aria/useObjectRef";
import { type AriaTextFieldOptions, useTextField } from "react-aria/useTextField";
import { compactAttributes } from "../primitives/attributes.ts";
import { selectFieldMessage, shownDescription } from "../primitives/field-message.ts";
import { stateAttributes } from "../primitives/ui-state.ts";
import { joinClassNames } from "../styles/join-class-names.ts";
import { FieldMessage } from "./field-message.tsx";
import { type FieldLook, SharedInput } from "./shared-input.tsx";
import { textFieldInputVariants } from "./text-field-styles.css.ts";

type InputElement = HTMLInputElement | HTMLTextAreaElement;

/**
 * Where both have a prop, `FieldLook` decides its type. `inputElementType` is left out because
 * `isMultiLine` determines the element.
 */
export interface TextInputProps
  extends Omit<
      AriaTextFieldOptions<"input">,
      keyof FieldLook | "description" | "errorMessage" | "inputElementType"
    >,
    FieldLook {
  /** Shown while there is neither an error nor a warning. */
  readonly description?: ReactNode;
  readonly errorMessage?: ReactNode;
  /** Shown while there is no error. */
  readonly warningMessage?: ReactNode;
  /** The height of a multi-line field, in lines. */
  readonly rows?: number;
  /**
   * Refers to the input or text area, whereas `ref` goes to `SharedInput`.
   */
  readonly inputRef?: Ref<InputElement>;
  readonly inputClassName?: string;
  readonly inputStyle?: CSSProperties;
}

/** A field for text, on one line or on several. */
export const TextInput = memo(function TextInput({
  inputRef,
  inputClassName,
  inputStyle,
  rows,
  className,
  style,
  ref,
  variant,
  labelPosition = "top",
  isMultiLine = false,
  "data-block-id": blockId,
  "data-block-class": blockClass,
  warningMessage,
  ...props
}: TextInputProps) {
  const { isDisabled = false, isReadOnly = false, description } = props;
  // The caller's ref may be a function or an object; the hook needs an object whose `current` it
  // can read.
  const elementRef = useObjectRef(inputRef);
  // The cast to "input" concerns the types alone: a multi-line field still passes "textarea" at
  // run time. `warningMessage` was taken out of `props` above and has to be added again to decide
  // on the description.
  const field = useTextField(
    {
      ...props,
      inputElementType: (isMultiLine ? "textarea" : "input") as "input",
      description: shownDescription({ ...props, warningMessage }),
      validationState: behaviorStateOf(props),
    },
    elementRef as RefObject<HTMLInputElement | null>,
  );
  const { focusProps, isFocused, isFocusVisible } = useFocusRing({ isTextInput: true });
  // The caller's message comes before the hook's errors, which are joined into one line: "A" and
  // "B" become "A B". With `||`, an empty message counts as none, and no errors give "", which is
  // no error below.
  const errorMessage = props.errorMessage || field.validationErrors.join(" ");
  // A message makes the state "error" even if the caller says "valid" or "warning".
  const validationState = errorMessage ? "error" : props.validationState;
  const messages = { description, errorMessage, warningMessage };
  const shownMessage = selectFieldMessage(messages);
  const warningId = useId();
  // The hook knows nothing of warnings, so the id of a shown warning is added to its own ids by
  // hand.
  const describedBy = [field.inputProps["aria-describedby"]];
  if (shownMessage === "warningMessage") describedBy.push(warningId);
  const Input: ElementType = isMultiLine ? "textarea" : "input";
  return (
    <SharedInput
      ref={ref}
      className={joinClassNames("PlinthUI-TextInput", className)}
      style={style}
      data-block-id={blockId}
      data-block-class={blockClass}
      label={props.label}
      labelProps={field.labelProps}
      labelPosition={labelPosition}
      variant={variant}
      validationState={validationState}
      isInvalid={props.isInvalid}
      isFocused={isFocused}
      isDisabled={isDisabled}
      isReadOnly={isReadOnly}
      isMultiLine={isMultiLine}
      message={
        shownMessage && (
          <FieldMessage
            {...messages}
            descriptionProps={field.descriptionProps}
            errorMessageProps={field.errorMessageProps}
            warningMessageProps={{ id: warningId }}
            labelPosition={labelPosition}
            isDisabled={isDisabled}
          />
        )
      }
    >
      <Input
        {...mergeProps(field.inputProps, focusProps)}
        {...stateAttributes({ isDisabled, isFocused, isFocusVisible })}
        {...compactAttributes({
          "data-readonly": isReadOnly,
          "data-validation-state": validationState,
        })}
        aria-describedby={describedBy.filter(Boolean).join(" ") || undefined}
        ref={elementRef as Ref<never>}
        rows={isMultiLine ? rows : undefined}
        className={joinClassNames(
          textFieldInputVariants({ isDisabled, labelPosition, isMultiLine }),
          "PlinthUI-TextInput-Input",
          inputClassName,
        )}
        style={inputStyle}
      />
    </SharedInput>
  );
});

/** The validation state as the field's hook takes it, which has no warnings. */
function behaviorStateOf({ validationState, errorMessage }: TextInputProps) {
  // An error message is enough to make the field invalid. A warning falls through to undefined.
  if (validationState === "error" || errorMessage) return "invalid";
  return validationState === "valid" ? "valid" : undefined;
}
