import { type ChildProcess, spawn } from "node:child_process";
import { readFileSync } from "node:fs";
import { basename, dirname, resolve } from "node:path";
import { TIMED_OUT, valueWithin } from "./within-time.ts";

/*
 * A call on a network folder whose server is gone may never return. Made synchronously, it stops the
 * whole process; made asynchronously, it keeps one of the few threads that read all files. So a
 * helper process touches a folder first, and this process uses it only once it has answered there.
 * The helper goes down from the top of the disk, follows links itself, and touches nothing below a
 * folder that hangs. So each share that is gone keeps one of the helper's threads, whatever lies in it
 * and however many links lead there.
 */

/** What is known of a path: "silent" when it didn't answer in time, "other" when it is no folder. */
export type FolderState = "folder" | "other" | "silent";

/** How long a folder may take to answer. A disk that has to spin up again needs most of it. */
const PATIENCE_MS = 10_000;

/** How much longer it may take for each path that is asked about at the same time. */
const PATIENCE_PER_LOOK_MS = 1;

/**
 * How long any call waits when the time is over. A folder that was silent may answer again, and an
 * answer may have come while this process was too busy to take it.
 */
const LAST_WAIT_MS = 50;

/** Far more than there are shares on one machine. */
const HELPER_THREADS = "64";

interface Look {
  /** When the helper was asked. That takes longer the first time, when it has to start. */
  readonly askedAt: Promise<number>;
  readonly isFolder: Promise<boolean>;
}

/** The looks that have no answer yet, by path. */
const looks = new Map<string, Look>();

/** Looks at a folder. One that has been silent for that long already gets hardly any more time. */
export async function folderState(path: string, patienceMs = PATIENCE_MS): Promise<FolderState> {
  const folder = resolve(path);
  const { askedAt, isFolder } = looks.get(folder) ?? look(folder);
  const end = (await askedAt) + patienceMs + looks.size * PATIENCE_PER_LOOK_MS;
  let answer = await valueWithin(isFolder, Math.max(0, end - performance.now()));
  if (answer === TIMED_OUT) answer = await valueWithin(isFolder, LAST_WAIT_MS);
  if (answer === TIMED_OUT) return "silent";
  return answer ? "folder" : "other";
}

/**
 * Throws an error that names a file or folder which doesn't answer. Otherwise resolves to whether it is a
 * folder.
 */
export async function assertAnswers(path: string): Promise<Exclude<FolderState, "silent">> {
  const state = await folderState(path);
  if (state !== "silent") return state;
  throw new Error(
    `${path} doesn't answer. If it is on a network drive, check the connection and try again.`,
  );
}

/**
 * Returns a test by name for the subfolders of a folder that answers: whether one may be a drive of its own,
 * and so may not answer. This touches none of them.
 */
export function driveTest(): (name: string) => boolean {
  let mounts: string;
  try {
    mounts = readFileSync("/proc/self/mountinfo", "utf8");
  } catch {
    // Other systems have no such list.
    return () => true;
  }
  const places = mounts.split("\n").map((line) => line.split(" ")[4] ?? "");
  const names = new Set(places.map((place) => basename(place.replace(/\\(\d{3})/g, characterOf))));
  return (name) => names.has(name);
}

function characterOf(_: string, octal: string): string {
  return String.fromCharCode(Number.parseInt(octal, 8));
}

function look(folder: string): Look {
  helper ??= startHelper();
  const { isReady } = helper;
  const isFolder = askHelper(helper, folder).finally(() => looks.delete(folder));
  const started = { askedAt: isReady.then(() => performance.now()), isFolder };
  looks.set(folder, started);
  return started;
}

interface Helper {
  readonly process: ChildProcess;
  /** Resolves once it takes questions, or has ended. */
  readonly isReady: Promise<void>;
  /** Those of the same moment are sent together. */
  readonly questions: Question[];
  readonly answers: Map<number, (isFolder: boolean) => void>;
}

interface Question {
  id: number;
  folder: string;
}

interface Answer {
  id: number;
  isFolder: boolean;
}

let helper: Helper | undefined;
let lastId = 0;

function askHelper({ process, questions, answers }: Helper, folder: string): Promise<boolean> {
  const id = ++lastId;
  return new Promise((answer) => {
    answers.set(id, answer);
    if (questions.push({ id, folder }) > 1) return;
    // A failure is followed by the helper's end. One that couldn't start may have no such method.
    queueMicrotask(() => process.send?.(questions.splice(0), () => {}));
  });
}

function startHelper(): Helper {
  const child = spawn(process.execPath, ["--eval", `(${answerFromHelper})()`], {
    // The person's folder may be the current one.
    cwd: dirname(process.execPath),
    env: { ...process.env, UV_THREADPOOL_SIZE: HELPER_THREADS },
    stdio: ["ignore", "ignore", "inherit", "ipc"],
  });
  const { promise: isReady, resolve: setReady } = Promise.withResolvers<void>();
  const started: Helper = { process: child, isReady, questions: [], answers: new Map() };
  child.on("message", (message: "ready" | Answer[]) => {
    if (message === "ready") {
      // From now on the helper must not keep this process alive. Who waits for an answer has a timer.
      child.channel?.unref();
      return setReady();
    }
    for (const { id, isFolder } of message) {
      started.answers.get(id)?.(isFolder);
      started.answers.delete(id);
    }
  });
  const end = () => {
    setReady();
    if (helper === started) helper = undefined;
    // Nothing is known now, so the folders are used as if they had answered.
    for (const answer of started.answers.values()) answer(true);
    started.answers.clear();
  };
  child.on("error", end);
  child.on("exit", end);
  child.unref();
  return started;
}

/** What lies at a place: where its link leads, or the drive that it is on and whether it is a folder. */
interface Found {
  isFolder: boolean;
  device?: number;
  link?: string;
}

/** Runs in the helper, as source text, so it can use nothing from outside. */
function answerFromHelper(): void {
  const { lstat, readlink, statfs } = process.getBuiltinModule("node:fs/promises");
  const { parse, resolve, sep } = process.getBuiltinModule("node:path");
  /** Far more than lie on any path in use. Links can lead in circles, or back and forth. */
  const maxPlaces = 256;
  const touches = new Map<string, Promise<Found>>();

  /** Touches a place whose folder has answered, once at a time. */
  const touch = (place: string, parentDevice?: number): Promise<Found> => {
    const known = touches.get(place);
    if (known) return known;
    const touched = examine(place, parentDevice)
      .catch(() => ({ isFolder: false }))
      .finally(() => touches.delete(place));
    touches.set(place, touched);
    return touched;
  };
  const examine = async (place: string, parentDevice?: number): Promise<Found> => {
    const stats = await lstat(place);
    if (stats.isSymbolicLink()) return { isFolder: false, link: await readlink(place) };
    const found = { isFolder: stats.isDirectory(), device: stats.dev };
    // The system may know all files of a share from before, but has to ask the server about its room.
    if (found.device !== parentDevice) await statfs(place).catch(() => {});
    return found;
  };

  /** Goes down to a path from the top of the disk, along all links. */
  const leadsToFolder = async (path: string): Promise<boolean> => {
    // Each place once: on a busy machine, hundreds of calls for a link in a circle take too long.
    const known = new Map<string, Found>();
    const visit = async (at: string, parentDevice?: number): Promise<Found> => {
      const entry = known.get(at) ?? (await touch(at, parentDevice));
      known.set(at, entry);
      return entry;
    };
    let place = parse(path).root;
    let found = await visit(place);
    const names = path.slice(place.length).split(sep).reverse();
    for (let count = 0; names.length > 0; count++) {
      if (!found.isFolder || count > maxPlaces) return false;
      const next = resolve(place, names.pop()!);
      const entry = await visit(next, found.device);
      if (entry.link === undefined) {
        place = next;
        found = entry;
        continue;
      }
      const { root } = parse(entry.link);
      names.push(...entry.link.slice(root.length).split(sep).reverse());
      if (!root) continue;
      place = root;
      found = await visit(root);
    }
    return found.isFolder;
  };

  const answers: Answer[] = [];
  const answer = async ({ id, folder }: Question) => {
    const isFolder = await leadsToFolder(folder);
    if (answers.push({ id, isFolder }) > 1) return;
    setImmediate(() => process.send?.(answers.splice(0), () => {}));
  };
  process.on("message", (questions: Question[]) => questions.forEach(answer));
  process.send?.("ready", () => {});
  // An ordinary exit would wait for the calls that hang.
  process.on("disconnect", () => process.kill(process.pid, "SIGKILL"));
}
