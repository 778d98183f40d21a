/*
 * Builds a small modal question from a header, an optional message, an optional text field and a
 * row of actions. The component spreads its props over these parts and holds no open or closed
 * state; each button just calls the callback it was given. Ids generated for the title and the
 * message tie them to the dialog, so that it is named and described by its own content unless the
 * caller's aria attributes say otherwise.
 */
import type { IconProps } from "@kyr/icons/drawing.tsx";
import { CloseIcon } from "@kyr/icons/icons-20.tsx";
import { type ComponentType, memo, type ReactNode, useId } from "react";
import { ActionButton } from "../buttons/action-button.tsx";
import { ActionIconButton } from "../buttons/action-icon-button.tsx";
import { TextInput, type TextInputProps } from "../fields/text-input.tsx";
import { declareMessages } from "../messages/message-ids.ts";
import { useMessageFormatter } from "../messages/messages.tsx";
import { Box } from "../primitives/box.tsx";
import { Separator } from "../primitives/separator.tsx";
import { Text } from "../primitives/text.tsx";
import { joinClassNames } from "../styles/join-class-names.ts";
import { actionClass, rowClass } from "./alert-dialog-styles.css.ts";
import { Dialog, type DialogProps } from "./dialog.tsx";

interface HeaderProps {
  readonly title?: ReactNode;
  /** Shown above the title. */
  readonly icon?: ComponentType<IconProps>;
  readonly iconColor?: string;
  readonly showCloseButton?: boolean;
  /**
   * Called by the close button only. With neither this nor `onCancel`, the button is still shown
   * but calls nothing.
   */
  readonly onClose?: () => void;
  /**
   * The accessible name of the close button, which shows just an icon. Falls back to the "Close"
   * message.
   */
  readonly closeLabel?: string;
  readonly closeButtonClassName?: string;
}

interface ActionsProps {
  /** Without a label there is no such button. */
  readonly primaryActionLabel?: ReactNode;
  readonly onPrimaryAction?: () => void;
  readonly isPrimaryActionDisabled?: boolean;
  readonly primaryActionClassName?: string;
  readonly cancelLabel?: ReactNode;
  /** Called by the close button too, unless that has an `onClose` of its own. */
  readonly onCancel?: () => void;
  readonly cancelClassName?: string;
  /** The button that has the focus when the dialog appears. */
  readonly autoFocusButton?: "primary" | "cancel";
  readonly buttonsClassName?: string;
}

/**
 * `role`, `size` and `variant` are left out because the component fixes them, and `title` because
 * here it is any node, drawn in the header.
 */
export interface AlertDialogProps
  extends HeaderProps,
    ActionsProps,
    Omit<DialogProps, "title" | "role" | "size" | "variant" | "children" | keyof ActionsProps> {
  readonly message?: ReactNode;
  readonly contentClassName?: string;
  /** Shows a text field below the message. */
  readonly textInputProps?: TextInputProps;
}

const messages = declareMessages("alertDialog", { close: "Close" });

/** Asks for a decision. It never closes by itself: its owner closes it in the callbacks. */
export const AlertDialog = memo(function AlertDialog({
  title,
  icon,
  iconColor,
  showCloseButton = true,
  onClose,
  closeLabel,
  closeButtonClassName,
  message,
  contentClassName,
  textInputProps,
  primaryActionLabel,
  onPrimaryAction,
  isPrimaryActionDisabled,
  primaryActionClassName,
  cancelLabel,
  onCancel,
  cancelClassName,
  autoFocusButton,
  buttonsClassName,
  className,
  ...dialogProps
}: AlertDialogProps) {
  // Both ids are generated on every render, whether or not there is a title or message, because
  // hooks may not be called conditionally.
  const [titleId, messageId] = [useId(), useId()];
  // An id is offered only if its element is rendered, since a reference to an absent element would
  // give the dialog no name or description.
  const ariaProps = withAriaFallbacks({
    ariaProps: dialogProps,
    fallbackLabelId: title ? titleId : undefined,
    fallbackDescriptionId: message ? messageId : undefined,
  });
  // The fixed props follow the spread, so nothing in `ariaProps` can replace the role or the size.
  return (
    <Dialog
      {...ariaProps}
      size="sm"
      variant="primary"
      role="alertdialog"
      className={joinClassNames("PlinthUI-AlertDialog", className)}
    >
      <Header
        title={
          title && (
            <Text type="title" size="sm" elementType="h3" id={titleId} style={{ margin: 0 }}>
              {title}
            </Text>
          )
        }
        icon={icon}
        iconColor={iconColor}
        showCloseButton={showCloseButton}
        onClose={onClose ?? onCancel}
        closeLabel={closeLabel}
        closeButtonClassName={closeButtonClassName}
      />
      {message && (
        <Box
          elementType="section"
          id={messageId}
          paddingX="lg"
          paddingBottom="lg"
          typography="body.sm.regular"
          color="text.primary"
          className={joinClassNames(rowClass, contentClassName)}
        >
          {message}
        </Box>
      )}
      {textInputProps && (
        <Box paddingX="lg" paddingBottom="lg">
          <TextInput {...textInputProps} />
        </Box>
      )}
      <Actions
        primaryActionLabel={primaryActionLabel}
        onPrimaryAction={onPrimaryAction}
        isPrimaryActionDisabled={isPrimaryActionDisabled}
        primaryActionClassName={primaryActionClassName}
        cancelLabel={cancelLabel}
        onCancel={onCancel}
        cancelClassName={cancelClassName}
        autoFocusButton={autoFocusButton}
        buttonsClassName={buttonsClassName}
      />
    </Dialog>
  );
});

type AriaProps = Pick<
  DialogProps,
  "aria-label" | "aria-labelledby" | "aria-describedby" | "aria-details"
>;

/**
 * Generic over the props, so that a whole set of dialog props can pass through and keep its type.
 */
interface AriaFallbacks<Props extends AriaProps> {
  readonly ariaProps: Props;
  readonly fallbackLabelId?: string;
  readonly fallbackDescriptionId?: string;
}

/**
 * Labels and describes an element by its content, unless the caller supplies the aria attributes.
 */
export function withAriaFallbacks<Props extends AriaProps>({
  ariaProps,
  fallbackLabelId,
  fallbackDescriptionId,
}: AriaFallbacks<Props>): Props {
  // An empty string counts as missing: with `aria-label=""` and a title, the dialog is still
  // labelled by the title. Either attribute of a pair is enough to hold back that pair's fallback,
  // but naming and describing are decided separately.
  const isNamed = ariaProps["aria-labelledby"] || ariaProps["aria-label"];
  const isDescribed = ariaProps["aria-describedby"] || ariaProps["aria-details"];
  // Spreading a false or undefined value adds no key, so an unneeded fallback leaves no trace in
  // the result. The fallbacks come last in order to replace an attribute that is present but
  // undefined or empty.
  return {
    ...ariaProps,
    ...(fallbackLabelId && !isNamed && { "aria-labelledby": fallbackLabelId }),
    ...(fallbackDescriptionId && !isDescribed && { "aria-describedby": fallbackDescriptionId }),
  };
}

/**
 * With an icon, the first row holds the icon and the close button, and the title moves to a second
 * row below. Without one, the title takes the icon's place in the first row. The padding is
 * reduced at the top and the inline end when there is a close button. A title alone, for example,
 * gets "lg" on top and "md" below; adding the close button makes both "sm".
 */
function Header({ title, icon: Icon, iconColor, showCloseButton, ...props }: HeaderProps) {
  const { formatMessage } = useMessageFormatter();
  return (
    <Box
      display="grid"
      gap={Icon && title ? "sm" : "md"}
      paddingInlineStart="lg"
      paddingInlineEnd={showCloseButton ? "sm" : "lg"}
      paddingTop={showCloseButton ? "sm" : "lg"}
      paddingBottom={showCloseButton || (Icon && title) ? "sm" : "md"}
      className={rowClass}
    >
      <Box display="flex" justifyContent="space-between" alignItems="center" gap="md">
        {Icon ? <Icon size={24} style={{ color: iconColor }} /> : title}
        {showCloseButton && (
          <ActionIconButton
            icon={CloseIcon}
            variant="secondary"
            size="md"
            className={props.closeButtonClassName}
            aria-label={props.closeLabel ?? formatMessage(messages.close)}
            onPress={props.onClose}
          />
        )}
      </Box>
      {Icon && title}
    </Box>
  );
}

/**
 * Cancel comes first in the document, so Tab goes from it to the primary action. `autoFocusButton`
 * has no effect if the button it names has no label, as that button is not rendered.
 */
function Actions({ cancelLabel, primaryActionLabel, autoFocusButton, ...props }: ActionsProps) {
  // Leaves out the separator as well, which would otherwise have nothing below it.
  if (!cancelLabel && !primaryActionLabel) return null;
  return (
    <>
      <Separator />
      <Box display="flex" gap="xl" padding="lg" className={props.buttonsClassName}>
        {cancelLabel && (
          <ActionButton
            variant="secondary"
            label={cancelLabel}
            onPress={props.onCancel}
            autoFocus={autoFocusButton === "cancel"}
            className={joinClassNames(actionClass, props.cancelClassName)}
          />
        )}
        {primaryActionLabel && (
          <ActionButton
            label={primaryActionLabel}
            onPress={props.onPrimaryAction}
            autoFocus={autoFocusButton === "primary"}
            isDisabled={props.isPrimaryActionDisabled}
            className={joinClassNames(actionClass, props.primaryActionClassName)}
          />
        )}
      </Box>
    </>
  );
}
