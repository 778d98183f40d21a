/*
 * Turns each operation on saved sessions into one run of the harness's "sessions" command and its
 * output into checked values. A call builds its arguments, starts a process, waits for its exit
 * and both output streams, then judges the exit code before it parses any JSON. The runner holds
 * no state besides the function that finds the program, so calls don't depend on each other.
 */
import type { ChildProcess } from "node:child_process";
import { once } from "node:events";
import { text } from "node:stream/consumers";
import { describeError, describeMismatch } from "@kyr/agent-protocol/errors.ts";
import { REFUSED_EXIT_CODE } from "@kyr/agent-protocol/wire.ts";
import type {
  ImportProjection,
  SessionStore,
  SessionSummary,
} from "@kyr/agent-runtime/tasks/session-store.ts";
import { startHarness } from "@kyr/agent-runtime/worker/harness-bin.ts";
import type { ExternalSessionSource } from "@kyr/desktop-protocol/records.ts";
import {
  type ExternalSessionCatalog,
  ExternalSessionCatalogSchema,
} from "@kyr/desktop-protocol/results.ts";
import { z } from "zod";

/** A command that has not ended by then is stuck, and is killed. */
const COMMAND_TIMEOUT_MS = 120_000;

/**
 * The messages are written to be shown: checkedSummary puts the first one into its error as it is.
 * Fields not named here are dropped from the result rather than refused.
 */
const SessionSummarySchema = z.object(
  {
    agentId: z.string("'agentId' is missing or not a string"),
    sessionPath: z.string("'sessionPath' is missing or not a string"),
    workspaceRoot: z.string("'workspaceRoot' is missing or not a string"),
    title: z.string("'title' is missing or not a string"),
    lastActivityAt: z.number("'lastActivityAt' is missing or not a number"),
  },
  "expected a JSON object per session",
);

/** The output of the import command. */
const ImportedSessionSchema = z.object({ summary: SessionSummarySchema });

/** The saved jobs, reached through the harness's own commands, one process for each call. */
export class SessionsRunner implements SessionStore {
  /**
   * Called anew for every command, so a changed location takes effect with the next call. If it
   * throws, no process is started.
   */
  readonly #resolveHarnessBin: () => string;

  constructor(resolveHarnessBin: () => string) {
    this.#resolveHarnessBin = resolveHarnessBin;
  }

  async listAll(): Promise<SessionSummary[]> {
    const output = await this.#succeed("list", []);
    const sessions = parsedOutput(output, "list");
    if (!Array.isArray(sessions)) {
      throw new Error("harness sessions list: expected a JSON array");
    }
    // One malformed entry makes the whole call fail; no shortened list is returned.
    return sessions.map(checkedSummary);
  }

  async appendNote(sessionPath: string, note: string, tag?: string): Promise<void> {
    // The tag is a positional argument, so without one it is left out instead of passed as an
    // empty string. The note travels through stdin, which keeps its line breaks and its length out
    // of the argument list.
    await this.#succeed("note", tag === undefined ? [sessionPath] : [sessionPath, tag], note);
  }

  async delete(sessionPath: string): Promise<void> {
    await this.#succeed("delete", [sessionPath]);
  }

  async listExternalSessions(source: ExternalSessionSource): Promise<ExternalSessionCatalog> {
    const output = await this.#succeed("external-list", ["--source", source]);
    return parseHarnessJson(output, "external-list", ExternalSessionCatalogSchema);
  }

  async importExternalSession(
    source: ExternalSessionSource,
    file: string,
    workdir: string,
    projection: ImportProjection,
    allowDuplicate = false,
  ): Promise<SessionSummary> {
    const places = [file, "--source", source, "--workdir", workdir, "--projection", projection];
    const args = allowDuplicate ? [...places, "--allow-duplicate"] : places;
    // Uses #run instead of #succeed because an import error should carry what the command wrote to
    // stderr, which #succeed drops for ordinary failures.
    const { code, stdout, stderr } = await this.#run("external-import", args);
    if (code !== 0) {
      const reason = stderr.trim() || `exit ${code}`;
      throw new Error(`harness sessions external-import failed: ${reason}`);
    }
    return parseHarnessJson(stdout, "external-import", ImportedSessionSchema).summary;
  }

  /** Runs a command and returns its output; throws unless it succeeds. */
  async #succeed(subcommand: string, args: string[], stdin?: string): Promise<string> {
    const { code, stdout, stderr } = await this.#run(subcommand, args, stdin);
    // Must come before the general check, since a refusal is a nonzero code too. Its stderr is
    // passed on as the complete message.
    if (code === REFUSED_EXIT_CODE) throw new Error(stderr.trim());
    // A process killed by a signal, as after the timeout, has code null and so fails here as well.
    if (code !== 0) throw new Error(`harness sessions ${subcommand} exited with code ${code}`);
    return stdout;
  }

  #run(subcommand: string, args: string[], stdin?: string): Promise<CompletedCommand> {
    return runToCompletion(this.#resolveHarnessBin(), ["sessions", subcommand, ...args], stdin);
  }
}

export interface CompletedCommand {
  /** Null when a signal ended the process. */
  code: number | null;
  stdout: string;
  stderr: string;
}

/** Runs one command of the harness to its end. */
async function runToCompletion(
  bin: string,
  args: string[],
  stdin?: string,
): Promise<CompletedCommand> {
  // A pipe for stdin is opened only when there is input, even if that is an empty string.
  // Otherwise the command finds its input already at an end and can't wait for it.
  const child = startHarness(bin, args, {
    stdio: [stdin === undefined ? "ignore" : "pipe", "pipe", "pipe"],
    timeout: COMMAND_TIMEOUT_MS,
    killSignal: "SIGKILL",
  });
  return collectChild(child, stdin);
}

/** Writes a process's input and collects all of its output. */
async function collectChild(child: ChildProcess, stdin?: string): Promise<CompletedCommand> {
  // This promise can only reject; it exists to lose or break the race below.
  const stdinFailure = Promise.withResolvers<never>();
  // The listener is attached before anything is written, because a stream error without a listener
  // would be thrown as an uncaught exception. Without a stdin pipe the whole chain is skipped.
  child.stdin?.on("error", stdinFailure.reject).end(stdin);
  // Both streams are read while the process runs; a child that fills an unread pipe would block
  // and never close. Waiting for "close" instead of "exit" means that the streams have ended too.
  // An "error" event, as when the program can't be started, makes once reject.
  const completed = Promise.all([once(child, "close"), text(child.stdout!), text(child.stderr!)]);
  const [[code], stdout, stderr] = await Promise.race([completed, stdinFailure.promise]);
  return { code, stdout, stderr };
}

/** Reads the JSON output of a command and checks its form. */
function parseHarnessJson<Value>(
  stdout: string,
  subcommand: string,
  schema: z.ZodType<Value>,
): Value {
  const parsed = schema.safeParse(parsedOutput(stdout, subcommand));
  if (parsed.success) return parsed.data;
  const mismatch = describeMismatch(parsed.error);
  throw new Error(`harness sessions ${subcommand} returned an unexpected payload: ${mismatch}`);
}

function parsedOutput(stdout: string, subcommand: string): unknown {
  try {
    return JSON.parse(stdout);
  } catch (error) {
    const reason = describeError(error);
    throw new Error(`harness sessions ${subcommand} produced unparseable output: ${reason}`, {
      cause: error,
    });
  }
}

/**
 * Reports only the first problem: a session without a title gives "harness sessions list: 'title'
 * is missing or not a string".
 */
function checkedSummary(session: unknown): SessionSummary {
  const parsed = SessionSummarySchema.safeParse(session);
  if (parsed.success) return parsed.data;
  throw new Error(`harness sessions list: ${parsed.error.issues[0]?.message}`);
}
