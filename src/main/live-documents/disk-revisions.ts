import { resolve } from "node:path";
import type { AgentWrite } from "@kyr/agent-protocol/live-document.ts";
import type { DiskRevision } from "@kyr/desktop-protocol/records.ts";
import { KeyedQueue } from "@kyr/node-kit/keyed-queue.ts";

/** The revision that one opened copy of a file is based on. Saves of that copy move it forward. */
export interface BaseRevision {
  readonly revision: DiskRevision;
}

/**
 * Tracks which disk revision each open copy of a document is based on. A `holder` is the id of the
 * document source that has the copy; each holder has its own base, so that opening, reloading or
 * saving by one never hides a change from another.
 */
export interface DiskRevisions {
  /** The document's key: its canonical path. Rejects when the file does not exist. */
  keyFor(root: string, subpath: string): Promise<string>;
  /** Runs the work after all earlier work on this document has settled. */
  serialize<T>(key: string, work: () => Promise<T>): Promise<T>;
  /** The base of the copy that the holder opened last. */
  base(key: string, holder: string): BaseRevision | undefined;
  /** The base of whatever the holder opened last, without a look at the disk. */
  latest(holder: string): BaseRevision | undefined;
  /** Notes that the holder has a new copy, read at this revision. Returns its base, which saves change. */
  record(key: string, holder: string, revision: DiskRevision): BaseRevision;
  /**
   * Notes that the holder's copy with the base `from` was written to disk as this revision. A copy that
   * the holder has opened since then lacks that write, and keeps its own base.
   */
  advance(key: string, holder: string, from: BaseRevision | undefined, to: DiskRevision): void;
  /** Notes a version that an agent writes. */
  noteWrite(write: AgentWrite): void;
  /**
   * When the agents began, in milliseconds since 1970, that have made one revision of the other; undefined if
   * others may have taken part.
   */
  agentSince(from: DiskRevision | undefined, to: DiskRevision): number | undefined;
}

/** A version that is older than this many others is taken for the work of others. */
const MOST_WRITES = 1000;

/** Creates the process's revision tracker. Bases are kept for as long as the app runs. */
export function createDiskRevisions(
  canonicalise: (path: string) => Promise<string>,
): DiskRevisions {
  const queue = new KeyedQueue();
  const bases = new Map<string, { revision: DiskRevision }>();
  const latest = new Map<string, { revision: DiskRevision }>();
  const writes = new Map<DiskRevision, AgentWrite>();
  const entryOf = (key: string, holder: string) => `${holder}:${key}`;
  return {
    keyFor: (root, subpath) => canonicalise(resolve(root, subpath)),
    serialize: (key, work) => queue.run(key, work),
    base: (key, holder) => bases.get(entryOf(key, holder)),
    latest: (holder) => latest.get(holder),
    record(key, holder, revision) {
      const base = { revision };
      bases.set(entryOf(key, holder), base);
      latest.set(holder, base);
      return base;
    },
    advance(key, holder, from, revision) {
      const entry = entryOf(key, holder);
      if (bases.get(entry) === from) bases.set(entry, Object.assign(from ?? {}, { revision }));
    },
    noteWrite(write) {
      if (write.from === write.to) return;
      writes.delete(write.to);
      writes.set(write.to, write);
      if (writes.size > MOST_WRITES) writes.delete(writes.keys().next().value!);
    },
    agentSince(from, to) {
      let [since, revision] = [Infinity, to];
      // An agent may have taken its own change back, so that the versions go round.
      for (let steps = 0; steps < MOST_WRITES; steps++) {
        const write = writes.get(revision);
        if (!write) return undefined;
        since = Math.min(since, write.agentSince);
        if (write.from === from) return since;
        revision = write.from;
      }
      return undefined;
    },
  };
}
