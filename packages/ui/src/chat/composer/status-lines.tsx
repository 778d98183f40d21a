/*
 * Stacks up to five independent messages in a fixed order: drop, refused send, access change,
 * failure, notice. It keeps no state, so a line stays until the caller changes the prop behind it.
 * Refusals and failures are alerts, which interrupt a screen reader; the others are statuses,
 * which wait for a pause.
 */
import { ERROR_BOX, NOTE_BOX } from "../../components/status-boxes.ts";
import { KEYBOARD_SCROLLABLE } from "../../lib/keyboard-scrollable.ts";

interface StatusLinesProps {
  /**
   * Replaces the drop hint when both apply. Only undefined means no error: an empty string would
   * still draw the error box.
   */
  readonly dropError: string | undefined;
  readonly dropOver: boolean;
  /** How often a send was refused during the running turn. */
  readonly refusedSends: number;
  /**
   * Shown on its own, whatever the other lines say.
   */
  readonly accessChanging: boolean;
  /**
   * Printed as it is, with its line breaks kept, in a box that scrolls once the text is too tall.
   */
  readonly failure: string | undefined;
  /**
   * Undefined hides the line, as with `failure`; an empty string doesn't.
   */
  readonly notice: string | undefined;
}

/** What the person should know before writing, shown between the transcript and the composer. */
export function StatusLines(props: StatusLinesProps) {
  const { dropError, dropOver, refusedSends, accessChanging, failure, notice } = props;
  return (
    <>
      {(dropError !== undefined || dropOver) && (
        <div
          role="status"
          data-testid="chat-drop-status"
          className={dropError === undefined ? NOTE_BOX : ERROR_BOX}
        >
          {dropError ?? "Drop to add it to this task"}
        </div>
      )}
      {refusedSends > 0 && (
        // A new element for each refusal makes screen readers announce it again.
        <div
          key={refusedSends}
          role="alert"
          data-testid="chat-send-refused"
          className={`${NOTE_BOX} motion-fade-enter`}
        >
          Not sent — the agent is still working. Press Stop, or wait for this turn to finish, then
          send it again.
        </div>
      )}
      {accessChanging && (
        <div role="status" className="text-center text-muted-foreground text-xs">
          Updating access mode before the next turn…
        </div>
      )}
      {failure !== undefined && (
        <div role="alert" data-testid="chat-failure" className={ERROR_BOX}>
          <p className="font-medium">This task stopped with an error.</p>
          <pre
            {...KEYBOARD_SCROLLABLE}
            className="mt-1 max-h-[min(8rem,15vh)] overflow-y-auto whitespace-pre-wrap font-mono text-[11px] leading-normal outline-ring"
          >
            {failure}
          </pre>
        </div>
      )}
      {notice !== undefined && (
        <div role="status" data-testid="chat-notice" className={`${NOTE_BOX} flex gap-2`}>
          <span
            aria-hidden
            className="mt-[7px] size-1.5 shrink-0 rounded-full bg-brand-line motion-safe:animate-pulse"
          />
          {notice}
        </div>
      )}
    </>
  );
}
