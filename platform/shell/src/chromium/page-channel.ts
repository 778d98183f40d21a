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

  /** Sends to the page's current document; without one the message is lost. */
  send(message: MainMessage): void {
    const coded = encode(message);
    const frame = this.#peer.mainFrame();
    if (!frame?.bridgeContext) return;
    const text =
      packing.toText(coded) ?? `@${this.#services.transfers.offer(packing.toBody(coded))}`;
    frame.session.post("Runtime.callFunctionOn", {
      functionDeclaration: "(text) => kyrReceive(text)",
      arguments: [{ value: text }],
      uniqueContextId: frame.bridgeContext.uniqueId,
    });
  }

  /** Takes what the bridge context has posted. A message that can't be decoded is dropped. */
  accept(text: string): void {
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

  async #reply(id: number, answer: Promise<unknown>): Promise<void> {
    try {
      this.send({ kind: "answer", id, value: await answer });
    } catch (error) {
      this.send({
        kind: "failure",
        id,
        message: error instanceof Error ? error.message : String(error),
      });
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
