import { randomUUID } from "node:crypto";
import { lstatSync } from "node:fs";
import { basename, isAbsolute } from "node:path";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import {
  EXTERNAL_SOURCE_LABELS,
  type ExternalSessionSource,
} from "@kyr/desktop-protocol/records.ts";
import type { ExternalSessionCatalog } from "@kyr/desktop-protocol/results.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { isFolder, isMissing } from "@kyr/node-kit/files.ts";
import type { SessionStore, SessionSummary } from "../session/session-store.ts";
import { claudeCodeSource } from "./claude-code.ts";
import { codexSource } from "./codex.ts";
import { isCompressed, recordsAtEnds } from "./json-lines.ts";
import { type Projection, project } from "./projection.ts";
import { requireSessionFile, sessionFiles } from "./session-files.ts";
import { oneLine, type Source, timeOf } from "./source.ts";

const SOURCES: Record<
  ExternalSessionSource,
  (environment: Environment) => Source | Promise<Source>
> = { "claude-code": claudeCodeSource, codex: codexSource };

/** How much of each end of a file is read for the list; more only when a long line hides the folder. */
const END_BYTES = [64 * 1024, 16 * 1024 * 1024];
const MAX_TITLE_LENGTH = 100;
/** In characters. A job's transcript reaches the window in one piece. */
const MAX_TRANSCRIPT_LENGTH = 50_000_000;

/** The conversations of another assistant, the latest first, and what was left out. */
export async function listExternalSessions(
  name: ExternalSessionSource,
  store: SessionStore,
  environment: Environment,
): Promise<ExternalSessionCatalog> {
  const source = await SOURCES[name](environment);
  const unreadable: ExternalSessionCatalog["unreadable"] = [];
  const leaveOut = (file: string, error: unknown) =>
    unreadable.push({ source: name, file, reason: describeError(error) });
  const found: Inspection[] = [];
  for (const file of sessionFiles(source, leaveOut)) {
    try {
      found.push(await inspect(source, file));
    } catch (error) {
      if (!isMissing(error)) leaveOut(file, error);
    }
  }
  const conversations = newestOfEach(found.filter(({ isSubagent }) => !isSubagent));
  const imported = store.importedFrom(name);
  const sessions = conversations
    .filter(({ workdir }) => isWorkdir(workdir))
    .map(({ key, startedAt: _, isSubagent: __, ...session }) => ({
      source: name,
      ...session,
      importedAs: imported.get(key) ?? null,
    }))
    .sort((a, b) => b.lastActivityAt - a.lastActivityAt);
  return { sessions, hiddenMissingWorkspace: conversations.length - sessions.length, unreadable };
}

export interface ImportRequest {
  source: ExternalSessionSource;
  file: string;
  /** The folder of the new job. */
  workdir: string;
  projection: Projection;
  /** Whether a conversation that was already imported may be imported again. */
  allowDuplicate: boolean;
}

/** Copies a conversation into a new saved job. After a failure there is no such job. */
export async function importExternalSession(
  { source: name, workdir, projection, allowDuplicate, ...request }: ImportRequest,
  store: SessionStore,
  environment: Environment,
): Promise<SessionSummary> {
  const source = await SOURCES[name](environment);
  const file = requireSessionFile(source, request.file);
  if (!isWorkdir(workdir)) throw new Error(`The folder ${workdir} no longer exists.`);
  const { key, title } = await inspect(source, file);
  const entries = project(await source.read(file), projection, name);
  if (entries.length === 0) throw new Error("Nothing was said in this conversation.");
  const length = entries.reduce((sum, entry) => sum + JSON.stringify(entry).length, 0);
  if (length > MAX_TRANSCRIPT_LENGTH) {
    const advice = projection === "verbatim" ? " in full. Choose “Summary” instead" : "";
    throw new Error(`This conversation is too large to bring across${advice}.`);
  }
  if (!allowDuplicate && store.importedFrom(name).has(key)) {
    throw new Error("This conversation has been imported already.");
  }
  const job = {
    jobId: randomUUID(),
    workdir,
    title: title ?? `Conversation from ${EXTERNAL_SOURCE_LABELS[name]}`,
    createdAt: Date.now(),
    importedFrom: { source: name, sessionId: key },
  };
  return store.createWhole(job, entries);
}

type Inspection = Awaited<ReturnType<typeof inspect>>;

/**
 * Describes a session file from its first and last records. Throws when they show no conversation.
 */
async function inspect(source: Source, file: string) {
  const stats = lstatSync(file);
  if (!stats.isFile()) throw new Error("It is not a regular file.");
  for (const length of END_BYTES) {
    const records = await recordsAtEnds(file, stats.size, length);
    const description = source.describe(file, records);
    if (!description) continue;
    const last = isCompressed(file) ? undefined : records.findLast(timeOf);
    return {
      ...description,
      /** The same for all files of one conversation. */
      key: description.sessionId ?? basename(file),
      title: oneLine(description.title ?? "", MAX_TITLE_LENGTH) || null,
      file,
      sizeBytes: stats.size,
      startedAt: timeOf(records.find(timeOf) ?? {}) ?? 0,
      lastActivityAt: timeOf(last ?? {}) ?? Math.round(stats.mtimeMs),
    };
  }
  throw new Error("It holds no conversation in a known format.");
}

/** Keeps the newest file of each conversation, which continues the older ones. */
function newestOfEach(files: readonly Inspection[]): Inspection[] {
  const oldestFirst = files.toSorted(
    (a, b) => a.startedAt - b.startedAt || a.lastActivityAt - b.lastActivityAt,
  );
  return [...new Map(oldestFirst.map((file) => [file.key, file])).values()];
}

function isWorkdir(path: string): boolean {
  return isAbsolute(path) && isFolder(path);
}
