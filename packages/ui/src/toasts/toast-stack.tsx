import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import { Children, type ReactNode, useCallback } from "react";
import { ClearedStack, type StackPlacement } from "./cleared-stack.tsx";
import { DEFAULT_TOAST_LIFETIME_MS, ToastCard, type ToastContent } from "./toast-card.tsx";

/** One toast in the window's list. */
export interface ToastRecord extends ToastContent {
  id: string;
  /** A primary button on the card. Pressing it leaves the card in place. */
  action?: { label: string; onClick(): void };
  /** The card stays until it is dismissed. */
  isLasting?: boolean;
}

interface ToastStackProps extends StackPlacement {
  toasts: readonly ToastRecord[];
  onDismiss(id: string): void;
  durationMs?: number | null;
  /** Cards that stand below the listed toasts. */
  children?: ReactNode;
}

/** All toasts of the window, the newest at the top. Renders nothing while there are none. */
export function ToastStack({
  toasts,
  onDismiss,
  durationMs = DEFAULT_TOAST_LIFETIME_MS,
  children,
  ...placement
}: ToastStackProps) {
  if (toasts.length === 0 && Children.toArray(children).length === 0) return null;
  return (
    <ClearedStack {...placement}>
      {children}
      {toasts.map((toast) => (
        <Toast key={toast.id} toast={toast} durationMs={durationMs} onDismiss={onDismiss} />
      ))}
    </ClearedStack>
  );
}

function Toast(props: {
  toast: ToastRecord;
  durationMs: number | null;
  onDismiss(id: string): void;
}) {
  const { id, action, isLasting, ...content } = props.toast;
  const { onDismiss } = props;
  const dismiss = useCallback(() => onDismiss(id), [onDismiss, id]);
  return (
    <ToastCard
      {...content}
      actions={action && <ActionButton label={action.label} onPress={() => action.onClick()} />}
      durationMs={isLasting ? null : props.durationMs}
      onDismiss={dismiss}
    />
  );
}
