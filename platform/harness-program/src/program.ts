import { Console } from "node:console";
import { sep } from "node:path";
import { text } from "node:stream/consumers";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { frameNotice } from "@kyr/agent-protocol/notice-frame.ts";
import { type Frame, REFUSED_EXIT_CODE } from "@kyr/agent-protocol/wire.ts";
import type { UrlGuard } from "@kyr/harness/mcp/url-guard.ts";
import { onLine } from "@kyr/node-kit/line-splitter.ts";
import { valueWithin } from "@kyr/node-kit/within-time.ts";
import { resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import { crashDiagnostic, reportDiagnostic } from "./app/diagnostics.ts";
import { type Command, parseCommandLine } from "./command-line.ts";
import { JobServer, requireThinkingLevel } from "./job-server.ts";
import type { ModelSource } from "./model/models.ts";
import type { SavedSession } from "./session/saved-session.ts";
import { SessionInUseError } from "./session/session-lock.ts";
import { SessionStore } from "./session/session-store.ts";

/** The outside dependencies that tests replace. */
export interface ProgramOptions {
  models: ModelSource;
  /** Says which addresses an MCP server may have. */
  validateMcpUrl: UrlGuard;
}

type RunCommand = Extract<Command, { kind: "run" }>;
type SessionsCommand = Extract<Command, { kind: "sessions" }>;
type ExternalCommand = Extract<Command, { kind: `external-${string}` }>;

/** How long the work in progress may hold up the end of the process. */
const CLOSE_LIMIT_MS = 7000;

/** The tag of a note that does not specify one. */
const DEFAULT_NOTE_TAG = "document-restored";

/** Does what the command line asks and ends the process. */
export async function startProgram(options: ProgramOptions): Promise<void> {
  // Standard output is reserved for protocol frames, and libraries log to the console.
  globalThis.console = new Console(process.stderr, process.stderr);
  process.on("uncaughtException", fail);
  process.on("unhandledRejection", fail);
  try {
    const command = parseCommandLine(process.argv.slice(2));
    const store = new SessionStore(resolveHarnessPaths(process.env).state.sessionsDir);
    if (command.kind === "sessions") await runSessionsCommand(command, store);
    else if (command.kind === "install-runtime") await installRuntime(command.force);
    else if (command.kind === "run") await runJob(command, store, options);
    else await runExternalCommand(command, store);
    // Flush standard output first: writes to a pipe are asynchronous.
    process.stdout.write("", () => process.exit(0));
  } catch (error) {
    fail(error);
  }
}

function fail(error: unknown): never {
  console.error(describeError(error));
  if (error instanceof SessionInUseError) process.exit(REFUSED_EXIT_CODE);
  reportDiagnostic(crashDiagnostic(error));
  process.exit(1);
}

/** Installs the Word engine for all jobs, on a machine whose app brings none. */
async function installRuntime(force: boolean): Promise<void> {
  const { installInkwrightRuntime } = await import("@kyr/authoring/install-runtime.ts");
  const cacheDir = resolveHarnessPaths(process.env).state.inkwrightRuntimeCacheDir;
  await installInkwrightRuntime({ cacheDir, force, log: console.error });
}

/** Serves one job until the app asks it to stop, or exits. */
async function runJob(
  command: RunCommand,
  store: SessionStore,
  { models, validateMcpUrl }: ProgramOptions,
): Promise<void> {
  const { jobId, workdir: folder } = command;
  // No thread starts in a folder that is gone, and a USB stick can't be ejected while a process is in it.
  process.chdir(sep);
  const release = await store.lock(jobId);
  const session = await openSession(command, store, models);
  const server = new JobServer({
    session,
    models,
    send: (frame: Frame) => process.stdout.write(`${JSON.stringify(frame)}\n`),
    async equipper(questions) {
      const environment = process.env;
      const [{ createEquipper }, tracer] = await Promise.all([
        import("./equipment.ts"),
        import("./app/turn-tracer.ts").then((module) => module.openTurnTracer(jobId, environment)),
      ]);
      const paths = resolveHarnessPaths(environment);
      const workplace = { jobId, folder, paths, environment, validateMcpUrl };
      return { ...createEquipper(workplace, questions), tracer };
    },
  });
  await server.announce();
  server.prepare();
  const { promise: end, resolve } = Promise.withResolvers<void>();
  onLine(process.stdin, async (line) => {
    if (line && (await server.receive(line))) resolve();
  });
  process.stdin.on("close", resolve);
  // A write fails once the app is gone; the closing of standard input then ends the process.
  process.stdout.on("error", () => resolve());
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => resolve());
  await end;
  // The app may be gone, and its next run wants to open the job.
  await valueWithin(server.close(), CLOSE_LIMIT_MS);
  await release();
}

async function openSession(
  { jobId, workdir, title, model, provider, thinkingLevel }: RunCommand,
  store: SessionStore,
  models: ModelSource,
): Promise<SavedSession> {
  if (thinkingLevel) requireThinkingLevel(thinkingLevel);
  const wanted = model ? await models.resolve({ modelId: model, provider }) : undefined;
  const session =
    title === undefined
      ? store.open(jobId)
      : store.create({ jobId, workdir, title, createdAt: Date.now() });
  if (wanted) session.setModel(wanted.choice);
  if (thinkingLevel) session.setThinkingLevel(thinkingLevel);
  return session;
}

/** Runs a command on the saved jobs, which the app uses when no process is running them. */
async function runSessionsCommand(
  { action, args }: SessionsCommand,
  store: SessionStore,
): Promise<void> {
  const [path = "", tag = DEFAULT_NOTE_TAG] = args;
  if (action === "list") {
    process.stdout.write(JSON.stringify(store.list()));
    return;
  }
  const release = await store.lockAt(path);
  try {
    if (action === "delete") store.delete(path);
    else if (action === "note") {
      const content = frameNotice(tag, await text(process.stdin));
      const session = store.openAt(path);
      session.append("tessary.notice", { role: "user", content, timestamp: Date.now() });
    } else throw new Error(`There is no command "sessions ${action}".`);
  } finally {
    await release();
  }
}

/** Runs a command on the conversations of other assistants. */
async function runExternalCommand(command: ExternalCommand, store: SessionStore): Promise<void> {
  const external = await import("./external/external-sessions.ts");
  const output =
    command.kind === "external-list"
      ? await external.listExternalSessions(command.source, store, process.env)
      : { summary: await external.importExternalSession(command, store, process.env) };
  process.stdout.write(JSON.stringify(output));
}
