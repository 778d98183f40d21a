import { spawnSync } from "node:child_process";
import {
  appendFileSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmdirSync,
  rmSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { isMissing } from "@kyr/node-kit/files.ts";
import { isShellEntry } from "@kyr/shell/data-folder.ts";
import { LIVE_SOCKET_NAME } from "./environment.ts";
import { STARTUP_ERROR_LOG } from "./fatal.ts";

/** The data folders of earlier apps, in the order in which they are tried. */
export const LEGACY_USER_DATA_NAMES = ["Lorrel", "@kyr/desktop"];

/** Files of the new folder whose contents survive a move. */
const CARRIED_OVER_ENTRIES = [STARTUP_ERROR_LOG];
/** The tolerance when start times are compared, because `ps` reports whole seconds. */
const START_TOLERANCE_MS = 1000;
const ELAPSED_TIME = /^(?:(?:(\d+)-)?(\d+):)?(\d+):(\d+)$/;

/** What became of one legacy folder. Only "moved" has changed anything on disk. */
export interface MigrationResult {
  status: "nothing-to-move" | "kept-both" | "legacy-in-use" | "moved";
  from: string;
  to: string;
  warnings: string[];
}

class UserDataMigrationError extends Error {
  override readonly name = "UserDataMigrationError";

  constructor(from: string, to: string, cause: unknown) {
    super(
      `could not move the application data directory from ${from} to ${to}. Move it by hand, or remove ${from} to start fresh. Cause: ${describeError(cause)}`,
      { cause },
    );
  }
}

/** Whether the user-data folder is where the system puts it for an app of this name. */
export function isDefaultUserDataLocation(places: {
  appData: string;
  appName: string;
  userData: string;
}): boolean {
  return places.userData === join(places.appData, places.appName);
}

/** Tries the legacy folders in order, until one of them has data. */
export function migrateFromLegacyNames(places: {
  appData: string;
  names: readonly string[];
  to: string;
}): MigrationResult {
  const { appData, names, to } = places;
  for (const name of names) {
    const result = migrateUserDataDirectory({ from: join(appData, name), to });
    if (result.status !== "nothing-to-move") return result;
  }
  return { status: "nothing-to-move", from: join(appData, names[0] ?? ""), to, warnings: [] };
}

function migrateUserDataDirectory({ from, to }: { from: string; to: string }): MigrationResult {
  try {
    const obstacle = obstacleTo(from, to);
    return { status: obstacle ?? "moved", from, to, warnings: obstacle ? [] : move(from, to) };
  } catch (error) {
    throw new UserDataMigrationError(from, to, error);
  }
}

function obstacleTo(from: string, to: string): MigrationResult["status"] | undefined {
  const legacyEntries = entriesOf(from);
  if (legacyEntries.every(isDiscardable)) return "nothing-to-move";
  if (entriesOf(to).some(isOwnData)) return "kept-both";
  return heldByLiveProcess(from, legacyEntries) ? "legacy-in-use" : undefined;
}

function isDiscardable(name: string): boolean {
  return name.startsWith(".");
}

/**
 * Whether an entry shows that the app has used the folder. The shell's entries don't, because it
 * writes them even to show an error.
 */
function isOwnData(name: string): boolean {
  return !isDiscardable(name) && !CARRIED_OVER_ENTRIES.includes(name) && !isShellEntry(name);
}

function entriesOf(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch (error) {
    if (isMissing(error)) return [];
    throw error;
  }
}

/** Moves the legacy folder, and returns any warnings. */
function move(from: string, to: string): string[] {
  const entries = entriesOf(to);
  const carried = entries
    .filter((name) => CARRIED_OVER_ENTRIES.includes(name))
    .map((name) => ({ name, contents: readFileSync(join(to, name)) }));
  for (const name of entries) rmSync(join(to, name), { recursive: true, force: true });
  // The person may have put a link there, to keep the data elsewhere.
  const place = existsSync(to) ? realpathSync(to) : to;
  try {
    if (existsSync(place)) rmdirSync(place);
    renameSync(from, place);
  } catch (error) {
    ignoringFailure(() => mkdirSync(place, { recursive: true }));
    appendAll(carried, to);
    throw error;
  }
  if (dirname(from) !== dirname(to)) ignoringFailure(() => rmdirSync(dirname(from)));
  return appendAll(carried, to);
}

function appendAll(files: { name: string; contents: Buffer }[], folder: string): string[] {
  return files.flatMap(({ name, contents }) => {
    try {
      appendFileSync(join(folder, name), contents);
      return [];
    } catch (error) {
      return `could not carry ${name} across: ${describeError(error)}`;
    }
  });
}

function ignoringFailure(step: () => void): void {
  try {
    step();
  } catch {
    // The outcome of the migration does not depend on this step.
  }
}

/** A process that started after its socket was written has merely reused the id. */
function heldByLiveProcess(dir: string, entries: string[]): boolean {
  return entries.some((name) => {
    const pid = LIVE_SOCKET_NAME.exec(name)?.[1];
    const started = pid === undefined ? null : processStartMs(Number(pid));
    if (started === null) return false;
    const socket = lstatSync(join(dir, name), { throwIfNoEntry: false });
    return socket !== undefined && started <= socket.mtimeMs + START_TOLERANCE_MS;
  });
}

/** When a process started, in milliseconds since the epoch; null when there is no such process. */
function processStartMs(pid: number): number | null {
  // Read first: on a busy machine `ps` may return long after it has looked.
  const now = Date.now();
  const ps = spawnSync("/bin/ps", ["-p", String(pid), "-o", "etime="], { encoding: "utf8" });
  if (ps.status === 1) return null;
  if (ps.status !== 0) throw ps.error ?? new Error(`ps exited ${ps.status}: ${ps.stderr.trim()}`);
  return now - elapsedSeconds(ps.stdout.trim(), pid) * 1000;
}

/** Reads the elapsed time that `ps` prints: [[days-]hours:]minutes:seconds. */
export function elapsedSeconds(text: string, pid: number): number {
  const match = ELAPSED_TIME.exec(text);
  if (!match) {
    throw new Error(`ps printed an elapsed time for pid ${pid} that cannot be read: "${text}"`);
  }
  const [, days = 0, hours = 0, minutes, seconds] = match;
  return ((Number(days) * 24 + Number(hours)) * 60 + Number(minutes)) * 60 + Number(seconds);
}
