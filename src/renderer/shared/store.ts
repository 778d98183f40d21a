import { useSyncExternalStore } from "react";

/** A value outside React that can be read at any time and followed. */
export interface ReadableStore<Value> {
  get(): Value;
  /** Calls the listener after each change, in the same turn. Returns the function that removes it. */
  subscribe(listener: () => void): () => void;
}

/** A store that can be written. Values are never changed in place; the same value is no change. */
export interface Store<Value> extends ReadableStore<Value> {
  set(value: Value): void;
  update(change: (value: Value) => Value): void;
}

const resets: (() => void)[] = [];

/** Makes a store that lives as long as the page. Call it at the top level of a module. */
export function createStore<Value>(initial: Value): Store<Value> {
  let current = initial;
  const listeners = new Set<() => void>();
  const set = (value: Value) => {
    if (Object.is(value, current)) return;
    current = value;
    for (const listener of [...listeners]) listener();
  };
  resets.push(() => set(initial));
  return {
    get: () => current,
    set,
    update: (change) => set(change(current)),
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

/** Gives every store its initial value again, as a new page has them. */
export function resetStores(): void {
  for (const reset of resets) reset();
}

type Stores<Values> = { [Index in keyof Values]: ReadableStore<Values[Index]> };

/**
 * Creates a store whose value is computed from other stores, lazily. If `isSame` finds a new result
 * equal to the old one, the old one is kept and no listener is called.
 */
export function derive<const Inputs extends readonly unknown[], Value>(
  sources: Stores<Inputs>,
  compute: (...inputs: Inputs) => Value,
  isSame: (previous: Value, next: Value) => boolean = Object.is,
): ReadableStore<Value> {
  let last: { inputs: unknown[]; value: Value } | undefined;
  const get = () => {
    const inputs = sources.map((source) => source.get());
    if (last?.inputs.every((input, index) => Object.is(input, inputs[index]))) return last.value;
    const value = compute(...(inputs as unknown as Inputs));
    last = { inputs, value: last && isSame(last.value, value) ? last.value : value };
    return last.value;
  };
  const subscribe = (listener: () => void) => {
    let seen = get();
    const notifyIfChanged = () => {
      const value = get();
      if (Object.is(value, seen)) return;
      seen = value;
      listener();
    };
    return stopAll(...sources.map((source) => source.subscribe(notifyIfChanged)));
  };
  return { get, subscribe };
}

/** Runs an effect with the store's value now and after each change. Returns the function that stops it. */
export function watch<Value>(
  store: ReadableStore<Value>,
  effect: (value: Value) => void,
): () => void {
  const stop = store.subscribe(() => effect(store.get()));
  effect(store.get());
  return stop;
}

/** Joins the stop functions of several subscriptions into one. */
export function stopAll(...stops: (() => void)[]): () => void {
  return () => {
    for (const stop of stops) stop();
  };
}

/** Reads a store in a component, which renders again when the value changes. */
export function useStore<Value>(store: ReadableStore<Value>): Value {
  return useSyncExternalStore(store.subscribe, store.get);
}
