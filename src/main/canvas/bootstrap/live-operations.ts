import type { BootstrapContext } from "./context.ts";
import type { ViewerEngine } from "./viewer-engines.ts";

/** Counts a viewer's edits and records how many of them are saved. */
export interface LiveOperations {
  /** Whether there are unsaved edits, or any since that version. May over-report, but never under-reports. */
  isDirty(since?: unknown): boolean;
  /** `version` is the count before the export: an edit made meanwhile is not covered by it. */
  readBytes(): Promise<{ bytes: unknown; version: number }>;
  markSaved(version: unknown): void;
  stop(): void;
}

/** Runs in canvas pages as source text. Returns the function that starts to count for one viewer. */
export function createLiveOperations({ show, errorWith }: BootstrapContext) {
  const { isInteger } = Number;

  return (engine: ViewerEngine): LiveOperations => {
    let mutations = 0;
    let countedTarget = engine.target();
    let savedAt = 0;
    let highestVersion = -1;
    let lastExport: { at: number; bytes: unknown } | undefined;

    function count(): number {
      const target = engine.target();
      if (target !== countedTarget) mutations += 1;
      countedTarget = target;
      return mutations;
    }

    return {
      stop: engine.watch(() => {
        mutations += 1;
      }),
      isDirty(since) {
        const at = count();
        return at > savedAt && at !== since;
      },
      async readBytes() {
        const at = count();
        const bytes = lastExport?.at === at ? lastExport.bytes : await engine.exportBytes();
        lastExport = { at, bytes };
        if (at > highestVersion) highestVersion = at;
        return { bytes, version: at };
      },
      markSaved(version) {
        if (highestVersion < 0) {
          throw errorWith(
            "markSaved() was called before any readBytes(), so nothing has been exported and no bytes of this document can have been written to disk",
          );
        }
        const isWhole = typeof version === "number" && isInteger(version);
        if (!isWhole || version < 0 || version > highestVersion) {
          throw errorWith(
            `markSaved(${show(version)}) is not a version this viewer handed out — a version is a whole number from 0 to the newest readBytes() returned, ${highestVersion}`,
          );
        }
        savedAt = version;
      },
    };
  };
}
