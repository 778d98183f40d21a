import type { ExternalSessionSource } from "@kyr/desktop-protocol/records.ts";
import type { ExternalSessionCatalog } from "@kyr/desktop-protocol/results.ts";

/** A saved job. */
export interface SessionSummary {
  agentId: string;
  /** The store's own name for it. */
  sessionPath: string;
  workspaceRoot: string;
  title: string;
  /** Milliseconds since the Unix epoch. */
  lastActivityAt: number;
  /** The id of the model to resume with, for stores that record one. */
  model?: string;
}

/** How the conversation of another assistant is imported: narrated, or verbatim. */
export type ImportProjection = "narrated" | "verbatim";

/** Where the harness keeps jobs between runs. */
export interface SessionStore {
  listAll(): Promise<SessionSummary[]>;
  /** Adds a notice of the application to a job whose process is not running. */
  appendNote(sessionPath: string, text: string, tag?: string): Promise<void>;
  delete(sessionPath: string): Promise<void>;
  listExternalSessions(source: ExternalSessionSource): Promise<ExternalSessionCatalog>;
  importExternalSession(
    source: ExternalSessionSource,
    file: string,
    workdir: string,
    projection: ImportProjection,
    allowDuplicate?: boolean,
  ): Promise<SessionSummary>;
}

/** The store of an app that keeps no jobs. */
export const NO_SESSION_STORE: SessionStore = {
  listAll: async () => [],
  listExternalSessions: async () => ({ sessions: [], hiddenMissingWorkspace: 0, unreadable: [] }),
  appendNote: async (sessionPath) => refuse(`append a note to ${sessionPath}`),
  delete: async (sessionPath) => refuse(`delete ${sessionPath}`),
  importExternalSession: async (_source, file) => refuse(`import ${file}`),
};

function refuse(what: string): never {
  throw new Error(`no SessionStore configured (cannot ${what})`);
}
