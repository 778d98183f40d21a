import type { ShellPage } from "../page.ts";
import type { MainMessage, PageMessage } from "../page-scripts/bridge-context.ts";
import { createMessageOrder } from "../page-scripts/message-order.ts";
import { type CodedValue, createValueCoding } from "../page-scripts/value-coding.ts";
import type { KnownFrame } from "./frame-registry.ts";
import type { MessageRouter } from "./page-messages.ts";
import type { Transfers } from "./transfers.ts";

const coding = createValueCoding();

/** The main process's end of the messages with the bridge context of one page. */
export class PageChannel {
  readonly #page: ShellPage;
  readonly #mainFrame: () => KnownFrame | undefined;
  readonly #router: MessageRouter;
  readonly #transfers: Transfers;
  readonly #accept = createMessageOrder((coded: CodedValue) =>
    this.#receive(coding.decode(coded) as PageMessage),
  );
  /** Tokens of values that the page has announced and not yet sent. */
  readonly #expected = new Set<string>();

  constructor(
    page: ShellPage,
    mainFrame: () => KnownFrame | undefined,
    router: MessageRouter,
    transfers: Transfers,
  ) {
    this.#page = page;
    this.#mainFrame = mainFrame;
    this.#router = router;
    this.#transfers = transfers;
  }

  /** Sends to the page's current document; without one the message is lost. */
  send(message: MainMessage): void {
    const coded = coding.encode(message);
    const frame = this.#mainFrame();
    if (!frame?.bridgeContext) return;
    const text = coding.toText(coded) ?? `@${this.#transfers.offer(coding.toBody(coded))}`;
    frame.session.post("Runtime.callFunctionOn", {
      functionDeclaration: "(text) => kyrReceive(text)",
      arguments: [{ value: text }],
      uniqueContextId: frame.bridgeContext,
    });
  }

  /** Takes what the bridge context has posted. */
  accept(text: string): void {
    this.#accept(text.startsWith("@") ? this.#fetch(text.slice(1)) : coding.fromText(text));
  }

  /** The page is gone, and with it what it had still to send. */
  close(): void {
    for (const token of this.#expected) this.#transfers.withdraw(token);
  }

  async #fetch(token: string): Promise<CodedValue> {
    this.#expected.add(token);
    const body = await this.#transfers.receive(token);
    this.#expected.delete(token);
    if (!body) throw new Error("The page has gone.");
    return coding.fromBody(body);
  }

  #receive(message: PageMessage): void {
    if (this.#page.isDestroyed()) return;
    if (message.kind === "send") {
      this.#router.deliver(this.#page, message.channel, message.value);
      return;
    }
    const answer =
      message.kind === "call"
        ? this.#router.answer(this.#page, message.channel, message.values)
        : this.#pathOfFile(message.id);
    void this.#reply(message.id, answer);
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
    const { session, bridgeContext } = this.#mainFrame()!;
    const { result } = await session.send("Runtime.evaluate", {
      expression: `kyrFiles.get(${id})`,
      uniqueContextId: bridgeContext,
    });
    const { path } = await session.send("DOM.getFileInfo", { objectId: result.objectId! });
    session.post("Runtime.releaseObject", { objectId: result.objectId! });
    return path;
  }
}
