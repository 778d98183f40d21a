import type { ReactNode } from "react";
import { BrandMark } from "../components/brand-mark.tsx";
import { Glyph } from "../components/glyph.tsx";
import { IconButton } from "../components/icon-button.tsx";

interface ChatPillProps {
  /** The job's title. */
  readonly title: string;
  readonly unread: boolean;
  readonly onSummon: () => void;
}

/**
 * The floating chat while it is hidden: shows the job's name and an unread mark, and reopens it.
 */
export function ChatPill({ title, unread, onSummon }: ChatPillProps) {
  return (
    <button
      type="button"
      data-testid="chat-pill"
      aria-label={`Show the chat for ${title}${unread ? " — new message" : ""}`}
      onClick={() => onSummon()}
      className="motion-overlay-enter flex h-9 w-full cursor-pointer items-center gap-2 rounded-full border border-border-strong bg-popover pr-3.5 pl-2.5 text-left font-medium text-popover-foreground text-xs outline-ring -outline-offset-2 transition-colors hover:bg-surface-medium focus-visible:outline-2"
    >
      <BrandMark className="size-4.5 shrink-0" />
      <span className="min-w-0 flex-1 truncate">{title}</span>
      {unread && (
        <span
          aria-hidden
          data-testid="chat-pill-unread"
          className="size-2 shrink-0 rounded-full bg-brand-line"
        />
      )}
      <Glyph testId="chat-pill-expand" className="text-muted-foreground">
        <path d="M4 9V4h5M4 4l5.5 5.5M20 9V4h-5M20 4l-5.5 5.5M4 15v5h5M4 20l5.5-5.5M20 15v5h-5M20 20l-5.5-5.5" />
      </Glyph>
    </button>
  );
}

interface ChatOverlayCardProps {
  /** The job's title. */
  readonly title: string;
  /** The pill is still shown. The card can't be seen then, but has the keyboard. */
  readonly isUnderPill?: boolean;
  readonly onHide: () => void;
  /** The job's chat. */
  readonly children: ReactNode;
}

/** The frame of the floating chat, which fills the view that it is drawn in. */
export function ChatOverlayCard({ title, isUnderPill, onHide, children }: ChatOverlayCardProps) {
  const motion = isUnderPill ? "pointer-events-none fixed top-0 opacity-0" : "motion-overlay-enter";
  return (
    <div
      data-testid="chat-overlay-card"
      className={`${motion} flex size-full flex-col overflow-hidden rounded-xl border border-border-strong bg-popover text-popover-foreground`}
    >
      <div className="flex h-9 shrink-0 items-center gap-2 border-b pr-1.5 pl-4">
        <span className="min-w-0 flex-1 truncate font-medium text-[11px] text-muted-foreground">
          {title}
        </span>
        <IconButton label="Minimize the chat" onClick={() => onHide()}>
          <Glyph>
            <path d="M9.5 4.5v5h-5M4 4l5.5 5.5M14.5 4.5v5h5M20 4l-5.5 5.5M9.5 19.5v-5h-5M4 20l5.5-5.5M14.5 19.5v-5h5M20 20l-5.5-5.5" />
          </Glyph>
        </IconButton>
      </div>
      <div className="flex min-h-0 flex-1 flex-col">{children}</div>
    </div>
  );
}
