import { unframeDeskSelection } from "@kyr/agent-protocol/notice-frame.ts";
import { selectedAgentId } from "../shared/selection.ts";
import { deskListing } from "./desk-listing.ts";
import { deskScope } from "./desk-selection.ts";

/**
 * Selects again what an unsent prompt was framed with, unless the person has selected something else
 * or gone to another job.
 */
export function restoreScope(agentId: string, prompt: string): void {
  const { files, folders } = deskScope.get();
  if (agentId !== selectedAgentId.get() || files.size + folders.size > 0) return;
  const { selection } = unframeDeskSelection(prompt);
  const isFolder = (path: string) => path.endsWith("/");
  const paths = selection.filter(isFolder).map((path) => path.slice(0, -1));
  deskScope.set({
    files: new Set(selection.filter((path) => !isFolder(path))),
    folders: new Map(paths.map((path) => [path, folderAt(path)])),
  });
}

function folderAt(path: string) {
  const groups = deskListing.get()?.groups ?? [];
  const known = groups.find(({ folder }) => folder?.path === path)?.folder;
  return known ?? { path, documentCount: 0, countsTruncated: true };
}
