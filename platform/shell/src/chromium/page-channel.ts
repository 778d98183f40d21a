import type { ShellPage } from "../page.ts";
import type { Download, MainMessage, PageMessage } from "../page-scripts/bridge-context.ts";
import { createMessageOrder } from "../page-scripts/message-order.ts";
import { type CodedValue, createDecoder, createEncoder } from "../page-scripts/value-coding.ts";
import { createValuePacking } from "../page-scripts/value-packing.ts";
import type { KnownFrame } from "./frame-registry.ts";
import type { PageServices } from "./page-services.ts";
import { PAGE_LIMITS } from "./transfers.ts";

const encode = createEncoder();
const decode = createDecoder();
const packing = createValuePacking();

/** The page at the other end of a channel. */
export interface ChannelPeer {
  page: ShellPage;
  mainFrame(): KnownFrame | undefined;
  onDownload(download: Download): void;
}

/** The main process's end of the message channel to one page's bridge context. */
export class PageChannel {
  readonly #peer: ChannelPeer;
  readonly #services: Pick<PageServices, "messages" | "transfers">;
  readonly #inOrder = createMessageOrder((message: PageMessage) => this.#receive(message));
  /** Tokens of uploads that the page has announced and not finished. */
  readonly #expected = new Set<string>();

  constructor(peer: ChannelPeer, services: Pick<PageServices, "messages" | "transfers">) {
    this.#peer = peer;
    this.#services = services;
  }

  /**
   * Sends to the page's current document; without one the message is lost. Resolves once the page has
   * taken the message, or with false when it never will.
   */
  send(message: MainMessage): Promise<boolean> {
    const coded = encode(message);
    const frame = this.#peer.mainFrame();
    return frame?.bridgeContext ? this.#deliver(coded, frame) : Promise.resolve(false);
  }

  /** Takes what the bridge context has posted. A message that can't be decoded is dropped. */
  accept(text: string): void {
    if (text.startsWith("-")) return void this.#cancelUpload(text.slice(1));
    if (text.startsWith("@")) {
      this.#inOrder(this.#fetch(text.slice(1)).then(toMessage));
      return;
    }
    let message: PageMessage;
    try {
      message = toMessage(packing.fromText(text));
    } catch {
      return;
    }
    this.#inOrder(message);
  }

  /** Stops waiting for uploads of a document that is gone; they would hold up all later messages. */
  dropUploads(): void {
    for (const token of this.#expected) this.#services.transfers.withdraw(token);
  }

  async #deliver(coded: CodedValue, { session, bridgeContext }: KnownFrame): Promise<boolean> {
    const { transfers } = this.#services;
    const text = packing.toText(coded);
    const token = text === undefined ? transfers.offer(packing.toBody(coded)) : "";
    try {
      const { result } = await session.send("Runtime.callFunctionOn", {
        functionDeclaration: "(text) => kyrReceive(text)",
        arguments: [{ value: text ?? `@${token}` }],
        uniqueContextId: bridgeContext!.uniqueId,
        awaitPromise: true,
      });
      return result.value === true;
    } catch {
      return false;
    } finally {
      // The browser refuses transfers when it has too much to do.
      transfers.withdraw(token);
    }
  }

  #cancelUpload(token: string): void {
    if (this.#expected.has(token)) this.#services.transfers.withdraw(token);
  }

  async #fetch(token: string): Promise<CodedValue> {
    this.#expected.add(token);
    const body = await this.#services.transfers
      .receive(token, PAGE_LIMITS.total)
      .finally(() => this.#expected.delete(token));
    return packing.fromBody(body, PAGE_LIMITS.text);
  }

  #receive(message: PageMessage): void {
    const { page } = this.#peer;
    const { messages } = this.#services;
    if (page.isDestroyed()) return;
    switch (message.kind) {
      case "send":
        messages.deliver(page, message.channel, message.value);
        break;
      case "call":
        void this.#reply(message.id, messages.answer(page, message.channel, message.values));
        break;
      case "file":
        void this.#reply(message.id, this.#pathOfFile(message.id));
        break;
      case "download":
        this.#peer.onDownload(message);
    }
  }

  /** Answers the document that has asked; the next one numbers its calls anew. */
  async #reply(id: number, answer: Promise<unknown>): Promise<void> {
    const asker = this.#peer.mainFrame()?.bridgeContext;
    const isGone = () => this.#peer.mainFrame()?.bridgeContext !== asker;
    try {
      const value = await answer;
      if (isGone() || (await this.send({ kind: "answer", id, value }))) return;
      throw new Error("The answer could not be sent to the page.");
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      if (!isGone()) void this.send({ kind: "failure", id, message });
    }
  }

  async #pathOfFile(id: number): Promise<string> {
    const { session, bridgeContext } = this.#peer.mainFrame()!;
    const { result } = await session.send("Runtime.evaluate", {
      expression: `kyrFiles.get(${id})`,
      uniqueContextId: bridgeContext?.uniqueId,
    });
    const { path } = await session.send("DOM.getFileInfo", { objectId: result.objectId! });
    session.post("Runtime.releaseObject", { objectId: result.objectId! });
    return path;
  }
}

function toMessage(coded: CodedValue): PageMessage {
  return Object(decode(coded));
}
