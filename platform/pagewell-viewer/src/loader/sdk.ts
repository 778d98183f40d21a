import { fromFrame } from "./crossing.ts";
import { createFrame, type FrameOptions } from "./frame.ts";
import { openSession } from "./handshake.ts";
import { createInstance, type Instance, Listeners } from "./instance.ts";
import { CustomOverlayItem, Point, Rect } from "./values.ts";

/** What `load` takes. */
export interface LoadConfig {
  /** An element, or a selector for one. The viewer fills it. */
  container: HTMLElement | string;
  /** The file. It is copied, so the caller may go on using it. */
  document: ArrayBuffer | Uint8Array;
  theme?: FrameOptions["theme"];
  /** Addresses of further style sheets. Data URLs may use the page's custom properties. */
  styleSheets?: string[];
  /** Makes the load a hosted session, which is opened at `hostedBaseUrl`. */
  session?: string;
  hostedBaseUrl?: string;
}

export type Sdk = ReturnType<typeof createSdk>;

/** Creates the SDK's global. `assets` is the address of the folder with the view's files. */
export function createSdk(assets: string) {
  const viewers = new WeakMap<HTMLElement, AbortController>();

  async function load(config: LoadConfig): Promise<Instance> {
    const container = elementOf(config.container);
    if (viewers.has(container)) throw new Error("The container holds a viewer. Unload that first.");
    const lifetime = new AbortController();
    viewers.set(container, lifetime);
    try {
      return await fromFrame(lifetime.signal, () => start(config, container, lifetime.signal));
    } catch (failure) {
      if (viewers.get(container) === lifetime) unload(container);
      throw failure;
    }
  }

  async function start(config: LoadConfig, container: HTMLElement, signal: AbortSignal) {
    const { theme = "AUTO", styleSheets = [], session, hostedBaseUrl } = config;
    const document = copyOf(config.document);
    if (session && !hostedBaseUrl) throw new Error("A hosted session needs a hostedBaseUrl.");
    const listeners = new Listeners();
    const open = async () => {
      const frame = await createFrame({ container, assets, theme, styleSheets, signal });
      return { frame, view: await frame.openView({ document, emit: listeners.emit }) };
    };
    // The document is prepared during the handshake, but shown only after it.
    const [{ frame, view }] = await Promise.all([
      open(),
      session && hostedBaseUrl && openSession(hostedBaseUrl, signal),
    ]);
    frame.reveal();
    return createInstance(view, frame.contentDocument, listeners, signal);
  }

  /** Removes the container's viewer, or ends its load. Returns whether there was one. */
  function unload(target: HTMLElement | string): boolean {
    const container = elementOf(target);
    viewers.get(container)?.abort(new Error("The PDF viewer was unloaded."));
    return viewers.delete(container);
  }

  return { load, unload, Geometry: { Rect, Point }, CustomOverlayItem };
}

function elementOf(target: HTMLElement | string): HTMLElement {
  const element = typeof target === "string" ? document.querySelector<HTMLElement>(target) : target;
  if (!element?.nodeType) throw new Error("The container of the PDF viewer is not an element.");
  return element;
}

function copyOf(source: ArrayBuffer | Uint8Array): ArrayBuffer {
  if (typeof source?.byteLength !== "number") {
    throw new Error("The document must be given as an ArrayBuffer or a Uint8Array.");
  }
  return ArrayBuffer.isView(source) ? new Uint8Array(source).buffer : source.slice(0);
}
