import type { BridgeContext } from "../page-endpoint.ts";
import type { fetchTransfer } from "./fetch-transfer.ts";
import type { createMessageOrder } from "./message-order.ts";
import type { CodedValue, createDecoder, createEncoder } from "./value-coding.ts";
import type { createValuePacking } from "./value-packing.ts";
import type { createWorldLink } from "./world-link.ts";

/** A file that a page offers through a link with a `download` attribute. */
export interface Download {
  name: string;
  bytes: Uint8Array;
}

/** A message from a page to the main process. */
export type PageMessage =
  | { kind: "call"; id: number; channel: string; values: unknown[] }
  | { kind: "send"; channel: string; value: unknown }
  | { kind: "file"; id: number }
  | ({ kind: "download" } & Download);

/** A message from the main process to a page. */
export type MainMessage =
  | { kind: "event"; channel: string; value: unknown }
  | { kind: "answer"; id: number; value: unknown }
  | { kind: "failure"; id: number; message: string };

/**
 * The globals of the bridge context. A message travels as a string: a coded value, or "@" and the
 * token of a transfer. A page that could not send a transfer posts "-" and its token.
 */
declare global {
  /** The DevTools binding that posts a string to the main process. */
  var kyrPost: (text: string) => void;
  /** Receives a string from the main process. Tells whether the page got the message it stands for. */
  var kyrReceive: (text: string) => boolean | Promise<boolean>;
  /** The files whose paths are being looked up. */
  var kyrFiles: Map<number, File>;
}

export interface BridgeContextOptions {
  secret: string;
  transferPath: string;
  /** Starts the token of every upload. */
  uploadPrefix: string;
  savesDownloads: boolean;
  /** Whether scripts may run in the page that the app did not write. */
  runsForeignScripts: boolean;
  createEncoder: typeof createEncoder;
  createDecoder: typeof createDecoder;
  createValuePacking: typeof createValuePacking;
  fetchTransfer: typeof fetchTransfer;
  messageOrder: typeof createMessageOrder;
  worldLink: typeof createWorldLink;
}

/**
 * Sets up `kyrBridgeContext`, a page's end of the message channel to the main process.
 *
 * Injected as source text: it must not refer to anything outside itself.
 */
export function startBridgeContext(options: BridgeContextOptions): void {
  // Only the page itself has a bridge, not the frames that it embeds.
  if (window.parent !== window.top) return;

  const encode = options.createEncoder({ takesBlobs: true });
  const decode = options.createDecoder();
  const packing = options.createValuePacking();
  const link = options.worldLink({ side: "bridge", secret: options.secret });
  const accept = options.messageOrder((coded: CodedValue) => receive(decode(coded) as MainMessage));
  const listeners = new Map<string, Set<(value: unknown) => void>>();
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  let lastId = 0;

  /** Resolves with false when the message was lost on its way. */
  async function post(message: PageMessage): Promise<boolean> {
    const coded = encode(message);
    const text = packing.toText(coded);
    if (text !== undefined) {
      kyrPost(text);
      return true;
    }
    const token = options.uploadPrefix + crypto.randomUUID();
    kyrPost(`@${token}`);
    const body = new Blob(packing.toBody(coded));
    try {
      await fetch(options.transferPath + token, { method: "POST", body });
      return true;
    } catch {
      kyrPost(`-${token}`);
      return false;
    }
  }

  function settle(id: number): PromiseWithResolvers<unknown> | undefined {
    const answer = waiting.get(id);
    waiting.delete(id);
    return answer;
  }

  function ask(message: PageMessage & { id: number }): Promise<unknown> {
    const answer = Promise.withResolvers<unknown>();
    waiting.set(message.id, answer);
    post(message)
      .then((arrived) => {
        if (!arrived) throw new Error("The value could not be sent.");
      })
      .catch((failure) => settle(message.id)?.reject(failure));
    return answer.promise;
  }

  async function fetchValue(token: string): Promise<CodedValue> {
    return packing.fromBody(await options.fetchTransfer(options.transferPath + token));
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
    const answer = settle(message.id);
    if (message.kind === "answer") answer?.resolve(message.value);
    else answer?.reject(new Error(message.message));
  }

  async function offerDownload(url: string, name: string): Promise<void> {
    // Fetched in the same turn as the click, after which the page may revoke the address.
    const response = await fetch(url);
    post({ kind: "download", name, bytes: await response.bytes() });
  }

  /** Each download opens a dialog, so foreign scripts get one for each click or Enter key. */
  const DOWNLOAD_TIME_MS = 30_000;
  let downloadEnds = options.runsForeignScripts ? 0 : Infinity;

  function permitDownload(event: Event): void {
    if (event.isTrusted) downloadEnds = performance.now() + DOWNLOAD_TIME_MS;
  }

  if (options.runsForeignScripts) {
    addEventListener("click", permitDownload, true);
    addEventListener("keydown", (event) => event.key === "Enter" && permitDownload(event), true);
  }

  window.navigation.addEventListener("navigate", (event) => {
    if (event.downloadRequest === null) return;
    event.preventDefault();
    if (!options.savesDownloads || performance.now() > downloadEnds) return;
    if (options.runsForeignScripts) downloadEnds = 0;
    void offerDownload(event.destination.url, event.downloadRequest);
  });

  globalThis.kyrFiles = new Map();
  globalThis.kyrReceive = (text) =>
    accept(text.startsWith("@") ? fetchValue(text.slice(1)) : packing.fromText(text));

  const context: BridgeContext = {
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
