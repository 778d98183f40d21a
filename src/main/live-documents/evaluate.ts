import { randomUUID } from "node:crypto";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import {
  DEFAULT_EVALUATE_TIMEOUT_MS,
  MAX_EVALUATE_TIMEOUT_MS,
  VIEWER_LEFT,
} from "@kyr/agent-protocol/live-document.ts";
import { TIMED_OUT, valueWithin } from "@kyr/node-kit/within-time.ts";
import type { ScriptTarget } from "@kyr/shell/page.ts";
import {
  AUTHOR_SCOPE_GLOBAL,
  AUTHOR_SCOPE_RUNTIME,
  type AuthorScopeRuntime,
  type ScopeParticipant,
  type ViewerContext,
} from "./author-scope.ts";
import { typeTagOf } from "./rpc-params.ts";

/** The page global under which a mounted viewer publishes its evaluation context. */
const VIEWER_CONTEXT_GLOBAL = "__kyrViewer";

/** A script to run against the engine of an open document. */
export interface EvaluateRequest {
  /** The text of a function `(context, arg)`, which may return a promise. */
  source: string;
  /** Any JSON value. */
  arg?: unknown;
  timeoutMs?: number | undefined;
  /** The label under which edits of a Word document are recorded. */
  author?: string | undefined;
  /** When the agent began its turn, in milliseconds since 1970. The person's own later edits are undone first. */
  agentSince?: number | undefined;
}

/** A request together with what its target adds. */
export interface EvaluateOptions extends EvaluateRequest {
  /** Statements that run first. They may end the run by returning an error envelope. */
  prelude?: string;
  /**
   * Called when the script has overrun its budget and may still keep its target busy. Returns a
   * sentence for the error, which says what has become of the document.
   */
  whenAbandoned(): string | Promise<string>;
}

type Envelope =
  | { ok: true; value: unknown }
  | { ok: false; error: { name: string; message: string; stack?: string } };

/** JSON text that can stand inside a program. A missing value is written as null. */
export function embedJson(value: unknown): string {
  return (JSON.stringify(value) ?? "null")
    .replaceAll("\u2028", "\\u2028")
    .replaceAll("\u2029", "\\u2029");
}

/** How many milliseconds a script may run. Throws when it asks for more than the ceiling. */
export function resolveEvaluateBudget(timeoutMs = DEFAULT_EVALUATE_TIMEOUT_MS): number {
  if (timeoutMs <= MAX_EVALUATE_TIMEOUT_MS) return timeoutMs;
  throw new Error(
    `evaluate was asked for a ${timeoutMs / 1000}s budget, but the ceiling is ${MAX_EVALUATE_TIMEOUT_MS / 1000}s — a mount held that long is either a document taken away from the person reading it, or a billed viewer connection that stalls the next load. Ask for less, or split the work across several evaluate calls.`,
  );
}

interface Program {
  prelude(): Envelope | undefined;
  context(): ViewerContext | undefined;
  script(): (context: ViewerContext, arg: unknown) => unknown;
  arg: unknown;
  /** The error's message when the viewer holds no document. */
  whenEmpty: string;
  scope?: { token: string; participant: ScopeParticipant; runtime(): AuthorScopeRuntime };
}

/** Runs in pages as source text, so it may use nothing from outside its own body. */
async function runProgram(program: Program): Promise<Envelope> {
  const refuse = (name: string, message: string) =>
    ({ ok: false, error: { name, message } }) as const;
  let exitScope = () => {};
  try {
    const refusal = program.prelude();
    if (refusal) return refusal;
    let context = program.context();
    if (!context?.instance && !context?.document) {
      return refuse("NoDocumentMounted", program.whenEmpty);
    }
    if (program.scope && context.document) {
      const { token, participant } = program.scope;
      const runtime = program.scope.runtime();
      exitScope = () => runtime.exit(token);
      context = runtime.enter(token, participant, context);
    }
    const value = await program.script()(context, program.arg);
    try {
      return { ok: true, value: structuredClone(value) };
    } catch {
      return refuse(
        "NotCloneable",
        `evaluate resolved with a value that cannot cross the process boundary (${Object.prototype.toString.call(value)}). Return plain data — use toJS() or exportInstantJSON() at the edge.`,
      );
    }
  } catch (thrown) {
    const { name, message, stack } = Object(thrown);
    const error = { name: String(name || "Error"), message: String(message || thrown) };
    return { ok: false, error: stack ? { ...error, stack: String(stack) } : error };
  } finally {
    exitScope();
  }
}

/** The text of a self-contained program whose promise resolves with an envelope. */
function composeEvaluate(
  { source, arg, prelude = "", author, agentSince }: Omit<EvaluateOptions, "whenAbandoned">,
  token: string,
): string {
  const scope = author
    ? `{ token: ${embedJson(token)}, participant: ${embedJson({ author, agentSince })}, runtime: () => (globalThis.${AUTHOR_SCOPE_GLOBAL} ??= ${AUTHOR_SCOPE_RUNTIME}) }`
    : "undefined";
  // The source gets lines of its own, because it may end in a line comment.
  return `(${runProgram})({
prelude: () => { ${prelude} },
context: () => globalThis.${VIEWER_CONTEXT_GLOBAL},
arg: ${embedJson(arg)},
whenEmpty: ${embedJson(VIEWER_LEFT.empty)},
scope: ${scope},
script: () => (
${source}
) })`;
}

/** A program that ends the author scope of this token, if the page has the runtime. */
function exitAuthorScopeSource(token: string): string {
  return `globalThis.${AUTHOR_SCOPE_GLOBAL}?.exit(${embedJson(token)})`;
}

/** The outcome of a composed program, or an error envelope when it is something else. */
function readEnvelope(result: unknown): Envelope {
  if (typeof result === "object" && result !== null && "ok" in result) return result as Envelope;
  const message = `the evaluated script did not return the expected envelope — its source most likely failed to parse. Got: ${typeTagOf(result)}`;
  return { ok: false, error: { name: "MalformedEvaluateResult", message } };
}

/**
 * Runs a script in a page or frame and returns its value, or throws what it threw. A script that
 * overruns its budget is abandoned: it runs on in the page and its outcome is dropped.
 */
export async function runEvaluate(
  target: ScriptTarget,
  options: EvaluateOptions,
): Promise<unknown> {
  const budget = resolveEvaluateBudget(options.timeoutMs);
  const token = randomUUID();
  const outcome = await valueWithin(target.runScript(composeEvaluate(options, token)), budget);
  if (outcome === TIMED_OUT) {
    if (options.author) restoreAuthor(target, token);
    const outlook = await options.whenAbandoned();
    throw new Error(`evaluate did not finish within ${budget}ms and was abandoned. ${outlook}`);
  }
  const envelope = readEnvelope(outcome);
  if (envelope.ok) return envelope.value;
  const { name, message, stack } = envelope.error;
  throw Object.assign(new Error(message), { name }, stack && { stack });
}

function restoreAuthor(target: ScriptTarget, token: string): void {
  target.runScript(exitAuthorScopeSource(token)).catch((error) => {
    console.error(
      `[evaluate] could not hand the person's author label back after abandoning a script: ${describeError(error)}`,
    );
  });
}
