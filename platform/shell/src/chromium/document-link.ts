import type { WindowDocument } from "../frame-page/window-document.ts";
import type { DevToolsSession } from "./devtools.ts";
import { expressionOf, type RemoteCall, remoteParts } from "./remote-parts.ts";

type Step = (session: DevToolsSession) => unknown;

/**
 * Operations whose effect lasts until the next call, for the same page if they are about one. Their last
 * calls are repeated in a new document.
 */
const LASTING = new Set([
  "menu.show",
  "title.set",
  "views.color",
  "views.place",
  "views.raise",
  "views.show",
  "zoom.set",
]);

/**
 * The way to a window's document. It remembers what the document has been told to show, because a new
 * one takes its place when its process dies.
 */
export class DocumentLink {
  /** Remote handles on the parts of the document. Calls run there in order and return nothing. */
  readonly parts: WindowDocument;
  /** By name, in the order in which they were last taken. */
  readonly #steps = new Map<string, Step>();
  #ready = unhandled<DevToolsSession>();
  #isOpen = false;

  constructor() {
    this.parts = remoteParts((call) => this.#run(call));
  }

  /** Whether there is a document. */
  get isOpen(): boolean {
    return this.#isOpen;
  }

  /** Resolves when there is a document. Rejects when the window has closed. */
  get session(): Promise<DevToolsSession> {
    return this.#ready.promise;
  }

  /** Does something in the document once it is there, and nothing when the window closes before. */
  use(step: Step): void {
    void this.session.then(step).catch(() => {
      // The window has closed, or the document has died, so the operation no longer matters.
    });
  }

  /** Does the same in each later document too, until another step of this name takes its place. */
  keep(name: string, step: Step): void {
    this.#steps.delete(name);
    this.#steps.set(name, step);
    // Without a document, `opened` does it.
    if (this.#isOpen) this.use(step);
  }

  /** Removes a page from the document, with everything that was set for it. */
  removePage(id: number): void {
    for (const name of this.#steps.keys()) if (name.endsWith(` ${id}`)) this.#steps.delete(name);
    if (this.#isOpen) this.parts.views.remove(id);
  }

  /** Called when a document is ready. */
  opened(session: DevToolsSession): void {
    this.#isOpen = true;
    // Before everything that waits for the document.
    for (const step of this.#steps.values()) void Promise.try(step, session).catch(() => {});
    this.#ready.resolve(session);
  }

  /** Called when the document's process has died. What is asked of it now waits for the next one. */
  died(): void {
    if (this.#isOpen) this.#ready = unhandled();
    this.#isOpen = false;
  }

  close(reason: Error): void {
    this.#ready.reject(reason);
  }

  #run(call: RemoteCall): void {
    const expression = expressionOf(call);
    const step: Step = (session) => session.post("Runtime.evaluate", { expression });
    const { part, operation, values } = call;
    const name = `${part}.${operation}`;
    if (!LASTING.has(name)) this.use(step);
    else if (part !== "views") this.keep(name, step);
    else if (this.#steps.has(`views.add ${values[0]}`)) this.keep(`${name} ${values[0]}`, step);
  }
}

/** A promise whose rejection nobody needs to handle. */
function unhandled<T>(): PromiseWithResolvers<T> {
  const resolvers = Promise.withResolvers<T>();
  resolvers.promise.catch(() => {});
  return resolvers;
}
