/*
 * Draws a dialog with one tab per source, the conversations found for the selected source, and a
 * footer that sets how much of a conversation is copied. The host owns the source, the catalogue,
 * the error and the import itself; the dialog keeps just the chosen projection and the moment it
 * was opened. Pressing a row joins that projection to the row's duplicate flag and hands both to
 * the host. During an import the tabs, rows and footer buttons are disabled and Escape is not
 * listened to; once it ends, the panel takes the focus again.
 */
import { InlineAlert } from "@kyr/core/alert/inline-alert.tsx";
import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import { TabItem, Tabs } from "@kyr/core/tabs/tabs.tsx";
import {
  EXTERNAL_SESSION_SOURCES,
  EXTERNAL_SOURCE_LABELS,
  type ExternalSessionSource,
} from "@kyr/desktop-protocol/records.ts";
import type { ExternalSession, ExternalSessionCatalog } from "@kyr/desktop-protocol/results.ts";
import { useEffect, useId, useRef, useState } from "react";
import { SessionRow } from "./session-row.tsx";

/** How much of a conversation can be brought across, in the order of the buttons. */
const PROJECTIONS = [
  {
    value: "verbatim",
    label: "Full transcript",
    hint: "Every message, including tool calls and their results. Around three times the context.",
  },
  {
    value: "narrated",
    label: "Summary",
    hint: "Keeps what was said. Describes the tool work in a line rather than replaying it.",
  },
] as const;

/** How much of a conversation is brought across. */
export type Projection = (typeof PROJECTIONS)[number]["value"];

/** The projection that the picker opens with. */
const DEFAULT_PROJECTION: Projection = PROJECTIONS[0].value;

/** The picker is a view: its host lists, imports and keeps the outcome. */
export interface ExternalSessionPickerProps {
  /**
   * Controlled by the host: pressing a tab only asks for another source, and the tabs change when
   * this value does.
   */
  source: ExternalSessionSource;
  onSelectSource: (source: ExternalSessionSource) => void;
  /** Null while the source's conversations are being looked for. */
  catalog: ExternalSessionCatalog | null;
  /** Locks the panel. */
  importing: boolean;
  /**
   * Null when there is nothing to report. A message is shown above the list and does not replace
   * it, so another row can be tried.
   */
  error: string | null;
  /**
   * The last argument comes from the pressed row and is passed on unchanged.
   */
  onImport: (session: ExternalSession, projection: Projection, allowDuplicate: boolean) => void;
  /** Opens the job that an earlier import made. */
  onOpenImported: (agentId: string) => void;
  onCancel: () => void;
}

/** Offers the conversations of other assistants, over the nearest positioned ancestor. */
export function ExternalSessionPicker(props: ExternalSessionPickerProps) {
  const { source, importing, onCancel } = props;
  // Kept here and not in a tab's panel, so the choice survives a change of source.
  const [projection, setProjection] = useState(DEFAULT_PROJECTION);
  // Date.now is passed as the initialiser and runs once, on mount. Every row is thus given the
  // same moment, which later renders don't shift.
  const [now] = useState(Date.now);
  const titleId = useId();
  const panel = useRef<HTMLDivElement>(null);

  // Also after a failed import, whose pressed row lost the focus when it was disabled.
  useEffect(() => {
    // Runs on mount too, so the dialog has the focus as soon as it opens. The panel can take it by
    // script because of its tabIndex of -1, which also keeps it out of the Tab order.
    if (!importing) panel.current?.focus();
  }, [importing]);

  useEffect(() => {
    // No listener exists while an import runs, so Escape can't close the dialog before the outcome
    // is known.
    if (importing) return;
    const cancelOnEscape = ({ key }: KeyboardEvent) => key === "Escape" && onCancel();
    // Listening on the window in the capture phase gets the key before the elements inside the
    // page do, wherever the focus is.
    window.addEventListener("keydown", cancelOnEscape, { capture: true });
    // The capture flag must match the one used for adding, or the listener would stay behind after
    // the dialog has closed.
    return () => window.removeEventListener("keydown", cancelOnEscape, { capture: true });
  }, [importing, onCancel]);

  return (
    <div className="motion-fade-enter absolute inset-0 z-10 flex items-start justify-center bg-background/95 px-6 pt-[12vh] low-window:pt-3">
      <div
        ref={panel}
        role="dialog"
        aria-labelledby={titleId}
        tabIndex={-1}
        className="flex max-h-[70vh] w-full max-w-2xl flex-col rounded-lg border bg-popover shadow-xl outline-none low-window:max-h-[calc(100%-0.75rem)]"
      >
        <div className="px-5 pt-4 pb-3">
          <h2 id={titleId} className="font-semibold text-base">
            Continue a conversation
          </h2>
          <p className="mt-0.5 text-[13px] text-muted-foreground">
            Pick a conversation to carry on here. It is copied, not moved —{" "}
            {EXTERNAL_SOURCE_LABELS[source]} keeps its own.
          </p>
        </div>
        <Tabs
          aria-label="Where to import from"
          variant="ghost"
          selectedValue={source}
          isDisabled={importing}
          onSelectionChange={(key) => key !== source && props.onSelectSource(sourceOfTab(key))}
          className="flex min-h-0 flex-col"
          tabHeaderClassName="shrink-0 border-b px-3"
        >
          {EXTERNAL_SESSION_SOURCES.map((each) => (
            <TabItem
              key={each}
              value={each}
              title={EXTERNAL_SOURCE_LABELS[each]}
              className="flex min-h-0 flex-col p-0"
            >
              <SourcePanel {...props} projection={projection} now={now} />
            </TabItem>
          ))}
        </Tabs>
        <Footer {...props} projection={projection} onProjectionChange={setProjection} />
        {importing && (
          <p role="status" className="px-5 pb-3 text-muted-foreground text-xs">
            Importing…
          </p>
        )}
      </div>
    </div>
  );
}

/**
 * Narrows a tab's key, typed as a string or number, to a known source by strict equality. An
 * unknown key throws here and never reaches the host.
 */
function sourceOfTab(key: string | number): ExternalSessionSource {
  const source = EXTERNAL_SESSION_SOURCES.find((each) => each === key);
  if (!source) throw new Error(`ExternalSessionPicker: no source for tab ${key}`);
  return source;
}

interface SourcePanelProps extends ExternalSessionPickerProps {
  projection: Projection;
  now: number;
}

/**
 * Shows the error, if any, independently of the list. A null catalogue gives the "Looking for"
 * note; the "No … found" note needs a catalogue with zero sessions. The two can't appear together,
 * since a null catalogue makes the length undefined, which is not 0. Files that could not be read
 * are listed after the sessions with their reasons.
 */
function SourcePanel(props: SourcePanelProps) {
  const { catalog, error, projection } = props;
  // Follows the selected source, not the tab that holds this panel, as every tab passes on the
  // same props.
  const label = EXTERNAL_SOURCE_LABELS[props.source];
  const note = "px-3 py-12 text-center text-muted-foreground text-sm";
  return (
    <>
      {error !== null && (
        <InlineAlert
          variant="error"
          arrangement="multi"
          title="Something went wrong"
          description={error}
          className="wrap-anywhere w-full max-w-none shrink-0 rounded-none"
        />
      )}
      <div className="relative min-h-0 overflow-y-auto p-2">
        {!catalog && (
          <p role="status" className={note}>
            Looking for {label} conversations…
          </p>
        )}
        {catalog?.sessions.length === 0 && (
          <p className={note}>No {label} conversations found on this machine.</p>
        )}
        <ul>
          {catalog?.sessions.map((session) => (
            <SessionRow
              key={`${session.source} ${session.file}`}
              session={session}
              now={props.now}
              disabled={props.importing}
              onImport={(allowDuplicate) => props.onImport(session, projection, allowDuplicate)}
              onOpenImported={props.onOpenImported}
            />
          ))}
        </ul>
        {catalog?.unreadable.map(({ file, reason }) => (
          <p key={file} className="wrap-anywhere px-3 py-1.5 text-muted-foreground text-xs">
            Could not read {file} — {reason}
          </p>
        ))}
      </div>
    </>
  );
}

interface FooterProps extends ExternalSessionPickerProps {
  projection: Projection;
  /**
   * Sets the picker's state, so the new choice applies to the next row that is pressed.
   */
  onProjectionChange: (projection: Projection) => void;
}

/**
 * The projection buttons act as one choice: exactly one matches the current value and is marked as
 * pressed. Pressing it again sets the same value and so changes nothing.
 */
function Footer({ catalog, importing, projection, onProjectionChange, onCancel }: FooterProps) {
  // Zero while the catalogue is still null, so the note about hidden conversations waits for a
  // real count of 1 or more.
  const hiddenCount = catalog?.hiddenMissingWorkspace ?? 0;
  return (
    <div className="flex shrink-0 flex-wrap items-center justify-end gap-x-3 gap-y-2 border-t px-4 py-3">
      <fieldset aria-label="How much to bring across" className="mr-auto flex gap-1">
        {PROJECTIONS.map(({ value, label, hint }) => (
          <span key={value} title={hint} className="flex">
            <ActionButton
              label={label}
              variant={value === projection ? "secondary" : "ghost"}
              className={value === projection ? undefined : "ui-ghost"}
              aria-pressed={value === projection}
              isDisabled={importing}
              onPress={() => onProjectionChange(value)}
            />
          </span>
        ))}
      </fieldset>
      {hiddenCount > 0 && (
        <p className="text-muted-foreground text-xs">
          {hiddenCount} hidden — their folder no longer exists
        </p>
      )}
      <ActionButton
        label="Cancel"
        variant="ghost"
        className="ui-ghost"
        isDisabled={importing}
        onPress={() => onCancel()}
      />
    </div>
  );
}
