import type { CanvasMessage } from "@kyr/desktop-protocol/canvas-messages.ts";

/** The values that are written into a page's bootstrap. Patterns are regular-expression sources. */
export interface BootstrapSettings {
  pageId: string;
  schemePattern: string;
  docPathPattern: string;
  maxErrorLength: number;
  maxPayloadBytes: number;
  maxTriggerLength: number;
  modes: readonly string[];
  viewerKinds: readonly string[];
}

/** What the parts of the bootstrap share. */
export type BootstrapContext = ReturnType<typeof createContext>;

/** Runs in canvas pages as source text. */
export function createContext(settings: BootstrapSettings) {
  const {
    parent,
    String: textOf,
    Error: PageError,
    Map: PageMap,
    Set: PageSet,
    WeakMap: NameMap,
  } = globalThis;
  const { stringify } = JSON;
  const formNames = new NameMap<Element, string>();

  function post(message: { type: CanvasMessage["type"]; [field: string]: unknown }): void {
    parent.postMessage({ pageId: settings.pageId, ...message }, "*");
  }

  return {
    settings,
    post,
    reportError(message: unknown): void {
      post({ type: "canvas:error", message: textOf(message).slice(0, settings.maxErrorLength) });
    },
    /** A value as it is shown in an error message. */
    show: (value: unknown): string => textOf(stringify(value)),
    errorWith: (message: string): Error => new PageError(message),
    /**
     * Names the forms that answer the agent by their triggers, and numbers those of one trigger. A form
     * keeps its name when the page removes it or another, as it may do with one that was sent.
     */
    formNames(): Pick<WeakMap<Element, string>, "get"> {
      const forms = document.querySelectorAll("form[data-kyr-send]");
      const given = new PageSet<string>();
      for (const form of forms) {
        const name = formNames.get(form);
        if (name === undefined) continue;
        // Another form has got its name while it was off the page.
        if (given.has(name)) formNames.delete(form);
        given.add(name);
      }
      const counts = new PageMap<string, number>();
      for (const form of forms) {
        if (formNames.has(form)) continue;
        const trigger = form.getAttribute("data-kyr-send") ?? "";
        let count = counts.get(trigger) ?? 0;
        let name: string;
        do name = ++count === 1 ? trigger : `${trigger} ${count}`;
        while (given.has(name));
        counts.set(trigger, count);
        given.add(name);
        formNames.set(form, name);
      }
      return formNames;
    },
  };
}
