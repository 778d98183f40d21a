import type { browserAddress } from "../chromium/addresses.ts";
import type { createWorldLink } from "./world-link.ts";

export interface PageWorldOptions {
  secret: string;
  /** The app's own URL schemes. */
  schemes: string[];
  toBrowser: typeof browserAddress;
  worldLink: typeof createWorldLink;
}

/**
 * Sets up a page's own context before its scripts run: its end of the link to the bridge context,
 * and the mapping of app addresses in an iframe's `src`.
 *
 * Injected as source text: it must not refer to anything outside itself.
 */
export function startPageWorld({ secret, schemes, toBrowser, worldLink }: PageWorldOptions): void {
  if (window.parent !== window.top) return;
  worldLink({ side: "page", secret });

  const setAttribute = Element.prototype.setAttribute;
  const source = Object.getOwnPropertyDescriptor(HTMLIFrameElement.prototype, "src")!;

  const given = new WeakMap<HTMLIFrameElement, string>();
  Object.defineProperty(HTMLIFrameElement.prototype, "src", {
    ...source,
    get(this: HTMLIFrameElement) {
      return given.get(this) ?? source.get!.call(this);
    },
    set(this: HTMLIFrameElement, url: unknown) {
      this.setAttribute("src", String(url));
    },
  });
  Element.prototype.setAttribute = function (name, value) {
    if (!(this instanceof HTMLIFrameElement) || name.toLowerCase() !== "src") {
      setAttribute.call(this, name, value);
      return;
    }
    const address = toBrowser(String(value), schemes);
    if (address === value) given.delete(this);
    else given.set(this, value);
    setAttribute.call(this, name, address);
  };
}
