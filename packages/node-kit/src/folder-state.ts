import { type ChildProcess, spawn } from "node:child_process";
import { dirname, resolve } from "node:path";
import { TIMED_OUT, valueWithin } from "./within-time.ts";

/*
 * A call on a network folder whose server is gone may never return. Made synchronously, it stops the
 * whole process; made asynchronously, it keeps one of the few threads that read all files. So a
 * helper process touches a folder first, and this process uses it only once it has answered there.
 * The helper goes down from the top of the disk and touches nothing below a folder that hangs, so
 * each share that is gone keeps one of the helper's threads, whatever lies in it.
 */

/** What is known of a path: "silent" when it didn't answer in time, "other" when it is no folder. */
export type FolderState = "folder" | "other" | "silent";

/** How long a folder may take to answer. A disk that has to spin up again needs most of it. */
const PATIENCE_MS = 10_000;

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
  const end = (await askedAt) + patienceMs;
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

interface Visit {
  isFolder: boolean;
  device?: number;
}

/** Runs in the helper, as source text, so it can use nothing from outside. */
function answerFromHelper(): void {
  const { opendir, stat } = process.getBuiltinModule("node:fs/promises");
  const { dirname } = process.getBuiltinModule("node:path");
  const visits = new Map<string, Promise<Visit>>();

  /** Visits the folders above first, and each only once at a time. */
  const visit = (path: string): Promise<Visit> => {
    const known = visits.get(path);
    if (known) return known;
    const visited = touch(path).finally(() => visits.delete(path));
    visits.set(path, visited);
    return visited;
  };
  const touch = async (path: string): Promise<Visit> => {
    const parent = dirname(path);
    const above = parent === path ? undefined : await visit(parent);
    try {
      const found = await stat(path);
      const isFolder = found.isDirectory();
      // The system may know all folders of a share from before, but has to ask the server to open one.
      if (isFolder && found.dev !== above?.device) {
        await opendir(path).then(
          (folder) => folder.close(),
          () => {},
        );
      }
      return { isFolder, device: found.dev };
    } catch {
      return { isFolder: false };
    }
  };

  const answers: Answer[] = [];
  const answer = async ({ id, folder }: Question) => {
    const { isFolder } = await visit(folder);
    if (answers.push({ id, isFolder }) > 1) return;
    setImmediate(() => process.send?.(answers.splice(0), () => {}));
  };
  process.on("message", (questions: Question[]) => questions.forEach(answer));
  process.send?.("ready", () => {});
  // An ordinary exit would wait for the calls that hang.
  process.on("disconnect", () => process.kill(process.pid, "SIGKILL"));
}
