import { Console } from "node:console";
import { once } from "node:events";
import { MessageChannel, type MessagePort, parentPort } from "node:worker_threads";

/** What work in another thread threw. */
export class WorkError extends Error {
  override name = "WorkError";
  /** The `reason` of the original error, such as "password". With one, trying again won't help. */
  readonly reason: string | undefined;

  constructor(message: string, reason?: string) {
    super(message);
    this.reason = reason;
  }
}

/** The outcome of a call between threads. */
export type Reply<Value> = { value: Value } | { message: string; reason?: string };

/** Runs work and describes its outcome, so that it can cross to another thread. */
export async function replyOf<Value>(work: () => Value | Promise<Value>): Promise<Reply<Value>> {
  try {
    return { value: await work() };
  } catch (error) {
    const { reason } = Object(error);
    return { message: messageOf(error), ...(typeof reason === "string" && { reason }) };
  }
}

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** The value of a reply. Throws what the other thread's work threw. */
export function resultOf<Value>(reply: Reply<Value>): Value {
  if ("value" in reply) return reply.value;
  throw new WorkError(reply.message, reply.reason);
}

/** Answers the requests of a `ThreadPool`, in a thread that was started for that. */
export function serveRequests<Request, Value>(work: (request: Request) => Promise<Value>): void {
  // Standard output is reserved for protocol frames.
  globalThis.console = new Console(process.stderr, process.stderr);
  // A damaged document can leave promises behind that reject after its reply has been sent, when the
  // thread works on the next one already.
  process.on("unhandledRejection", (reason) => console.error(messageOf(reason)));
  parentPort?.on("message", async (request: Request) => {
    parentPort?.postMessage(await replyOf(() => work(request)));
  });
}

interface PortCall {
  name: string;
  values: unknown[];
  answers: MessagePort;
}

/** Lets the thread at the other end of a port call these functions. */
export function serveCalls(
  port: MessagePort,
  functions: Record<string, (...values: never[]) => unknown>,
): void {
  port.on("message", async ({ name, values, answers }: PortCall) => {
    answers.postMessage(await replyOf(() => functions[name]!(...(values as never[]))));
    answers.close();
  });
}

/** Calls a function that the thread at the other end of a port serves. */
export async function callOver(port: MessagePort, name: string, ...values: unknown[]) {
  const { port1: answer, port2: answers } = new MessageChannel();
  port.postMessage({ name, values, answers } satisfies PortCall, [answers]);
  const [reply] = (await once(answer, "message")) as [Reply<unknown>];
  return resultOf(reply);
}
