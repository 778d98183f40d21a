/*
 * Draws one conversation in a list of those that can be imported, and formats its age and size.
 * `importedAs` steers the row: while it is null, a press on the row imports the conversation, and
 * afterwards the same press opens the job it became. An imported row also gets a second button
 * that asks for a deliberate duplicate. The row keeps no state and leaves the work to its
 * callbacks.
 */
import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import type { ExternalSession } from "@kyr/desktop-protocol/results.ts";
import { abbreviateWorkspacePath } from "../lib/abbreviate-workspace-path.ts";
import { MINUTE_MS } from "../lib/relative-time.ts";

interface SessionRowProps {
  session: ExternalSession;
  /** The moment from which the conversation's age is counted. */
  now: number;
  /**
   * Blocks the row and its "Import again" button alike.
   */
  disabled: boolean;
  /**
   * Receives true only from "Import again"; a press on a row not yet imported passes false.
   */
  onImport: (allowDuplicate: boolean) => void;
  onOpenImported: (agentId: string) => void;
}

/** One conversation of another assistant. One that was imported before opens its job. */
export function SessionRow({ session, now, disabled, onImport, onOpenImported }: SessionRowProps) {
  const { title, workdir, importedAs } = session;
  // `content-visibility` lets the browser skip rows that are out of view, with 3.25rem as their
  // assumed height until they have been drawn. It also clips what is painted outside the row,
  // which is why the button's focus ring is set inwards.
  return (
    <li className="flex items-center gap-1 [contain-intrinsic-size:auto_3.25rem] [content-visibility:auto]">
      <button
        type="button"
        disabled={disabled}
        onClick={() => (importedAs === null ? onImport(false) : onOpenImported(importedAs))}
        className="min-w-0 flex-1 rounded-md px-3 py-2 text-left outline-ring -outline-offset-2 transition-colors focus-visible:outline-2 enabled:cursor-pointer enabled:hover:bg-accent disabled:opacity-50"
      >
        <span className="flex items-center gap-2">
          <span className="truncate font-medium text-sm">{title || "Untitled conversation"}</span>
          {importedAs !== null && (
            <span className="rounded-full bg-brand-tint px-2 py-px font-medium text-[11px]">
              Open
            </span>
          )}
        </span>
        <span className="flex items-baseline gap-1.5 whitespace-nowrap text-muted-foreground text-xs">
          <span title={workdir} className="truncate font-mono">
            {abbreviateWorkspacePath(workdir)}
          </span>{" "}
          · {relativeTime(session.lastActivityAt, now)} · {sizeLabel(session.sizeBytes)}
        </span>
      </button>
      {importedAs !== null && (
        <span
          title="Import this conversation again as a second, separate task"
          className="mr-1 flex shrink-0"
        >
          <ActionButton
            variant="ghost"
            label="Import again"
            className="ui-compact ui-ghost"
            isDisabled={disabled}
            onPress={() => onImport(true)}
          />
        </span>
      )}
    </li>
  );
}

/** The age of a conversation. Each unit is rounded from the rounded one before it. */
export function relativeTime(at: number, now: number): string {
  // A moment later than `now` gives a negative number, which also reads "just now".
  const minutes = Math.round((now - at) / MINUTE_MS);
  if (minutes < 1) return "just now";
  if (minutes < 60) return `${minutes} min ago`;
  // 89 minutes give "1 h ago", 90 give "2 h ago".
  const hours = Math.round(minutes / 60);
  if (hours < 24) return `${hours} h ago`;
  // At least 24 hours arrive here, so the result is never 0. 1,410 minutes are 23.5 hours, rounded
  // to 24, and so read "yesterday"; 36 hours round to "2 days ago". The word follows the elapsed
  // time, not the calendar.
  const days = Math.round(hours / 24);
  return days === 1 ? "yesterday" : `${days} days ago`;
}

/** The size of a file in decimal units, at least "1 KB". */
export function sizeLabel(bytes: number): string {
  // 400 bytes would round to 0, so the lower bound makes them "1 KB".
  if (bytes < 1e6) return `${Math.max(1, Math.round(bytes / 1000))} KB`;
  // 2,340,000 bytes give "2.3 MB". No larger unit follows, so 1.5 billion bytes read "1500.0 MB".
  return `${(bytes / 1e6).toFixed(1)} MB`;
}
