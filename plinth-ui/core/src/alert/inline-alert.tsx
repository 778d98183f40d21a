import * as icons16 from "@kyr/icons/icons-16.tsx";
import * as icons20 from "@kyr/icons/icons-20.tsx";
import { type HTMLAttributes, memo, type ReactNode, type Ref } from "react";
import { ActionButton } from "../buttons/action-button.tsx";
import { ActionIconButton, type ActionIconButtonProps } from "../buttons/action-icon-button.tsx";
import { declareMessages } from "../messages/message-ids.ts";
import { useMessageFormatter } from "../messages/messages.tsx";
import { joinClassNames } from "../styles/join-class-names.ts";
import type { RootProps } from "../utils/root-props.ts";
import {
  actionsVariants,
  alertVariants,
  contentVariants,
  iconVariants,
  textVariants,
  titleVariants,
} from "./inline-alert-styles.css.ts";

const messages = declareMessages("inlineAlert", { close: "Close" });

export interface InlineAlertProps extends RootProps {
  /** The kind of message; "info" by default. */
  readonly variant?: "info" | "warning" | "error" | "success";
  readonly title?: ReactNode;
  readonly description?: ReactNode;
  /**
   * In one line, with the description under the title, or as a narrow box with everything under each
   * other; "single" by default.
   */
  readonly arrangement?: "single" | "multi" | "compact";
  /** The size of the text; "sm" by default. */
  readonly size?: "sm" | "md";
  readonly actionLabel?: ReactNode;
  readonly onAction?: () => void;
  /** Shows a button that calls it. */
  readonly onClose?: () => void;
  /** The accessible name of the close button; the translated "Close" by default. */
  readonly closeLabel?: string;
  /** Further props of the alert's parts, which win over its own. */
  readonly elementProps?: {
    readonly root?: HTMLAttributes<HTMLDivElement>;
    readonly content?: HTMLAttributes<HTMLDivElement>;
    readonly title?: HTMLAttributes<HTMLHeadingElement>;
    readonly description?: HTMLAttributes<HTMLElement>;
    readonly close?: Partial<ActionIconButtonProps>;
  };
  readonly ref?: Ref<HTMLDivElement>;
}

/** A message shown beside what it is about, and announced at once to screen readers. */
export const InlineAlert = memo(function InlineAlert({
  variant = "info",
  title,
  description,
  arrangement = "single",
  size = "sm",
  actionLabel,
  onAction,
  onClose,
  closeLabel,
  elementProps = {},
  className,
  style,
  ref,
  "data-block-id": blockId,
  "data-block-class": blockClass,
}: InlineAlertProps) {
  const { formatMessage } = useMessageFormatter();
  const isCompact = arrangement === "compact";
  const action = actionLabel && (
    <ActionButton
      label={actionLabel}
      onPress={onAction}
      variant={isCompact ? "tertiary" : "ghost"}
    />
  );
  const buttonAtEnd = !isCompact && action;
  const Icon = ICONS[size][variant];
  return (
    <div
      ref={ref}
      role="alert"
      className={joinClassNames(
        alertVariants({ variant, arrangement, hasButton: Boolean(buttonAtEnd || onClose) }),
        "PlinthUI-InlineAlert",
        className,
      )}
      style={style}
      data-block-id={blockId}
      data-block-class={blockClass}
      {...elementProps.root}
    >
      <div className={contentVariants({ size, arrangement })} {...elementProps.content}>
        <Icon size={16} className={iconVariants({ variant })} />
        <div className={textVariants({ arrangement })}>
          {title && (
            <h3 className={titleVariants({ size })} {...elementProps.title}>
              {title}
            </h3>
          )}
          {description && <section {...elementProps.description}>{description}</section>}
        </div>
        {isCompact && action}
      </div>
      {(buttonAtEnd || onClose) && (
        <div className={actionsVariants({ arrangement })}>
          {buttonAtEnd}
          {onClose && (
            <ActionIconButton
              icon={icons16.CloseIcon}
              variant="secondary"
              size="sm"
              onPress={onClose}
              aria-label={closeLabel ?? formatMessage(messages.close)}
              {...elementProps.close}
            />
          )}
        </div>
      )}
    </div>
  );
});

const ICONS = { sm: iconsOf(icons16), md: iconsOf(icons20) };

function iconsOf(set: typeof icons16 | typeof icons20) {
  return {
    success: set.CheckmarkCircleIcon,
    error: set.SlashCircleIcon,
    info: set.InfoCircleIcon,
    warning: set.WarningTriangleIcon,
  };
}
