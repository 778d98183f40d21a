/*
 * Lets the user switch between the revisions of a PDF and cut the file back to one of them. The
 * toolbar derives its text from the version listing and the mount report, while the selected
 * version stays with the parent and changes through onSelectVersion. Restoring takes two steps:
 * pressing the button stores the displayed summary in useRestore, and the card that then appears
 * sends the request. Success selects the current file and reloads the listing; failure goes to the
 * panel's error line.
 */
import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import type { RestoredVersion } from "@kyr/desktop-protocol/results.ts";
import { type ReactNode, useEffect, useId, useRef, useState } from "react";
import { Badge } from "../components/badge.tsx";
import { Card, CardDescription, CardFooter, CardHeader, CardTitle } from "../components/card.tsx";
import { errorMessage } from "../lib/error-message.ts";
import type { MountReport } from "./shared/mounted.ts";
import { useReportedFlag } from "./use-reported-flag.ts";
import { describeShownVersion, useVersionListing, type VersionSummary } from "./version-listing.ts";
import { VersionPicker } from "./version-picker.tsx";

export interface VersionToolbarProps {
  /** The historical revision on screen; absent for the current file. */
  readonly version?: number | undefined;
  readonly mount: MountReport;
  readonly listVersions: () => Promise<readonly VersionSummary[]>;
  /** Shows a revision, or without one the current file. */
  readonly onSelectVersion: (version: number | undefined) => void;
  /**
   * Takes the hash of the chosen revision and the length of the listing on screen, so the request
   * names the state that the user confirmed. A set agentNoticeError in the result means that the
   * file was restored but the agent was not told.
   */
  readonly restoreVersion: (
    version: number,
    expectedHash: string,
    expectedRevisionCount: number,
  ) => Promise<Pick<RestoredVersion, "agentNoticeError">>;
  /** Sets or clears the panel's error line. */
  readonly onError: (message: string | undefined) => void;
  /** Changes whenever the job's files change. */
  readonly refreshToken: number;
  readonly onPickerOpenChange: (open: boolean) => void;
}

/** The row above a PDF that shows its earlier revisions and cuts the file back to one. */
export function VersionToolbar(props: VersionToolbarProps) {
  const { version, onSelectVersion, refreshToken } = props;
  const { listing, reloads, reload, retry } = useVersionListing(props.listVersions, refreshToken);
  const { label, shown, mayNotBeNewest } = describeShownVersion(listing, version, props.mount);
  const versions = listing.phase === "ready" ? listing.versions : [];
  // Finds nothing for the current file, where version is undefined, or while the listing is not
  // ready, so the restore button appears only for a listed historical revision.
  const displayed = versions.find((summary) => summary.version === version);

  const [pickerOpen, setPickerOpen] = useState(false);
  // Setting state during render makes React render again before it commits, so the picker does not
  // stay open over a listing that is no longer ready.
  if (pickerOpen && listing.phase !== "ready") setPickerOpen(false);
  useReportedFlag(pickerOpen, props.onPickerOpenChange);

  // The string joins what the confirmation depends on. If the shown revision, the selected
  // version, the refresh token or the reload count changes, the question on screen may no longer
  // hold and is withdrawn.
  const restore = useRestore(props, `${shown} ${version} ${refreshToken} ${reloads}`, reload);
  function showCurrent() {
    // The button that was pressed goes away.
    restore.focusPicker();
    onSelectVersion(undefined);
  }
  return (
    <div data-testid="version-toolbar" className="shrink-0 border-b">
      <div className="flex min-h-10 flex-wrap items-center gap-x-2 gap-y-1 px-3 py-1.5">
        <VersionPicker
          ref={restore.picker}
          {...{ listing, label, shown }}
          isOpen={pickerOpen}
          onOpenChange={setPickerOpen}
          onSelect={onSelectVersion}
        />
        <div role="status" className="flex flex-wrap items-center gap-2 empty:absolute">
          {mayNotBeNewest && (
            <>
              <Badge variant="outline">May not be the newest version</Badge>
              <GhostButton label="Show newest version" onPress={showCurrent} />
            </>
          )}
        </div>
        {version !== undefined && (
          <>
            <Badge variant="secondary">Read-only — historical version</Badge>
            <GhostButton label="Back to current" onPress={showCurrent} />
          </>
        )}
        {displayed && (
          <ActionButton
            ref={restore.button}
            label="Restore this version"
            className="ui-compact"
            onPress={() => {
              setPickerOpen(false);
              restore.ask(displayed);
            }}
          />
        )}
        {restore.agentNoticeError !== undefined && (
          <Alert>
            {`Restored, but this agent was not told (${restore.agentNoticeError}). It may still be working from the document as it was before.`}
          </Alert>
        )}
        {listing.phase === "error" && (
          <>
            <Alert>{listing.message}</Alert>
            <ActionButton
              variant="secondary"
              label="Retry"
              className="ui-compact"
              onPress={retry}
            />
          </>
        )}
      </div>
      {restore.confirming && (
        <RestoreConfirmation
          version={restore.confirming.version}
          revisionCount={versions.length}
          restoring={restore.restoring}
          onRestore={() => restore.confirm(versions.length)}
          onCancel={restore.close}
        />
      )}
    </div>
  );
}

/** Runs a restore after a confirmation. A change of `situation` dismisses the confirmation. */
function useRestore(props: VersionToolbarProps, situation: string, onRestored: () => void) {
  // Holds a copy of the summary together with the situation in which it was asked about; undefined
  // means that no confirmation is open.
  const [confirming, setConfirming] = useState<VersionSummary & { situation: string }>();
  const [restoring, setRestoring] = useState(false);
  const [agentNoticeError, setAgentNoticeError] = useState<string>();
  // Compares during render, so an outdated confirmation is dropped before it reaches the screen. A
  // request already sent goes on, because confirmRestore works from the values of its own render.
  if (confirming && confirming.situation !== situation) setConfirming(undefined);

  const button = useRef<HTMLElement>(null);
  const picker = useRef<HTMLDivElement>(null);
  const focusPicker = () => picker.current?.querySelector("button")?.focus();
  const exists = useExistence();

  function close() {
    setConfirming(undefined);
    // The restore button is absent once no listed revision is displayed, and the ref is then null;
    // the picker takes the focus so that keyboard users keep their place.
    if (button.current) button.current.focus();
    else focusPicker();
  }

  async function confirmRestore(revisionCount: number) {
    if (!confirming) return;
    setRestoring(true);
    setAgentNoticeError(undefined);
    props.onError(undefined);
    try {
      const result = await props.restoreVersion(confirming.version, confirming.hash, revisionCount);
      // The toolbar may have been unmounted during the request, for instance by a switch to
      // another document. Selecting a version or moving the focus would then disturb what the user
      // is looking at now.
      if (!exists.current) return;
      setConfirming(undefined);
      // The restore button goes away with the historical version.
      focusPicker();
      props.onSelectVersion(undefined);
      onRestored();
      setAgentNoticeError(result.agentNoticeError);
    } catch (error) {
      if (!exists.current) return;
      close();
      props.onError(errorMessage(error));
    } finally {
      // Runs after the early returns too, and after a failure it makes the dialog's buttons usable
      // for the next attempt.
      setRestoring(false);
    }
  }

  const ask = (summary: VersionSummary) => setConfirming({ ...summary, situation });
  return {
    confirming,
    restoring,
    agentNoticeError,
    button,
    picker,
    focusPicker,
    ask,
    close,
    confirm: confirmRestore,
  };
}

/** A ref that is true while the component is mounted. */
function useExistence() {
  const exists = useRef(false);
  // The effect sets true itself instead of relying on an initial value, so the ref is right again
  // when React's Strict Mode runs cleanup and setup a second time.
  useEffect(() => {
    exists.current = true;
    return () => {
      exists.current = false;
    };
  }, []);
  return exists;
}

interface RestoreConfirmationProps {
  readonly version: number;
  /**
   * The length of the listing, taken as the number of the newest revision: for version 3 of 5 the
   * text says that revisions 4–5 will be removed.
   */
  readonly revisionCount: number;
  /**
   * While true, both buttons are disabled and Escape is ignored, so the user can neither cancel
   * nor confirm again during a request.
   */
  readonly restoring: boolean;
  readonly onRestore: () => void;
  readonly onCancel: () => void;
}

function RestoreConfirmation(props: RestoreConfirmationProps) {
  const { version, revisionCount, restoring, onRestore, onCancel } = props;
  const [titleId, descriptionId] = [useId(), useId()];
  return (
    <Card
      role="alertdialog"
      aria-labelledby={titleId}
      aria-describedby={descriptionId}
      className="motion-content-enter mx-3 mb-3"
      onKeyDownCapture={({ key }) => key === "Escape" && !restoring && onCancel()}
    >
      <CardHeader>
        <CardTitle id={titleId} aria-level={2}>{`Cut back to revision ${version}?`}</CardTitle>
        <CardDescription id={descriptionId}>
          {`Revisions ${version + 1}–${revisionCount} will be removed from the file. This cannot be undone.`}
        </CardDescription>
      </CardHeader>
      <CardFooter>
        <ActionButton
          label="Restore"
          className="ui-compact"
          autoFocus
          isDisabled={restoring}
          onPress={onRestore}
        />
        <GhostButton label="Cancel" isDisabled={restoring} onPress={onCancel} />
      </CardFooter>
    </Card>
  );
}

function GhostButton(props: { label: string; isDisabled?: boolean; onPress: () => void }) {
  return <ActionButton {...props} variant="ghost" className="ui-compact ui-ghost" />;
}

function Alert({ children }: { children: ReactNode }) {
  return (
    <p role="alert" className="wrap-anywhere min-w-40 flex-1 text-support-error-strong text-xs">
      {children}
    </p>
  );
}
