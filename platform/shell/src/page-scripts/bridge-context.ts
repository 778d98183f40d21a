import type { BridgeContext } from "../page-endpoint.ts";
import type { createMessageOrder } from "./message-order.ts";
import type { CodedValue, createValueCoding } from "./value-coding.ts";
import type { createWorldLink } from "./world-link.ts";

/** What a page tells the main process. */
export type PageMessage =
  | { kind: "call"; id: number; channel: string; values: unknown[] }
  | { kind: "send"; channel: string; value: unknown }
  | { kind: "file"; id: number };

/** What the main process tells a page. */
export type MainMessage =
  | { kind: "event"; channel: string; value: unknown }
  | { kind: "answer"; id: number; value: unknown }
  | { kind: "failure"; id: number; message: string };

/**
 * What travels between the two as text: a coded value, or where to fetch one, written as "@" and a
 * token. The names below are globals of the bridge context.
 */
declare global {
  /** Put there by the browser: hands the main process a text. */
  var kyrPost: (text: string) => void;
  /** Takes a text from the main process. */
  var kyrReceive: (text: string) => void;
  /** The files whose paths have been asked for. */
  var kyrFiles: Map<number, File>;
}

export interface BridgeContextOptions {
  secret: string;
  platform: string;
  transferPath: string;
  valueCoding: typeof createValueCoding;
  messageOrder: typeof createMessageOrder;
  worldLink: typeof createWorldLink;
}

/**
 * Sets up the bridge context of a page: `kyrBridgeContext`, over the messages to the main process.
 *
 * Pages get the source text of this function, so it may use nothing from outside of itself.
 */
export function startBridgeContext(options: BridgeContextOptions): void {
  // Only the page itself has a bridge, not the frames that it embeds.
  if (window.parent !== window.top) return;

  const coding = options.valueCoding();
  const link = options.worldLink({ side: "bridge", secret: options.secret });
  const accept = options.messageOrder((coded: CodedValue) =>
    receive(coding.decode(coded) as MainMessage),
  );
  const listeners = new Map<string, Set<(value: unknown) => void>>();
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  let lastId = 0;

  function post(message: PageMessage): void {
    const coded = coding.encode(message);
    const text = coding.toText(coded);
    if (text !== undefined) return void kyrPost(text);
    const token = crypto.randomUUID();
    kyrPost(`@${token}`);
    void fetch(options.transferPath + token, {
      method: "POST",
      body: new Blob(coding.toBody(coded)),
    });
  }

  function ask(message: PageMessage & { id: number }): Promise<unknown> {
    const answer = Promise.withResolvers<unknown>();
    waiting.set(message.id, answer);
    post(message);
    return answer.promise;
  }

  async function fetchValue(token: string): Promise<CodedValue> {
    const response = await fetch(options.transferPath + token);
    return coding.fromBody(new Uint8Array(await response.arrayBuffer()));
  }

  function receive(message: MainMessage): void {
    if (message.kind === "event") {
      for (const listener of [...(listeners.get(message.channel) ?? [])]) {
        try {
          listener(message.value);
        } catch (failure) {
          // It goes to the console, and the other listeners get the message too.
          reportError(failure);
        }
      }
      return;
    }
    const answer = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.kind === "answer") answer?.resolve(message.value);
    else answer?.reject(new Error(message.message));
  }

  globalThis.kyrFiles = new Map();
  globalThis.kyrReceive = (text) =>
    accept(text.startsWith("@") ? fetchValue(text.slice(1)) : coding.fromText(text));

  const context: BridgeContext = {
    platform: options.platform,
    exposeGlobal: link.expose,
    endpoint: {
      invoke: async (channel, ...values) => ask({ kind: "call", id: ++lastId, channel, values }),
      send: (channel, value) => post({ kind: "send", channel, value }),
      addListener(channel, listener) {
        if (!listeners.has(channel)) listeners.set(channel, new Set());
        listeners.get(channel)!.add(listener);
      },
      removeListener: (channel, listener) => void listeners.get(channel)?.delete(listener),
    },
    async pathForFile(file) {
      if (!(file instanceof File)) throw new TypeError("pathForFile takes a file object.");
      const id = ++lastId;
      kyrFiles.set(id, file);
      const path = await ask({ kind: "file", id });
      kyrFiles.delete(id);
      return path as string;
    },
  };
  globalThis.kyrBridgeContext = context;
}
