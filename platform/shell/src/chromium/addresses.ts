/**
 * Maps between the app's addresses and the browser's. Chromium loads no custom schemes, but treats
 * every host below "localhost" as a secure origin of its own, so `kyr-app://desktop/index.html` is
 * loaded as `http://desktop.kyr-app.localhost/index.html`.
 *
 * A page with a process of its own has one more label, its site: `http://desktop.kyr-app.site7.localhost/`.
 * Pages share a process, and what they have stored, when the last two labels are the same.
 */
export interface AddressMap {
  /** The browser's form of an app address. Other addresses are returned unchanged. */
  toBrowser(url: string, site?: string): string;
  /** The reverse of `toBrowser`. */
  toApp(url: string): string;
  /**
   * Rewrites a content security policy: the app's schemes become the browser's addresses, and the
   * shell's transfers are allowed.
   */
  policyToBrowser(policy: string): string;
}

/** The origin of the shell's own documents. No address of the app maps to it. */
export const WINDOW_ORIGIN = "http://window.kyr-shell.localhost";
/** The site (registrable domain) of that origin. */
export const WINDOW_SITE = "http://kyr-shell.localhost";

/** The path, on any host of the app, below which pages fetch and send large values. */
export const TRANSFER_PATH = "/.kyr-shell/";

export function createAddressMap(schemes: () => readonly string[]): AddressMap {
  return {
    toBrowser: (url, site) => browserAddress(url, schemes(), site),
    toApp(url) {
      const match = /^http:\/\/([^/?#]+?)\.([^./?#]+)(?:\.site\d+)?\.localhost(?=[/?#]|$)/.exec(
        url,
      );
      if (!match || !schemes().includes(match[2]!)) return url;
      return `${match[2]}://${match[1]}${url.slice(match[0].length)}`;
    },
    policyToBrowser(policy) {
      const mapped = policy.replace(
        /(?<=[\s;]|^)([a-z][a-z0-9+.-]*):(?=[\s;]|$)/gi,
        (source, scheme) =>
          schemes().includes(scheme.toLowerCase()) ? `http://*.${scheme}.localhost` : source,
      );
      return admitTransfers(mapped);
    },
  };
}

/**
 * The browser's form of an app address. Other addresses are returned unchanged.
 *
 * Injected as source text: it must not refer to anything outside itself.
 */
export function browserAddress(url: string, schemes: readonly string[], site?: string): string {
  const [, scheme = "", host, rest = ""] = /^([a-z0-9+.-]+):\/\/([^/?#]+)(.*)$/is.exec(url) ?? [];
  if (!schemes.includes(scheme.toLowerCase())) return url;
  const labels = [host, scheme.toLowerCase(), site, "localhost"].filter(Boolean);
  return `http://${labels.join(".")}${rest.startsWith("/") ? "" : "/"}${rest}`;
}

const TRANSFERS = `http://*.localhost${TRANSFER_PATH}`;

function admitTransfers(policy: string): string {
  const directives = policy.split(";").map((directive) => directive.trim());
  const sourcesOf = (name: string) =>
    directives.find((directive) => directive.split(/\s/)[0] === name)?.slice(name.length + 1);
  const sources = sourcesOf("connect-src") ?? sourcesOf("default-src");
  if (sources === undefined) return policy;
  const others = directives.filter(
    (directive) => directive && !directive.startsWith("connect-src"),
  );
  return [
    ...others,
    `connect-src ${sources.replace("'none'", "")} ${TRANSFERS}`.replace(/\s+/g, " "),
  ].join("; ");
}

/**
 * The host label that gives a page its own process. Numbers should be reused, so that the browser's
 * code cache applies.
 */
export function siteOf(number: number): string {
  return `site${number}`;
}
