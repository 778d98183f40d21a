import type { PageReply } from "@kyr/desktop-protocol/ipc.ts";

/** The replies that the main process waits for. Only the page that was asked can give one. */
export class PendingReplies {
  readonly #waiting = new Map<number, Map<string, PromiseWithResolvers<unknown>>>();

  /** Settles with the reply of this page to the request with this id. */
  wait(pageId: number, id: string): Promise<unknown> {
    const waiter = Promise.withResolvers<unknown>();
    const ofPage = this.#waiting.get(pageId) ?? new Map();
    this.#waiting.set(pageId, ofPage.set(id, waiter));
    return waiter.promise;
  }

  /** Does nothing when nobody waits for the reply. */
  settle(pageId: number, reply: PageReply): void {
    const waiter = this.#take(pageId, reply.id);
    if (reply.ok) waiter?.resolve(reply.result);
    else waiter?.reject(new Error(reply.error));
  }

  fail(pageId: number, id: string, message: string): void {
    this.#take(pageId, id)?.reject(new Error(message));
  }

  /** Fails everything that the page was asked. */
  failAll(pageId: number, message: string): void {
    const ofPage = this.#waiting.get(pageId);
    this.#waiting.delete(pageId);
    for (const waiter of ofPage?.values() ?? []) waiter.reject(new Error(message));
  }

  #take(pageId: number, id: string): PromiseWithResolvers<unknown> | undefined {
    const ofPage = this.#waiting.get(pageId);
    const waiter = ofPage?.get(id);
    ofPage?.delete(id);
    return waiter;
  }
}
