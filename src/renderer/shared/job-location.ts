import { baseName } from "@kyr/agent-ui/lib/base-name.ts";
import type { AgentDescriptor } from "@kyr/desktop-protocol/records.ts";
import type { JobLocation } from "./screens.ts";

/** The location of a job that works on documents picked one by one. */
export const ADDED_FILES_LABEL = "Added files";

/** The location of a job whose workspace the app made. */
export const EMPTY_WORKSPACE_LABEL = "Task workspace";

/** The last segment of a path, whatever separators it has and ends in. */
export const lastPathSegment = baseName;

/** The location of a job that works in a folder of the person's own. */
export function folderLocation(root: string): JobLocation {
  return { label: lastPathSegment(root), fullPath: root };
}

export function locationOf({
  emptyWorkspace,
  linkedFiles,
  workspaceRoot,
}: AgentDescriptor): JobLocation {
  if (emptyWorkspace) return { label: EMPTY_WORKSPACE_LABEL };
  return linkedFiles ? { label: ADDED_FILES_LABEL } : folderLocation(workspaceRoot);
}
