import type { RecentFolder } from "@kyr/agent-ui/files/recent-desk.tsx";
import { agents } from "../shared/jobs.ts";
import { derive } from "../shared/store.ts";

const RECENT_FOLDER_LIMIT = 4;

/** The person's own folders in which jobs have worked, the most recent first. */
export const recentFolders = derive([agents], (all): RecentFolder[] => {
  const inFolders = all
    .filter(({ emptyWorkspace, linkedFiles }) => !emptyWorkspace && !linkedFiles)
    .sort((a, b) => b.lastActivityAt - a.lastActivityAt);
  return [...Map.groupBy(inFolders, ({ workspaceRoot }) => workspaceRoot)]
    .slice(0, RECENT_FOLDER_LIMIT)
    .map(([path, [latest]]) => ({ path, lastUsedAt: latest!.lastActivityAt }));
});
