import { NewJobComposer } from "@kyr/agent-ui/inbox/new-job-composer.tsx";
import type { NewJobComposerProps } from "@kyr/agent-ui/inbox/start-screen-props.ts";
import { StartingJob } from "@kyr/agent-ui/inbox/starting-job.tsx";
import { useIsCoveredByDialog } from "@kyr/agent-ui/lib/covering-dialogs.ts";
import { fileLinkTarget } from "@kyr/desktop-protocol/external-links.ts";
import { useEffect } from "react";
import { setViewerCovered } from "../canvas/viewer-mount.ts";
import { deskThumbnail } from "../desk/desk-listing.ts";
import { defaultModel, modelOptions } from "../shared/account-status.ts";
import { reportAs, reportIpcError } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { checkDroppedFiles, chooseDocument } from "../shared/dropped-files.ts";
import {
  composerGeneration,
  initialDocument,
  settingsOpen,
  startingJob,
} from "../shared/screens.ts";
import { useStore } from "../shared/store.ts";
import { importExternalSession, openImportedClaudeCodeSession } from "./job-import.ts";
import { createJobFromComposer, newTaskRequest } from "./job-start.ts";
import { openSettings } from "./navigation.ts";
import { deskPreviewHost } from "./preview-host.ts";
import { recentFolders } from "./recent-folders.ts";

/** The callbacks that connect the start screen to the main process and the rest of the window. */
const HOST: NewJobComposerProps = {
  onCreate: createJobFromComposer,
  onBrowse: () =>
    desktop()
      .chooseWorkspaceRoot()
      .catch((error) => {
        reportIpcError("chooseWorkspaceRoot", error);
        return null;
      }),
  onPrepareSample: () =>
    desktop()
      .prepareSampleAgreement()
      .catch((error) => {
        reportIpcError("prepareSampleAgreement", error);
        throw error;
      }),
  onChooseDocument: () => chooseDocument(desktop()),
  onDropDocuments: (files) => checkDroppedFiles(desktop(), files),
  onInitialDocumentUsed: () => initialDocument.set(undefined),
  onOpenDocument: (path) =>
    desktop().openExternalLink(fileLinkTarget(path)).catch(reportAs("openExternalLink")),
  onOpenMcpServers: () => openSettings("mcp-servers"),
  onDeskListing: (...request) => desktop().deskListing(...request),
  onThumbnail: deskThumbnail,
  preview: deskPreviewHost,
  onListExternalSessions: (source) => desktop().listExternalSessions(source),
  onImportExternalSession: importExternalSession,
  onOpenImportedClaudeCodeSession: openImportedClaudeCodeSession,
};

/** The start screen. Behind the settings it stays mounted, with its draft, and takes no drops. */
export function NewJobPane() {
  const isCovered = useStore(settingsOpen);
  const starting = useStore(startingJob);
  const isUnderDialog = useIsCoveredByDialog();
  useEffect(() => {
    if (!isUnderDialog) return;
    setViewerCovered(true);
    return () => setViewerCovered(false);
  }, [isUnderDialog]);
  return (
    <div hidden={isCovered} className="flex h-full min-h-0 flex-1 flex-col">
      <NewJobComposer
        key={useStore(composerGeneration)}
        {...HOST}
        onDropDocuments={isCovered ? undefined : HOST.onDropDocuments}
        initialDocument={useStore(initialDocument)}
        request={newTaskRequest()}
        starting={starting && <StartingJob firstMessage={starting.firstMessage} />}
        recentFolders={useStore(recentFolders)}
        modelOptions={useStore(modelOptions)}
        defaultModel={useStore(defaultModel)}
      />
    </div>
  );
}
