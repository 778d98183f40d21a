import type { SettingsSectionId } from "@kyr/agent-ui/settings/sections.ts";
import { withDirtyCheckThen } from "../canvas/dirty-check.ts";
import { beginChoice, countChoice, isTextWaiting } from "../canvas/document-keyboard.ts";
import { reportAs } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { findAgent } from "../shared/jobs.ts";
import {
  composerGeneration,
  initialDocument,
  settingsInitialSection,
  settingsOpen,
  settingsRequestId,
  startingJob,
} from "../shared/screens.ts";
import { selectedAgentId } from "../shared/selection.ts";

// The one place that switches the main area between a job, the new-task screen and the settings.

interface SelectOptions {
  /** The job was just created, imported or resumed, so it needs no resume. */
  alreadyLive?: boolean;
}

/** Shows a job, once what is on screen may be left. A job whose folder is gone can't be shown. */
export function selectAgent(agentId: string, options: SelectOptions = {}): void {
  if (findAgent(agentId)?.status === "disappeared") return;
  const show = () => showAgent(agentId, options);
  if (agentId === selectedAgentId.get()) {
    // Another one may have been chosen before, and still wait for a save.
    void beginChoice();
    show();
  } else void goTo(show);
}

/**
 * Shows a fresh new-task screen, which starts with the given document if there is one. Resolves when that is done,
 * or the person stays.
 */
export function openNewDesk(file?: string): Promise<unknown> {
  return goTo(() => {
    selectedAgentId.set(undefined);
    initialDocument.set(file);
    composerGeneration.update((generation) => generation + 1);
    startingJob.set(undefined);
    settingsOpen.set(false);
  });
}

/** Shows an empty new-task screen. */
export function startNewJob(): Promise<unknown> {
  return openNewDesk();
}

/** Leaves the selected job and shows the settings. */
export function openSettings(section: SettingsSectionId = "mcp-servers"): Promise<unknown> {
  return goTo(() => {
    settingsInitialSection.set(section);
    settingsRequestId.update((id) => id + 1);
    selectedAgentId.set(undefined);
    startingJob.set(undefined);
    settingsOpen.set(true);
  });
}

/** Returns a function that tells whether the person has stayed at the screen that they see now. */
export function watchScreen(): () => boolean {
  const read = () => [selectedAgentId.get(), composerGeneration.get(), settingsOpen.get()].join();
  const screen = read();
  return () => read() === screen;
}

/** Uncovers the new-task screen, with its draft. */
export function closeSettings(): void {
  settingsOpen.set(false);
}

/** Takes a job that is being deleted off the screen, without asking about unsaved edits. */
export function deselectAgent(agentId: string): void {
  if (selectedAgentId.get() === agentId) selectedAgentId.set(undefined);
}

/** Shows another screen once this one may be left, unless the person has chosen again by then. */
async function goTo(show: () => void): Promise<unknown> {
  // What was typed for a document of this job belongs there, so that comes on screen before. If nothing waits, the
  // other screen comes at once: whoever starts a job opens its document right after this call.
  const isLatest = isTextWaiting() ? await beginChoice() : countChoice();
  return withDirtyCheckThen(() => {
    if (isLatest()) show();
  });
}

function showAgent(agentId: string, { alreadyLive }: SelectOptions): void {
  // The resume goes out before the selection fetches the transcript: the main process holds that
  // fetch back only for a resume that is already under way.
  const needsResume = !alreadyLive && findAgent(agentId)?.status === "idle-resumable";
  const resumed = needsResume ? desktop().resumeAgent(agentId) : Promise.resolve();
  selectedAgentId.set(agentId);
  settingsOpen.set(false);
  resumed.then(
    () => desktop().markSeen(agentId).catch(reportAs("markSeen")),
    reportAs("resumeAgent"),
  );
}
