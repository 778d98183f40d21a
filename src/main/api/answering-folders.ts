import { resolve } from "node:path";
import type { DesktopApi, DesktopMethodName } from "@kyr/desktop-protocol/methods.ts";
import { assertAnswers } from "@kyr/node-kit/folder-state.ts";

/** Finds a path in the folder of a job; none when the job is unknown. */
type InJob = (agentId: string, subpath?: string) => string[];

type UsedPaths = {
  [Name in DesktopMethodName]?: (inJob: InJob, ...args: Parameters<DesktopApi[Name]>) => string[];
};

/**
 * The methods that use folders and documents of the person, and which. Those that only control a job
 * are not among them: a job whose folder doesn't answer can be stopped, closed and deleted. Methods that
 * later calls must not overtake ask the folder themselves, once they have taken their turn.
 */
const USED_PATHS: UsedPaths = {
  createAgent: (_, request) => {
    if ("workspaceRoot" in request) return [request.workspaceRoot];
    return "documents" in request ? request.documents : [];
  },
  importExternalSession: (_, _source, _file, workdir) => [workdir],

  fsExists: (inJob, agentId, path) => inJob(agentId, path),
  readFileBytes: (inJob, agentId, path) => inJob(agentId, path),
  readDocumentBytes: (inJob, agentId, path) => inJob(agentId, path),
  listDocumentVersions: (inJob, agentId, path) => inJob(agentId, path),
  readDocumentVersion: (inJob, agentId, path) => inJob(agentId, path),
  restoreDocumentVersion: (inJob, agentId, path) => inJob(agentId, path),
  resolveCitationBlock: (inJob, agentId, path) => inJob(agentId, path),
  resolveCitationBlocks: (inJob, agentId, path) => inJob(agentId, path),
  openViewerDocument: (inJob, agentId, path) => inJob(agentId, path),

  deskListing: (_, folder) => [folder],
  documentThumbnail: (_, path) => [path],
  checkDocuments: (_, paths) => paths,
  importDroppedDocuments: (_, paths) => paths,
};

/**
 * The same methods, but those that use a folder or document first make sure that it answers, and
 * otherwise fail with an error that names it.
 */
export function withAnsweringFolders(
  api: DesktopApi,
  workspaceRootByAgent: ReadonlyMap<string, string>,
): DesktopApi {
  const inJob: InJob = (agentId, subpath = "") => {
    const root = workspaceRootByAgent.get(agentId);
    return root === undefined ? [] : [resolve(root, subpath)];
  };
  const guarded = Object.entries(USED_PATHS).map(([name, usedPaths]) => {
    const method = api[name as DesktopMethodName] as (...args: unknown[]) => Promise<unknown>;
    const pathsOf = usedPaths as (inJob: InJob, ...args: unknown[]) => string[];
    return [
      name,
      async (...args: unknown[]) => {
        await Promise.all(pathsOf(inJob, ...args).map(assertAnswers));
        return method(...args);
      },
    ];
  });
  return { ...api, ...Object.fromEntries(guarded) };
}
