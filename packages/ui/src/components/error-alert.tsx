import { InlineAlert } from "@kyr/core/alert/inline-alert.tsx";
import { joinClassNames } from "@kyr/core/styles/join-class-names.ts";

/** The alert stands directly under a screen's main heading. */
const ALERT_PARTS = { title: { "aria-level": 2 } };

interface ErrorAlertProps {
  title?: string;
  /** Without one, nothing is rendered. */
  message: string | undefined;
  className?: string;
}

/** Shows the main process's error message for a failed request. */
export function ErrorAlert({
  title = "Something went wrong",
  message,
  className,
}: ErrorAlertProps) {
  if (message === undefined) return null;
  return (
    <InlineAlert
      variant="error"
      arrangement="multi"
      title={title}
      description={message}
      elementProps={ALERT_PARTS}
      className={joinClassNames("wrap-anywhere w-auto select-text", className)}
    />
  );
}
