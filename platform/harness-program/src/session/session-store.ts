import {
  closeSync,
  mkdirSync,
  openSync,
  readdirSync,
  readSync,
  renameSync,
  rmSync,
  statSync,
} from "node:fs";
import { dirname, join, resolve } from "node:path";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { hasCode } from "@kyr/node-kit/files.ts";
import { type JobRecord, jobRecordSchema, type NewEntry, SavedSession } from "./saved-session.ts";
import { lockSession } from "./session-lock.ts";

/** A saved job as the app lists it. */
export interface SessionSummary {
  agentId: string;
  sessionPath: string;
  workspaceRoot: string;
  title: string;
  /** When something was last added to the job; milliseconds since the Unix epoch. */
  lastActivityAt: number;
}

type NewJob = Omit<JobRecord, "type" | "version">;

const EXTENSION = ".jsonl";
/**
 * The size limit of the first line, which holds only a title and a path. A file with a longer one
 * is not a session.
 */
const MAX_JOB_RECORD_BYTES = 64 * 1024;

/** The folder that holds one file for each saved job. */
export class SessionStore {
  readonly #folder: string;

  constructor(folder: string) {
    this.#folder = resolve(folder);
  }

  create(job: NewJob): SavedSession {
    const path = this.#pathOf(job.jobId);
    mkdirSync(this.#folder, { recursive: true, mode: 0o700 });
    return SavedSession.create(path, job);
  }

  /** Saves a new job with its transcript. The job appears only once all of it is written. */
  createWhole(job: NewJob, entries: readonly NewEntry[]): SessionSummary {
    const path = this.#pathOf(job.jobId);
    const temporary = `${path}.tmp`;
    mkdirSync(this.#folder, { recursive: true, mode: 0o700 });
    try {
      const session = SavedSession.create(temporary, job);
      try {
        for (const { kind, message } of entries) session.append(kind, message);
      } finally {
        session.close();
      }
      renameSync(temporary, path);
    } finally {
      rmSync(temporary, { force: true });
    }
    return summaryOf(job, path);
  }

  /** Claims a job, saved or new, for this process; see `lockSession`. */
  lock(jobId: string): Promise<() => Promise<void>> {
    return lockSession(this.#pathOf(jobId));
  }

  lockAt(sessionPath: string): Promise<() => Promise<void>> {
    return lockSession(this.#requireOwn(sessionPath));
  }

  open(jobId: string): SavedSession {
    return SavedSession.open(this.#pathOf(jobId));
  }

  /**
   * Every saved job, the latest first. A file that is not a valid session is reported on standard
   * error.
   */
  list(): SessionSummary[] {
    return this.#jobs().map(({ summary }) => summary);
  }

  /** For each imported conversation of a source, by its session id: the latest job made of it. */
  importedFrom(source: string): Map<string, string> {
    const jobs = new Map<string, string>();
    for (const { jobId, importedFrom } of this.#jobs().map(({ job }) => job)) {
      if (importedFrom?.source === source) jobs.getOrInsert(importedFrom.sessionId, jobId);
    }
    return jobs;
  }

  openAt(sessionPath: string): SavedSession {
    return SavedSession.open(this.#requireOwn(sessionPath));
  }

  delete(sessionPath: string): void {
    rmSync(this.#requireOwn(sessionPath), { force: true });
  }

  #pathOf(jobId: string): string {
    if (!/^[\w-]+$/.test(jobId)) throw new Error(`"${jobId}" is not the id of a task`);
    return join(this.#folder, jobId + EXTENSION);
  }

  #requireOwn(sessionPath: string): string {
    const path = resolve(sessionPath);
    if (dirname(path) !== this.#folder || !path.endsWith(EXTENSION)) {
      throw new Error(`${sessionPath} is not a saved task`);
    }
    return path;
  }

  #fileNames(): string[] {
    try {
      return readdirSync(this.#folder).filter((name) => name.endsWith(EXTENSION));
    } catch (error) {
      if (hasCode(error, "ENOENT")) return [];
      throw error;
    }
  }

  #jobs(): { job: JobRecord; summary: SessionSummary }[] {
    const jobs = this.#fileNames().flatMap((name) => {
      const path = join(this.#folder, name);
      try {
        const job = jobRecordSchema.parse(JSON.parse(firstLineOf(path)));
        return { job, summary: summaryOf(job, path) };
      } catch (error) {
        console.error(`${path} is not listed: ${describeError(error)}`);
        return [];
      }
    });
    return jobs.sort((a, b) => b.summary.lastActivityAt - a.summary.lastActivityAt);
  }
}

function summaryOf({ jobId, workdir, title }: NewJob, sessionPath: string): SessionSummary {
  const lastActivityAt = Math.round(statSync(sessionPath).mtimeMs);
  return { agentId: jobId, sessionPath, workspaceRoot: workdir, title, lastActivityAt };
}

function firstLineOf(path: string): string {
  const file = openSync(path, "r");
  try {
    const start = Buffer.alloc(MAX_JOB_RECORD_BYTES);
    const length = readSync(file, start);
    return start.toString("utf8", 0, Math.max(0, start.subarray(0, length).indexOf("\n")));
  } finally {
    closeSync(file);
  }
}
