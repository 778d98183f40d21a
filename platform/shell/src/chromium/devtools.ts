import type { Readable, Writable } from "node:stream";
import type { Protocol } from "devtools-protocol/types/protocol.js";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";
import { EventHub } from "../event-hub.ts";
import { createMessageReader } from "./message-reader.ts";

type Commands = ProtocolMapping.Commands;
type Events = { [Name in keyof ProtocolMapping.Events]: ProtocolMapping.Events[Name][0] };
type ParamsOf<Method extends keyof Commands> = Commands[Method]["paramsType"];
type ResultOf<Method extends keyof Commands> = Promise<Commands[Method]["returnType"]>;

/** The browser has ended, or the session's target is gone. */
export class SessionClosedError extends Error {
  override readonly name = "SessionClosedError";
}

/** A DevTools session with the browser or with one of its targets. */
export interface DevToolsSession {
  readonly id: string | undefined;
  /** Resolves when the target has gone, or the browser has. */
  readonly closed: Promise<void>;
  send<Method extends keyof Commands>(
    method: Method,
    ...params: ParamsOf<Method>
  ): ResultOf<Method>;
  /** Sends a command and ignores its result or failure. */
  post<Method extends keyof Commands>(method: Method, ...params: ParamsOf<Method>): void;
  on<Event extends keyof Events>(event: Event, listener: (event: Events[Event]) => void): void;
  /** Attaches to every child target. Each stays paused until `Runtime.runIfWaitingForDebugger`. */
  onTarget(take: (target: DevToolsSession, info: Protocol.Target.TargetInfo) => void): void;
}

/** The DevTools protocol over the two pipes of a browser: JSON messages that end with a zero byte. */
export class DevToolsConnection {
  /** The session with the browser itself. */
  readonly browser: DevToolsSession;
  readonly #output: Writable;
  readonly #pending = new Map<number, PendingCommand>();
  readonly #sessions = new Map<string | undefined, Session>();
  #nextId = 1;
  #closed = false;

  constructor(output: Writable, input: Readable) {
    this.#output = output;
    this.browser = this.session(undefined);
    const read = createMessageReader({
      onMessage: (text) => this.#dispatch(JSON.parse(text)),
      onDropped: (id) => this.#failOversized(id),
    });
    input.on("data", read);
    input.on("close", () => this.close());
    input.on("error", () => this.close());
    output.on("error", () => this.close());
  }

  /** The session with this id, which the browser assigned when it attached a target. */
  session(id: string | undefined): DevToolsSession {
    const known = this.#sessions.get(id);
    if (known) return known;
    const session = new Session(this, id);
    this.#sessions.set(id, session);
    return session;
  }

  /** Rejects all pending commands. */
  close(): void {
    this.#closed = true;
    for (const session of this.#sessions.values()) session.close();
    const waiting = [...this.#pending.values()];
    this.#pending.clear();
    for (const command of waiting) command.reject(new SessionClosedError("the browser has gone"));
  }

  send(sessionId: string | undefined, method: string, params: object | undefined): Promise<never> {
    if (this.#closed) return Promise.reject(new SessionClosedError("the browser has gone"));
    const id = this.#nextId++;
    return new Promise((resolve, reject) => {
      this.#pending.set(id, { sessionId, method, resolve, reject });
      this.#output.write(`${JSON.stringify({ id, sessionId, method, params })}\0`);
    });
  }

  #failOversized(id: number | undefined): void {
    if (id === undefined) return;
    this.#pending.get(id)?.reject(new RangeError("The answer is too large to be read."));
    this.#pending.delete(id);
  }

  #dispatch(message: Message): void {
    if (message.id === undefined) {
      // Before the listeners, which may send the first commands for the next process.
      if (message.method === "Inspector.targetCrashed") this.#failCommands(message.sessionId);
      this.#sessions.get(message.sessionId)?.emit(message.method, message.params);
      if (message.method === "Target.detachedFromTarget") this.#forget(message.params.sessionId);
      return;
    }
    const command = this.#pending.get(message.id);
    this.#pending.delete(message.id);
    if (message.error?.code === NO_SUCH_SESSION) command?.reject(pageGone());
    else if (message.error)
      command?.reject(new Error(`${command.method}: ${message.error.message}`));
    else command?.resolve(message.result as never);
  }

  #forget(sessionId: string): void {
    this.#sessions.get(sessionId)?.close();
    this.#sessions.delete(sessionId);
    this.#failCommands(sessionId);
  }

  #failCommands(sessionId: string | undefined): void {
    for (const [id, command] of this.#pending) {
      if (command.sessionId !== sessionId) continue;
      this.#pending.delete(id);
      command.reject(pageGone());
    }
  }
}

interface PendingCommand {
  sessionId: string | undefined;
  method: string;
  resolve: (result: never) => void;
  reject: (error: Error) => void;
}

interface Message {
  id?: number;
  sessionId?: string;
  method: string;
  // biome-ignore lint/suspicious/noExplicitAny: the listeners' types say what each event holds.
  params: any;
  result?: unknown;
  error?: { code: number; message: string };
}

/** The error code for a command to a session that has just ended. */
const NO_SUCH_SESSION = -32001;

function pageGone(): SessionClosedError {
  return new SessionClosedError("the page has gone");
}

class Session implements DevToolsSession {
  readonly id: string | undefined;
  readonly #connection: DevToolsConnection;
  readonly #events = new EventHub<Events>();
  readonly #closed = Promise.withResolvers<void>();
  readonly closed = this.#closed.promise;

  constructor(connection: DevToolsConnection, id: string | undefined) {
    this.#connection = connection;
    this.id = id;
  }

  send<Method extends keyof Commands>(
    method: Method,
    ...params: ParamsOf<Method>
  ): ResultOf<Method> {
    return this.#connection.send(this.id, method, params[0]);
  }

  post<Method extends keyof Commands>(method: Method, ...params: ParamsOf<Method>): void {
    this.send(method, ...params).catch(() => {});
  }

  on<Event extends keyof Events>(event: Event, listener: (event: Events[Event]) => void): void {
    this.#events.on(event, listener);
  }

  onTarget(take: (target: DevToolsSession, info: Protocol.Target.TargetInfo) => void): void {
    this.on("Target.attachedToTarget", ({ sessionId, targetInfo }) =>
      take(this.#connection.session(sessionId), targetInfo),
    );
    this.post("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
    });
  }

  close(): void {
    this.#closed.resolve();
  }

  emit(event: string, params: unknown): void {
    this.#events.emit(event as keyof Events, params as never);
  }
}
