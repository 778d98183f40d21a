/*
 * Stacks a header, the settings when they are open, and the new-job pane. That last pane stays
 * mounted under open settings, so opening or closing them does not reset its component state.
 */
import { NO_DRAG } from "@kyr/agent-ui/layout/title-bar.ts";
import { ActionIconButton } from "@kyr/core/buttons/action-icon-button.tsx";
import { CloseIcon } from "@kyr/icons/icons-24.tsx";
import { SettingsPane } from "../account/account-screens.tsx";
import { closeSettings } from "../jobs/navigation.ts";
import { NewJobPane } from "../jobs/new-job-pane.tsx";
import { settingsOpen, startingJob } from "../shared/screens.ts";
import { useStore } from "../shared/store.ts";
import { type HeaderSurroundings, JobHeading, PaneHeader } from "./pane-header.tsx";

/** The main area while no job is selected: the new-task screen, or the settings over it. */
export function StartPane(header: HeaderSurroundings) {
  const starting = useStore(startingJob);
  const inSettings = useStore(settingsOpen);
  // A job that is starting takes the header before the settings do. With neither, undefined makes
  // PaneHeader fall back to the app's mark and name.
  const heading = inSettings ? <SettingsHeading /> : undefined;
  return (
    <div className="flex min-w-0 flex-1 flex-col">
      <PaneHeader {...header}>
        {starting ? <JobHeading title={starting.title} location={starting.location} /> : heading}
      </PaneHeader>
      {inSettings && <SettingsPane />}
      <NewJobPane />
    </div>
  );
}

/**
 * The header moves the window when the title bar is inline, so the button needs NO_DRAG to receive
 * presses. Its autoFocus brings the keyboard to it when the heading appears.
 */
function SettingsHeading() {
  return (
    <>
      <JobHeading title="Settings" />
      <ActionIconButton
        autoFocus
        icon={CloseIcon}
        variant="ghost"
        size="sm"
        aria-label="Close settings"
        className="ui-ghost -mr-2 ml-auto"
        style={NO_DRAG}
        onPress={closeSettings}
      />
    </>
  );
}
