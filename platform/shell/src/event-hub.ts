import { HandlerSet } from "@kyr/node-kit/handler-set.ts";

/** One `HandlerSet` for each event name, typed by a map from names to details. */
export class EventHub<Events> {
  readonly #handlers = new Map<keyof Events, HandlerSet<[never]>>();

  /** Returns the function that removes the listener. */
  on<Name extends keyof Events>(name: Name, listener: (detail: Events[Name]) => void): () => void {
    const handlers = this.#handlers.get(name) ?? new HandlerSet();
    this.#handlers.set(name, handlers);
    return handlers.add(listener);
  }

  emit<Name extends keyof Events>(name: Name, detail: Events[Name]): void {
    this.#handlers.get(name)?.call(detail as never);
  }
}
