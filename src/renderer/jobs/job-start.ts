import { classifyDocument } from "@kyr/agent-protocol/documents.ts";
import { unframeDeskSelection } from "@kyr/agent-protocol/notice-frame.ts";
import type { ModelChoice, WorkspaceChoice } from "@kyr/agent-ui/inbox/start-screen-props.ts";
import type { Draft } from "@kyr/agent-ui/lib/draft.ts";
import { MESSAGE_FIELD, NEW_TASK } from "@kyr/desktop-protocol/typed-words.ts";
import { openDocument } from "../canvas/canvas-operations.ts";
import { whileSending } from "../chat/messages-under-way.ts";
import { restoreScope } from "../desk/unsent-scope.ts";
import { reportAs, reportIpcError } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { chooseDocument } from "../shared/dropped-files.ts";
import {
  ADDED_FILES_LABEL,
  EMPTY_WORKSPACE_LABEL,
  folderLocation,
  lastPathSegment,
} from "../shared/job-location.ts";
import { keptDrafts } from "../shared/kept-words.ts";
import { type JobLocation, startingJob } from "../shared/screens.ts";
import { selectedAgentId } from "../shared/selection.ts";
import { openNewDesk, selectAgent, watchScreen } from "./navigation.ts";
import { carryPreview } from "./preview-host.ts";

/**
 * Creates a job with the document that was being previewed, shows it if the person still waits for it,
 * and sends its first message. If that fails, the person finds their words where they left them.
 */
export async function createJobFromComposer(
  title: string,
  workspace: WorkspaceChoice,
  firstMessage: string,
  model: ModelChoice | undefined,
  unsafe: boolean,
  previewPath?: string,
): Promise<void> {
  const starting = { title, location: locationOf(workspace), firstMessage };
  startingJob.set(starting);
  try {
    const { id } = await desktop().createAgent({
      title,
      ...workspaceOptions(workspace),
      ...(model && { model: model.modelId, thinkingLevel: model.thinkingLevel }),
      ...(unsafe && { unsafe }),
    });
    const docPath = previewPath && startedDocumentPath(workspace, previewPath);
    // The person may have gone on to something else.
    if (startingJob.get() === starting && selectedAgentId.get() === undefined) {
      if (docPath) carryPreview(previewPath);
      selectAgent(id, { alreadyLive: true });
    }
    if (docPath) void openDocument(id, docPath, classifyDocument(docPath));
    sendFirstMessage(id, firstMessage);
  } catch (error) {
    reportIpcError("createAgent", error);
  }
  if (startingJob.get() === starting) startingJob.set(undefined);
}

/** The path by which a new job names a previewed file; undefined when that can't be known. */
export function startedDocumentPath(workspace: WorkspaceChoice, file: string): string | undefined {
  if ("folder" in workspace) {
    const prefix = `${workspace.folder.replace(/(?<![/\\])[/\\]+$/, "")}/`;
    return file.startsWith(prefix) ? file.slice(prefix.length) : undefined;
  }
  if (!("documents" in workspace)) return undefined;
  const name = linkNameOf(file);
  const namesakes = workspace.documents.filter(
    (path) => linkNameOf(path).toLowerCase() === name.toLowerCase(),
  );
  return namesakes.length === 1 ? name : undefined;
}

/** Lets the person choose a document, and opens the start screen with it if they are still at the job. */
export function openPersonalFile(): void {
  const isAtJob = watchScreen();
  chooseDocument(desktop()).then((file) => {
    if (file !== null && isAtJob()) openNewDesk(file);
  }, reportAs("chooseDocument"));
}

/** The request that the person is writing for a new task. */
export function newTaskRequest(): Draft {
  return keptDrafts(desktop(), NEW_TASK)(MESSAGE_FIELD);
}

/** The request is the job's from now on: if it can't be sent, it waits in the job's composer. */
function sendFirstMessage(agentId: string, message: string): void {
  const send = () => desktop().sendPrompt(agentId, message);
  whileSending(agentId, send, message).catch((error) => {
    reportIpcError("sendPrompt", error);
    restoreScope(agentId, message);
  });
  const request = newTaskRequest();
  if (request.read().trim() === unframeDeskSelection(message).text) request.set("");
}

/** The name under which a job's folder links a document, unless another one has taken it. */
function linkNameOf(path: string): string {
  return lastPathSegment(path).replace(/^\.+/, "");
}

function locationOf(workspace: WorkspaceChoice): JobLocation {
  if ("folder" in workspace) return folderLocation(workspace.folder);
  return { label: "documents" in workspace ? ADDED_FILES_LABEL : EMPTY_WORKSPACE_LABEL };
}

function workspaceOptions(workspace: WorkspaceChoice) {
  if ("folder" in workspace) return { workspaceRoot: workspace.folder };
  return "empty" in workspace ? {} : workspace;
}
