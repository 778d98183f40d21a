import type { ViewState, ViewStateValues } from "../contract.ts";

type Listener = (next: ViewState, previous: ViewState) => void;

/** Holds the view state. The parts of the view change it and follow it. */
export class ViewStateStore {
  #current = record({
    currentPageIndex: 0,
    readOnly: false,
    sidebarMode: null,
    interactionMode: null,
  });
  readonly #listeners: Listener[] = [];

  get current(): ViewState {
    return this.#current;
  }

  /** Listeners run only when a value has changed. A read-only view has no tool. */
  update(changes: Partial<ViewStateValues>): void {
    const previous = this.#current;
    const values = { ...previous, ...changes };
    const next = record(values.readOnly ? { ...values, interactionMode: null } : values);
    if (JSON.stringify(next) === JSON.stringify(previous)) return;
    this.#current = next;
    for (const listener of this.#listeners) listener(next, previous);
  }

  subscribe(listener: Listener): void {
    this.#listeners.push(listener);
  }

  /** Calls the listener with one value, at once and whenever that changes. */
  follow<Name extends keyof ViewStateValues>(
    name: Name,
    listener: (value: ViewState[Name]) => void,
  ): void {
    this.subscribe((next, previous) => {
      if (next[name] !== previous[name]) listener(this.#current[name]);
    });
    listener(this.#current[name]);
  }
}

function record(values: ViewStateValues): ViewState {
  const state: ViewState = {
    ...values,
    set: (name, value) => record({ ...values, [name]: value }),
  };
  return Object.freeze(state);
}
