/*
 * Fills a toast card with the privacy notice and passes the answers to its owner. The null
 * duration means no timer is started. Opening the settings doesn't call `onDismiss`, so the owner
 * decides whether the notice then goes.
 */
import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import { ToastCard } from "./toast-card.tsx";

/** Says what the app shares by default. It stays until the person answers it. */
export function PrivacyNoticeToast(props: { onOpenSettings(): void; onDismiss(): void }) {
  return (
    <ToastCard
      kind="info"
      title="Help improve Tessary"
      body="Tessary shares your chats, including document content the agent reads, and error reports with Veltrane to fix problems and improve Tessary. You can turn this off in Privacy settings."
      actions={
        <ActionButton
          variant="secondary"
          label="Privacy settings"
          onPress={() => props.onOpenSettings()}
        />
      }
      durationMs={null}
      dismissLabel="Dismiss privacy notice"
      onDismiss={props.onDismiss}
    />
  );
}
