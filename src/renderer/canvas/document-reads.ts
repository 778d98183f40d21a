import type { DocumentEntry } from "@kyr/agent-ui/viewer/shared/canvas.ts";
import type { MountReport } from "@kyr/agent-ui/viewer/shared/mounted.ts";
import type { LoadedBytes, LoadPurpose } from "@kyr/agent-ui/viewer/text/text-session.ts";
import type { DocumentVersion, RestoredVersion } from "@kyr/desktop-protocol/results.ts";
import { desktop } from "../shared/desktop.ts";
import { selectedAgentId } from "../shared/selection.ts";
import { withMount } from "./canvas.ts";
import { updateCanvas } from "./canvas-store.ts";
import { onScreen, updateOnScreen } from "./on-screen.ts";

/** The bytes and the revisions of the selected job's documents. */

function jobFor(operation: string): string {
  const agentId = selectedAgentId.get();
  if (agentId === undefined) throw new Error(`${operation}: no document open`);
  return agentId;
}

/** Notes on a job's top tab which revision its viewer was given, if it still shows that document. */
export function recordMount(
  agentId: string,
  document: Pick<DocumentEntry, "docPath" | "version">,
  mount: MountReport,
): void {
  updateCanvas(agentId, (canvas) => withMount(canvas, document, mount));
}

/** Reads a document, or one of its revisions, for an in-page viewer. */
export async function loadBytes(
  docPath: string,
  version: number | undefined,
  purpose: LoadPurpose,
): Promise<LoadedBytes> {
  const agentId = jobFor("loadBytes");
  if (version !== undefined) {
    const bytes = await desktop().readDocumentVersion(agentId, docPath, version);
    recordMount(agentId, { docPath, version }, { known: true, version });
    return { bytes };
  }
  if (purpose === "read-through") return desktop().readDocumentBytes(agentId, docPath);
  const document = onScreen.get()?.document;
  const opened = await desktop()
    .openDocumentBytes(agentId, docPath)
    .catch((error) => {
      updateOnScreen(document, { hasFailedToLoad: true });
      throw error;
    });
  updateOnScreen(document, { opensWithEdits: opened.hasUnsavedEdits === true });
  const mount: MountReport =
    opened.version === undefined ? { known: false } : { known: true, version: opened.version };
  recordMount(agentId, { docPath }, mount);
  return opened;
}

/** Lists a PDF's revisions, with a clear error message when its file is gone. */
export async function listVersions(docPath: string): Promise<DocumentVersion[]> {
  const agentId = jobFor("listVersions");
  try {
    return await desktop().listDocumentVersions(agentId, docPath);
  } catch (error) {
    const file = await desktop()
      .fsExists(agentId, docPath)
      .catch(() => undefined);
    if (file?.exists !== false) throw error;
    throw new Error(`${docPath} was deleted or moved, so its history cannot be read.`);
  }
}

/** Cuts a PDF back to a revision, unless the file differs from what the person was shown. */
export async function restoreVersion(
  docPath: string,
  version: number,
  expectedHash: string,
  expectedRevisionCount: number,
): Promise<RestoredVersion> {
  const agentId = jobFor("restoreVersion");
  return desktop().restoreDocumentVersion(
    agentId,
    docPath,
    version,
    expectedHash,
    expectedRevisionCount,
  );
}
