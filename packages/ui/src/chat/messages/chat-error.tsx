import { ADVANCED_SETTINGS_PATH } from "@kyr/agent-protocol/errors.ts";
import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import { ERROR_BOX } from "../../components/status-boxes.ts";
import { LongText } from "../../lib/long-text.tsx";

interface ChatErrorProps {
  readonly message: string;
  /** Asks again for what failed. */
  readonly onRetry: (() => void) | undefined;
  /** Opens the settings of the model providers, which are hidden otherwise. */
  readonly onOpenModelProviders: (() => void) | undefined;
}

/** Why a turn failed, with the ways out that the error advises. */
export function ChatError({ message, onRetry, onOpenModelProviders }: ChatErrorProps) {
  const isAboutProviders = message.includes(ADVANCED_SETTINGS_PATH);
  const actions = [
    onOpenModelProviders &&
      isAboutProviders && { label: "Open Model providers", onPress: onOpenModelProviders },
    onRetry && { label: "Retry", onPress: onRetry },
  ].filter((action) => !!action);
  return (
    <div className={ERROR_BOX}>
      <div data-testid="chat-error">
        Error: <LongText text={message} />
      </div>
      {actions.length > 0 && (
        <div className="mt-2 flex flex-wrap gap-2">
          {actions.map((action) => (
            <ActionButton
              key={action.label}
              variant="secondary"
              className="ui-compact"
              {...action}
            />
          ))}
        </div>
      )}
    </div>
  );
}
