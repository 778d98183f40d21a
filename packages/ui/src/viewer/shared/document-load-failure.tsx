import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import type { ErrorPresentation } from "@kyr/desktop-protocol/present-ipc-error.ts";

/** Why a document could not be opened, in words for the person. */
export type LoadFailure = ErrorPresentation;

interface DocumentLoadFailureProps {
  readonly failure: LoadFailure;
  /** Without it there is no button to try again. */
  readonly onRetry?: () => void;
}

/** Takes the place of a document that could not be opened. */
export function DocumentLoadFailure({ failure, onRetry }: DocumentLoadFailureProps) {
  return (
    <div
      role="alert"
      data-testid="document-load-failure"
      className="flex size-full select-text flex-col items-center justify-center gap-1 p-6 text-center"
    >
      <p className="wrap-anywhere text-sm">{failure.headline}</p>
      {failure.detail && (
        <p className="wrap-anywhere text-muted-foreground text-xs">{failure.detail}</p>
      )}
      {onRetry && (
        <ActionButton
          variant="secondary"
          label="Retry"
          className="ui-compact mt-2"
          onPress={onRetry}
        />
      )}
    </div>
  );
}
