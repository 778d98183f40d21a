import type { CitationResolution } from "@kyr/desktop-protocol/grounding.ts";
import { useCallback, useContext, useEffect, useMemo, useState, useSyncExternalStore } from "react";
import { type CitationChecks, CitationChecksContext } from "./citation-contexts.ts";
import { GroundingBatch, groundingKey, type ResolveGrounding } from "./grounding-batch.ts";

/**
 * The grounding batch for a resolver. A new resolver starts with no results, so every mark requests
 * its own again.
 */
export function useGroundingBatch(
  resolve: ResolveGrounding | undefined,
): GroundingBatch | undefined {
  const batch = useMemo(() => resolve && new GroundingBatch(resolve), [resolve]);
  useEffect(() => batch?.mount(), [batch]);
  return batch;
}

/** Asks for the grade of a citation once its text is complete. Without a block there is none. */
export function useCitationGrounding(
  docPath: string,
  blockId: string | undefined,
  claim: string | undefined,
): CitationResolution | undefined {
  const { grounding, streaming, source = "" } = useContext(CitationChecksContext);
  const key = blockId === undefined ? undefined : groundingKey(docPath, blockId, claim);
  useEffect(() => {
    if (streaming || key === undefined || blockId === undefined) return;
    grounding?.requestGrounding(key, docPath, claim ? { blockId, claim } : { blockId }, source);
  }, [grounding, streaming, source, key, docPath, blockId, claim]);
  const subscribe = useCallback(
    (listener: () => void) => grounding?.subscribe(listener) ?? (() => {}),
    [grounding],
  );
  return useSyncExternalStore(subscribe, () => (key ? grounding?.get(key) : undefined));
}

type Presence = "unknown" | "present" | "missing";
type CheckPath = NonNullable<CitationChecks["checkPath"]>;

/** Whether a cited document is in the workspace. The last answer holds until the next one arrives. */
export function useCitationPresence(docPath: string): Presence {
  const { checkPath, streaming } = useContext(CitationChecksContext);
  const [presence, setPresence] = useState<Presence>("unknown");
  useEffect(() => {
    if (!checkPath || streaming) return;
    let isCurrent = true;
    void sharedPresenceCheck(checkPath, docPath).then((answer) => isCurrent && setPresence(answer));
    return () => {
      isCurrent = false;
    };
  }, [checkPath, streaming, docPath]);
  return presence;
}

const runningChecks = new WeakMap<CheckPath, Map<string, Promise<Presence>>>();

/** An answer may cite one document a thousand times; its marks share the check that is under way. */
function sharedPresenceCheck(checkPath: CheckPath, docPath: string): Promise<Presence> {
  const running = runningChecks.get(checkPath) ?? new Map<string, Promise<Presence>>();
  runningChecks.set(checkPath, running);
  const check =
    running.get(docPath) ??
    checkPresence(checkPath, docPath).finally(() => running.delete(docPath));
  running.set(docPath, check);
  return check;
}

async function checkPresence(checkPath: CheckPath, docPath: string): Promise<Presence> {
  try {
    return (await checkPath(docPath)).exists ? "present" : "missing";
  } catch (error) {
    console.error(`[chat] citation presence check failed for ${docPath}`, error);
    return "unknown";
  }
}
