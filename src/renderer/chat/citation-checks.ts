import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import type { GroundingQuery } from "@kyr/desktop-protocol/grounding.ts";
import { useEffect, useMemo, useState } from "react";

/**
 * The checks by which a chat grades its citations, and finds those of missing files. The chat repeats
 * them whenever the functions are new, which they are for each new generation of the job's files.
 */
export function useCitationChecks(ipc: DesktopClient, agentId: string, generation: number) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the generation renews the functions
  return useMemo(
    () => ({
      checkPath: (docPath: string) => ipc.fsExists(agentId, docPath),
      resolveGrounding: (docPath: string, queries: GroundingQuery[]) =>
        ipc.resolveCitationBlocks(agentId, docPath, queries),
    }),
    [ipc, agentId, generation],
  );
}

/** Counts the file changes in a job's folder. Another job goes on from the same count. */
export function useFsGeneration(ipc: DesktopClient, agentId: string | undefined): number {
  const [generation, setGeneration] = useState(0);
  useEffect(() => {
    if (agentId === undefined) return;
    return ipc.on((event) => {
      if (event.type === "fs-changed" && event.agentId === agentId) setGeneration((n) => n + 1);
    });
  }, [ipc, agentId]);
  return generation;
}
