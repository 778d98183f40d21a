/**
 * The app's own addresses, as the browser knows them. It loads no scheme that it hasn't been built
 * with, but it takes every host below "localhost" for secure and for an origin of its own, so
 * `kyr-app://desktop/index.html` is loaded as `http://desktop.kyr-app.localhost/index.html`.
 *
 * A page with a process of its own has one more label, its site: `http://desktop.kyr-app.site7.localhost/`.
 * Pages share a process, and what they have stored, when the last two labels are the same.
 */
export interface AddressMap {
  /** The address to give the browser; all but the app's own addresses stay as they are. */
  toBrowser(url: string, site?: string): string;
  /** The address to show the app. */
  toApp(url: string): string;
  /**
   * A content security policy for the browser: sources of the app's schemes match its addresses, and
   * the page may reach the transfers of the shell.
   */
  policyToBrowser(policy: string): string;
}

/** The host of the shell's own documents; no scheme of the app maps below it. */
export const WINDOW_ORIGIN = "http://window.kyr-shell.localhost";
/** What the browser takes for the owner of that host. */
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
 * The browser's address for one of the app's, and any other as it is.
 *
 * Pages get the source text of this function, so it may use nothing from outside of itself.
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
 * The label that gives a page its own process. Its number is to be used again when the page is gone,
 * so that the browser finds what it has compiled before.
 */
export function siteOf(number: number): string {
  return `site${number}`;
}
