import { describeError } from "@kyr/agent-protocol/errors.ts";
import { followTranscriptEvents, seedTranscript } from "@kyr/agent-ui/chat/use-transcript.ts";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import type { AgentDescriptor } from "@kyr/desktop-protocol/records.ts";
import type { StartupNotices } from "@kyr/desktop-protocol/results.ts";
import { followAllowance } from "./account/allowance.ts";
import { startAppNotices } from "./account/app-notices.ts";
import { openMenuSettings, restartToUpdate } from "./account/menu-commands.ts";
import { privacy } from "./account/privacy-notice.ts";
import { isAdmitted } from "./account/sign-in.ts";
import { type AgentsChange, routeAppEvents } from "./app-events.ts";
import { selectedCanvas } from "./canvas/canvas-store.ts";
import { startCanvas } from "./canvas/start-canvas.ts";
import { startAnswerAutoOpen } from "./chat/answer-auto-open.ts";
import { chatDocked, startOverlayReports } from "./chat/chat-presentation.ts";
import { startDesk } from "./desk/use-desk.ts";
import { authError, authStatus, modelAuthStatus, modelOptions } from "./shared/account-status.ts";
import {
  liveHostUnavailableToast,
  pushToast,
  recoveredEditsToast,
  reportAs,
  reportIpcError,
  userDataStrandedToast,
} from "./shared/app-toasts.ts";
import { connectDesktop, desktop } from "./shared/desktop.ts";
import { agents, areAgentsListed } from "./shared/jobs.ts";
import { followLostFocus } from "./shared/lost-focus.ts";
import { selectedAgentId, transcript } from "./shared/selection.ts";
import { stopAll, watch } from "./shared/store.ts";

/** Wraps the handler of an answer, so that it does nothing once the window has stopped. */
type WhileRunning = <Value>(handle: (value: Value) => void) => (value: Value) => void;

/**
 * Sends the main window's start-up calls and subscribes to events in the same turn, so that no change
 * is missed, and starts every room's effects. Returns the function that stops all of it.
 */
export function startWindow(ipc: DesktopClient): () => void {
  connectDesktop(ipc);
  let running = true;
  const whileRunning: WhileRunning = (handle) => (value) => running && handle(value);

  // First, because the first screen waits for the sign-in status, and listing the jobs takes longer.
  fetchStatuses(whileRunning);
  const changeAgents = listAgents(whileRunning);
  return stopAll(
    () => {
      running = false;
    },
    routeAppEvents(changeAgents),
    reviveReturnedJobs(whileRunning),
    startAppNotices({ openMenuSettings, restartToUpdate }),
    followTranscriptEvents(ipc, transcript),
    watch(selectedAgentId, (agentId) => seedTranscript(ipc, agentId, transcript)),
    followModelOptions(whileRunning),
    followAllowance(),
    startDesk({ canvas: selectedCanvas, chatDocked }),
    startCanvas(),
    startOverlayReports(),
    startAnswerAutoOpen(),
    followLostFocus(),
  );
}

/** Fetches the list of jobs. Changes that arrive earlier are buffered and then applied to it. */
function listAgents(whileRunning: WhileRunning): (change: AgentsChange) => void {
  let held: AgentsChange[] | undefined = [];
  desktop()
    .listAgents()
    .catch((error) => {
      reportIpcError("listAgents", error);
      return [];
    })
    .then(
      whileRunning((listed: readonly AgentDescriptor[]) => {
        const changes = held ?? [];
        held = undefined;
        agents.set(changes.reduce((list, change) => change(list), listed));
        areAgentsListed.set(true);
      }),
    );
  return (change) => (held ? held.push(change) : agents.update(change));
}

/** Each time the person comes back to the window, jobs whose missing folder is there again can be opened. */
function reviveReturnedJobs(whileRunning: WhileRunning): () => void {
  const isGone = ({ status }: AgentDescriptor) => status === "disappeared";
  const revive = whileRunning((listed: readonly AgentDescriptor[]) => {
    const byId = new Map(listed.map((agent) => [agent.id, agent]));
    agents.update((list) =>
      list.map((agent) => (isGone(agent) ? (byId.get(agent.id) ?? agent) : agent)),
    );
  });
  const onFocus = () => {
    if (agents.get().some(isGone)) desktop().listAgents().then(revive, reportAs("listAgents"));
  };
  window.addEventListener("focus", onFocus);
  return () => window.removeEventListener("focus", onFocus);
}

function fetchStatuses(whileRunning: WhileRunning): void {
  const ipc = desktop();
  ipc.getAuthStatus().then(
    // Whoever was let in by an announced status may have edits by now, so only another announcement ends that.
    whileRunning((status) => authStatus.update((announced) => announced ?? status)),
    whileRunning((error) => {
      reportIpcError("getAuthStatus", error);
      if (!isAdmitted.get()) authError.set(describeError(error));
    }),
  );
  ipc.getModelAuthStatus().then(whileRunning(modelAuthStatus.set), reportAs("getModelAuthStatus"));
  ipc.getStartupNotices().then(whileRunning(showStartupNotices), reportAs("getStartupNotices"));
  ipc.getPrivacyPreferences().then(whileRunning(privacy.set), reportAs("getPrivacyPreferences"));
}

function showStartupNotices(notices: StartupNotices): void {
  const { liveHost, strandedUserData, recoveredEdits } = notices;
  if (liveHost.failure !== null) pushToast(liveHostUnavailableToast(liveHost.failure));
  if (strandedUserData !== null) pushToast(userDataStrandedToast(strandedUserData));
  for (const { path, copy } of recoveredEdits) pushToast(recoveredEditsToast(path, copy));
}

/** Lists the models now and after each change of the model sign-in. Only the last answer counts. */
function followModelOptions(whileRunning: WhileRunning): () => void {
  return watch(modelAuthStatus, (status) => {
    desktop()
      .listModelOptions()
      .then(
        whileRunning((options) => status === modelAuthStatus.get() && modelOptions.set(options)),
        reportAs("listModelOptions"),
      );
  });
}
