/*
 * Renders a framed sheet with a header row, a separator and a scrolling content area. The
 * behaviour hook supplies the dialog's attributes for the frame and the title's for the header,
 * and the focus ring is drawn on the frame itself. The drawer keeps no open state: its close
 * button only calls back, and whoever renders the drawer has to remove it.
 */
import { CloseIcon } from "@kyr/icons/icons-20.tsx";
import type { CSSProperties, HTMLAttributes, ReactNode, Ref } from "react";
import { mergeProps } from "react-aria/mergeProps";
import type { AriaDialogProps } from "react-aria/useDialog";
import { useFocusRing } from "react-aria/useFocusRing";
import { useObjectRef } from "react-aria/useObjectRef";
import { ActionIconButton, type ActionIconButtonProps } from "../buttons/action-icon-button.tsx";
import { declareMessages } from "../messages/message-ids.ts";
import { useMessageFormatter } from "../messages/messages.tsx";
import { Box } from "../primitives/box.tsx";
import { Separator } from "../primitives/separator.tsx";
import { truncateClass } from "../primitives/shared-styles.css.ts";
import { Text } from "../primitives/text.tsx";
import { stateAttributes } from "../primitives/ui-state.ts";
import { joinClassNames } from "../styles/join-class-names.ts";
import type { BlockProps } from "../utils/root-props.ts";
import { contentClass, drawerVariants, headerClass } from "./drawer-styles.css.ts";
import { useDialogBehavior } from "./use-dialog-behavior.ts";

/**
 * The HTML title attribute is left out because title here is any React node, shown in the header.
 */
export interface DrawerProps
  extends AriaDialogProps,
    BlockProps,
    Omit<HTMLAttributes<HTMLDivElement>, keyof AriaDialogProps | "title"> {
  readonly title?: ReactNode;
  /** A button beside the one that closes the drawer. */
  readonly action?: ActionIconButtonProps;
  /**
   * Called when the close button is pressed. Without it the button is still shown but does
   * nothing.
   */
  readonly onCloseRequest?: () => void;
  /** The accessible name of the close button; "Close" by default. */
  readonly closeLabel?: string;
  readonly background?: "subtle" | "medium";
  /**
   * Goes to the scrolling area, as contentStyle does, whereas className and style go to the frame
   * around it.
   */
  readonly contentClassName?: string;
  readonly contentStyle?: CSSProperties;
  /**
   * Not read here; it passes with the other attributes to the frame, where selectors can find it.
   */
  readonly "data-drawer"?: boolean;
  readonly ref?: Ref<HTMLElement>;
}

const messages = declareMessages("drawer", { close: "Close" });

/** A sheet at the bottom of the window, with a header that stays while its content scrolls. */
export function Drawer({
  title,
  action,
  onCloseRequest,
  closeLabel,
  background = "medium",
  contentClassName,
  contentStyle,
  className,
  children,
  ref: outerRef,
  isEntering,
  ...attributes
}: DrawerProps) {
  const ref = useObjectRef(outerRef);
  // isEntering was taken out of the attributes to keep it off the div, so it is handed back for
  // the hook alone.
  const { dialogProps, titleProps } = useDialogBehavior({ ...attributes, isEntering }, ref);
  const { focusProps, isFocusVisible } = useFocusRing();
  const { formatMessage } = useMessageFormatter();
  // Without a title, the header's text becomes a span, so that screen readers do not come upon an
  // empty heading. The extra button's variant is set after its props are spread and therefore wins
  // over one given in action. Event handlers from the caller, the dialog hook and the focus ring
  // are chained by mergeProps, so none replaces another.
  return (
    <div
      {...mergeProps(attributes, dialogProps, focusProps)}
      {...stateAttributes({ isFocusVisible })}
      ref={ref as Ref<HTMLDivElement>}
      className={joinClassNames(
        drawerVariants({ background, isFocusVisible }),
        "PlinthUI-Drawer",
        className,
      )}
    >
      <Box
        display="flex"
        justifyContent="space-between"
        alignItems="center"
        gap="lg"
        flexShrink="0"
        paddingInlineStart="lg"
        paddingInlineEnd="sm"
        backgroundColor="background.primary.subtle"
        className={headerClass}
      >
        <Text
          {...titleProps}
          type="title"
          size="sm"
          elementType={title ? "h2" : "span"}
          className={truncateClass}
          style={{ margin: 0 }}
        >
          {title}
        </Text>
        <Box display="flex" flexShrink="0">
          {action && <ActionIconButton {...action} variant="secondary" />}
          <ActionIconButton
            variant="secondary"
            size="md"
            icon={CloseIcon}
            aria-label={closeLabel ?? formatMessage(messages.close)}
            onPress={onCloseRequest}
          />
        </Box>
      </Box>
      <Separator variant={background === "subtle" ? "primary" : "secondary"} />
      <div
        className={joinClassNames(contentClass, "PlinthUI-Drawer-Content", contentClassName)}
        style={contentStyle}
      >
        {children}
      </div>
    </div>
  );
}
