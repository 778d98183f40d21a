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
  const { parent, String: textOf, Error: PageError, Map: PageMap } = globalThis;
  const { stringify } = JSON;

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
    /** The forms that answer the agent, by their triggers. Those of one trigger are numbered. */
    formNames(): ReadonlyMap<Element, string> {
      const names = new PageMap<Element, string>();
      const counts = new PageMap<string, number>();
      for (const form of document.querySelectorAll("form[data-kyr-send]")) {
        const trigger = form.getAttribute("data-kyr-send") ?? "";
        const count = (counts.get(trigger) ?? 0) + 1;
        counts.set(trigger, count);
        names.set(form, count === 1 ? trigger : `${trigger} ${count}`);
      }
      return names;
    },
  };
}
