import { type BundleService, createBundleService } from "@kyr/runtime-contract/bundle-service.ts";

export type JobRegister = ReturnType<typeof createJobRegister>;

/**
 * Knows from memory where each job works, and keeps one service for the document bundles there. A
 * job is entered when it is listed, started or opened, and stays until it is deleted.
 */
export function createJobRegister(docbundlesDir: string) {
  const workspaceRootByAgent = new Map<string, string>();
  const bundleServiceByAgent = new Map<string, BundleService>();

  function requireWorkspaceRoot(agentId: string): string {
    const root = workspaceRootByAgent.get(agentId);
    if (root === undefined) {
      throw new Error(`no workspace root registered for agent ${agentId}`);
    }
    return root;
  }

  return {
    workspaceRootByAgent,
    requireWorkspaceRoot,

    /** The document bundles of a job's workspace. */
    bundleServiceForAgent(agentId: string): BundleService {
      const known = bundleServiceByAgent.get(agentId);
      if (known) return known;
      const workdir = requireWorkspaceRoot(agentId);
      const service = createBundleService({
        workdir,
        docbundlesRoot: docbundlesDir,
        providers: [],
      });
      bundleServiceByAgent.set(agentId, service);
      return service;
    },

    forgetJob(agentId: string): void {
      workspaceRootByAgent.delete(agentId);
      bundleServiceByAgent.delete(agentId);
    },
  };
}
