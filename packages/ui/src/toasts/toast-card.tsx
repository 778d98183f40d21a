import { ActionIconButton } from "@kyr/core/buttons/action-icon-button.tsx";
import { ChevronDownIcon, ChevronRightIcon, CloseIcon } from "@kyr/icons/icons-24.tsx";
import { type ReactNode, useEffect, useState } from "react";

/** How long a toast stays when the person doesn't interact with it. */
export const DEFAULT_TOAST_LIFETIME_MS = 6000;

/** Glyphs are strokes in a box of 20 by 20 units; a stroke without length is a dot. */
const KIND = {
  error: { role: "alert", tone: "bg-support-error-strong", glyph: "M10 5.5v5.5M10 14.5v0" },
  info: { role: "status", tone: "bg-support-info-strong", glyph: "M10 5.5v0M10 9v5.5" },
  success: { role: "status", tone: "bg-support-success-strong", glyph: "M6 10.5l2.75 2.75L14 7.5" },
};

/** What a toast says. */
export interface ToastContent {
  kind: keyof typeof KIND;
  title: string;
  /** A second line under the title. */
  body?: string;
  /** A longer text, such as a raw error, behind a "Details" button. */
  detail?: string;
}

interface ToastCardProps extends ToastContent {
  /** A row of buttons under the text. */
  actions?: ReactNode;
  /** Null for a card that never dismisses itself. */
  durationMs: number | null;
  dismissLabel?: string;
  /** Called by the close button and when the lifetime ends. A new function restarts the lifetime. */
  onDismiss(): void;
}

/** One toast. The pointer, the focus and open details hold it; afterwards its lifetime starts anew. */
export function ToastCard(props: ToastCardProps) {
  const { kind, title, body, detail, actions, durationMs, onDismiss } = props;
  const [hovered, setHovered] = useState(false);
  const [focused, setFocused] = useState(false);
  const [detailOpen, setDetailOpen] = useState(false);
  const held = hovered || focused || detailOpen;

  useEffect(() => {
    if (held || durationMs === null) return;
    const timer = setTimeout(onDismiss, durationMs);
    return () => clearTimeout(timer);
  }, [held, durationMs, onDismiss]);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the listeners only hold the lifetime
    <div
      data-testid="toast"
      className="pointer-events-auto flex w-88 max-w-[calc(100vw-2rem)] shrink-0 items-start gap-3 rounded-lg border bg-popover py-3 pr-2 pl-3.5 text-popover-foreground shadow-lg transition-[opacity,translate] duration-200 ease-out starting:opacity-0 motion-safe:starting:translate-y-2"
      onPointerEnter={() => setHovered(true)}
      onPointerLeave={() => setHovered(false)}
      onFocus={() => setFocused(true)}
      onBlur={(event) => setFocused(event.currentTarget.contains(event.relatedTarget))}
    >
      <svg
        viewBox="0 0 20 20"
        aria-hidden="true"
        className={`size-5 shrink-0 rounded-full fill-none stroke-2 stroke-background ${KIND[kind].tone}`}
      >
        <path d={KIND[kind].glyph} strokeLinecap="round" strokeLinejoin="round" />
      </svg>
      <div className="flex min-w-0 flex-1 flex-col items-start gap-2">
        <div role={KIND[kind].role} className="wrap-anywhere select-text text-sm">
          <p className="font-semibold">{title}</p>
          {body && <p className="mt-0.5 text-muted-foreground">{body}</p>}
        </div>
        {detail && (
          <Details text={detail} open={detailOpen} onToggle={() => setDetailOpen(!detailOpen)} />
        )}
        {actions && <div className="flex flex-wrap gap-2">{actions}</div>}
      </div>
      <ActionIconButton
        icon={CloseIcon}
        variant="ghost"
        size="sm"
        className="ui-ghost -my-1.5 shrink-0"
        aria-label={props.dismissLabel ?? "Dismiss"}
        tooltip
        onPress={() => onDismiss()}
      />
    </div>
  );
}

function Details({ text, open, onToggle }: { text: string; open: boolean; onToggle(): void }) {
  const Chevron = open ? ChevronDownIcon : ChevronRightIcon;
  return (
    <>
      <button
        type="button"
        aria-expanded={open}
        className="flex items-center gap-1 rounded-control font-medium text-muted-foreground text-xs transition-colors hover:text-foreground"
        onClick={onToggle}
      >
        <Chevron size={12} aria-hidden />
        {open ? "Hide details" : "Details"}
      </button>
      {open && (
        <pre className="wrap-anywhere max-h-40 w-full select-text overflow-auto whitespace-pre-wrap rounded-sm bg-muted p-2 font-mono text-xs">
          {text}
        </pre>
      )}
    </>
  );
}
