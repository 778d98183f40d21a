/** One context's end of the link between a page's two contexts. */
export interface WorldLink {
  /** Defines a frozen, read-only global in the other context. */
  expose(name: string, value: object): void;
}

export interface WorldLinkOptions {
  side: "bridge" | "page";
  /** A string that both sides know and the page's scripts don't. */
  secret: string;
}

/**
 * Connects a page's bridge context with its own context, which share a document but no globals.
 * Values cross in a DOM event, which copies them; functions, promises and errors are replaced by
 * markers and rebuilt on the other side.
 *
 * Injected as source text: it must not refer to anything outside itself. The page's scripts can watch
 * its end of the link and speak in its name, so the bridge's end takes nothing but calls and answers.
 */
export function createWorldLink({ side, secret }: WorldLinkOptions): WorldLink {
  type Callable = (...args: unknown[]) => unknown;
  type Message =
    | { kind: "expose"; name: string; value: unknown }
    | { kind: "call"; id: number; args: unknown[] }
    | { kind: "answer" | "failure"; value: unknown }
    | { kind: "settle"; id: number; failed: boolean; value: unknown }
    | { kind: "release"; id: number };

  /**
   * Byte arrays of at least this length leave the page as a `Blob`. The browser then passes on a
   * reference, where it would copy the array twice.
   */
  const LARGE = 65_536;

  const page = document;
  const dispatch = page.dispatchEvent.bind(page);
  const CarryingEvent = CustomEvent;
  const functions = new Map<number, Callable>();
  const promises = new Map<number, PromiseWithResolvers<unknown>>();
  const released = new FinalizationRegistry<number>((id) => send({ kind: "release", id }));
  let lastId = 0;
  let answer: Message | undefined;

  function send(message: Message): void {
    dispatch(new CarryingEvent(`${secret}-${side}`, { detail: message }));
  }

  page.addEventListener(`${secret}-${side === "bridge" ? "page" : "bridge"}`, (event) => {
    const message = (event as CustomEvent<Message | null>).detail;
    if (message) receive(message);
  });

  function receive(message: Message): void {
    switch (message.kind) {
      case "expose":
        // The page's scripts may find out the secret, and would replace the bridge's built-ins.
        if (side === "bridge") break;
        Object.defineProperty(globalThis, message.name, {
          value: Object.freeze(unpack(message.value)),
          enumerable: true,
        });
        break;
      case "call":
        send(run(functions.get(message.id)!, message.args));
        break;
      case "settle": {
        const promise = promises.get(message.id);
        promises.delete(message.id);
        if (message.failed) promise?.reject(unpack(message.value));
        else promise?.resolve(unpack(message.value));
        break;
      }
      case "release":
        functions.delete(message.id);
        break;
      default:
        answer = message;
    }
  }

  function run(target: Callable, args: unknown[]): Message {
    try {
      return { kind: "answer", value: pack(target(...args.map(unpack))) };
    } catch (failure) {
      return { kind: "failure", value: pack(failure) };
    }
  }

  function call(id: number, args: unknown[]): unknown {
    answer = undefined;
    send({ kind: "call", id, args: args.map(pack) });
    const received = answer as Message | undefined;
    if (received?.kind === "answer") return unpack(received.value);
    if (received?.kind === "failure") throw unpack(received.value);
    throw new TypeError("An argument or the answer can't be copied.");
  }

  function pack(value: unknown): unknown {
    if (typeof value === "function") {
      functions.set(++lastId, value as Callable);
      return { [secret]: "function", id: lastId };
    }
    if (value instanceof Promise) return packPromise(value);
    if (value instanceof Error) return packError(value);
    if (Array.isArray(value)) return value.map(pack);
    if (side === "page" && value instanceof Uint8Array && value.length >= LARGE)
      return new Blob([value as Uint8Array<ArrayBuffer>]);
    return isRecord(value) ? packRecord(value) : value;
  }

  function packPromise(promise: Promise<unknown>): object {
    const id = ++lastId;
    const settle = (failed: boolean) => (value: unknown) =>
      send({ kind: "settle", id, failed, value: pack(value) });
    promise.then(settle(false), settle(true));
    return { [secret]: "promise", id };
  }

  function packError(error: Error): object {
    const { name, message, stack } = error;
    return { [secret]: "error", name, message, stack, fields: packRecord({ ...error }) };
  }

  function packRecord(record: Record<string, unknown>): Record<string, unknown> {
    return Object.fromEntries(Object.entries(record).map(([key, item]) => [key, pack(item)]));
  }

  function unpack(value: unknown): unknown {
    if (Array.isArray(value)) return value.map(unpack);
    if (!isRecord(value)) return value;
    if (!Object.hasOwn(value, secret)) return unpackRecord(value);
    const id = value.id as number;
    if (value[secret] === "function") {
      const remote = (...args: unknown[]) => call(id, args);
      released.register(remote, id);
      return remote;
    }
    if (value[secret] === "promise") {
      const promise = Promise.withResolvers();
      promises.set(id, promise);
      return promise.promise;
    }
    const error = new Error(value.message as string);
    Object.defineProperty(error, "name", { value: value.name, configurable: true, writable: true });
    error.stack = value.stack as string;
    return Object.assign(error, unpackRecord(value.fields as Record<string, unknown>));
  }

  function unpackRecord(record: Record<string, unknown>): Record<string, unknown> {
    return Object.fromEntries(Object.entries(record).map(([key, item]) => [key, unpack(item)]));
  }

  function isRecord(value: unknown): value is Record<string, unknown> {
    if (typeof value !== "object" || value === null) return false;
    const prototype = Object.getPrototypeOf(value);
    return prototype === null || prototype === Object.prototype;
  }

  return {
    expose: (name, value) => send({ kind: "expose", name, value: pack(value) }),
  };
}
