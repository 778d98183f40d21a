import { randomUUID } from "node:crypto";
import { connect, type Socket } from "node:net";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import {
  LIVE_CALLER_ENV,
  LIVE_HOST_ENV,
  type LiveDocumentCalls,
  RpcReplySchema,
} from "@kyr/agent-protocol/live-document.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { jsonLine } from "@kyr/node-kit/json-line.ts";
import { onLine } from "@kyr/node-kit/line-splitter.ts";

type Method = keyof LiveDocumentCalls;
type Params<M extends Method> = LiveDocumentCalls[M]["params"];
type Result<M extends Method> = LiveDocumentCalls[M]["result"];

interface Waiting {
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
}

/** Thrown when the app is not listening on its socket. */
export class HostUnreachableError extends Error {}

/**
 * The app's side of a job: the documents that the person holds open, and the canvas. Calls go over
 * a local socket that is opened with the first one; answers come in any order.
 */
export class LiveHost {
  readonly #path: string;
  readonly #token: string;
  readonly #waiting = new Map<string, Waiting>();
  #socket: Socket | undefined;
  #agentSince = Date.now();

  constructor(path: string, token: string) {
    this.#path = path;
    this.#token = token;
  }

  /** The host that the app has named to this process, if it runs one. */
  static from(environment: Environment): LiveHost | undefined {
    const path = environment[LIVE_HOST_ENV];
    return path ? new LiveHost(path, environment[LIVE_CALLER_ENV] ?? "") : undefined;
  }

  /** When the person asked for the agent's turn, in milliseconds since 1970. */
  get agentSince(): number {
    return this.#agentSince;
  }

  beginTurn(askedAt: number): void {
    this.#agentSince = askedAt;
  }

  async call<M extends Method>(method: M, params: Params<M>): Promise<Result<M>> {
    const id = randomUUID();
    const line = jsonLine({ id, method, params });
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    this.#waiting.set(id, { resolve, reject });
    const socket = this.#open();
    socket.ref();
    socket.write(line);
    return promise as Promise<Result<M>>;
  }

  /** Like `call`, for the methods that take this job's caller token. */
  callAsJob<M extends Method>(
    method: M,
    params: "token" extends keyof Params<M> ? Omit<Params<M>, "token"> : never,
  ): Promise<Result<M>> {
    return this.call(method, { token: this.#token, ...params } as Params<M>);
  }

  close(): void {
    this.#socket?.destroy();
  }

  #open(): Socket {
    if (this.#socket) return this.#socket;
    const socket = connect(this.#path);
    this.#socket = socket;
    onLine(socket, (line) => this.#receive(line));
    socket.on("error", (error) => this.#fail(socket, error.message));
    socket.on("close", () => this.#fail(socket, "the connection was closed"));
    return socket;
  }

  #receive(line: string): void {
    let reply: unknown;
    try {
      reply = JSON.parse(line);
    } catch (error) {
      console.error(`The app sent a line that is no JSON: ${describeError(error)}`);
      return;
    }
    // Notifications carry an id, too, and settle nothing.
    const parsed = RpcReplySchema.safeParse(reply);
    if (!parsed.success || Object.hasOwn(reply as object, "notify")) return;
    const { id, error, result } = parsed.data;
    const waiting = this.#waiting.get(id);
    this.#waiting.delete(id);
    // An idle connection must not keep the process alive.
    if (this.#waiting.size === 0) this.#socket?.unref();
    if (error === undefined) waiting?.resolve(result);
    else waiting?.reject(new Error(error));
  }

  /** The next call opens a new connection. */
  #fail(socket: Socket, reason: string): void {
    if (this.#socket !== socket) return;
    this.#socket = undefined;
    const waiting = [...this.#waiting.values()];
    this.#waiting.clear();
    for (const { reject } of waiting) {
      reject(new HostUnreachableError(`The app can't be reached: ${reason}`));
    }
  }
}
