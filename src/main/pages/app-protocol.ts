import { readFile } from "node:fs/promises";
import { extname, resolve, sep } from "node:path";
import {
  SERVICE_ADDRESS_SETTINGS,
  SERVICE_ADDRESSES,
  type ServiceName,
  serviceAddressesTag,
} from "@kyr/agent-protocol/service-addresses.ts";
import type { HandlerResponse, SchemePrivileges, ShellSession } from "@kyr/shell/session.ts";

/** The URL scheme of the app's own pages, served from the folder of built page files. */

const SCHEME = "kyr-app";
/** The app's bundle identifier. */
const HOST = "desktop.tessary.example";

/** The app as an origin: what hosted viewer sessions know it by. */
export const APP_ORIGIN = `${SCHEME}://${HOST}`;
export const APP_PAGE_URL = `${APP_ORIGIN}/index.html`;

export const APP_SCHEME_PRIVILEGE: SchemePrivileges = {
  scheme: SCHEME,
  standard: true,
  secure: true,
  supportFetch: true,
  stream: true,
};

const CONTENT_TYPES: ReadonlyMap<string, string> = new Map([
  [".html", "text/html; charset=utf-8"],
  [".js", "text/javascript; charset=utf-8"],
  [".mjs", "text/javascript; charset=utf-8"],
  [".css", "text/css; charset=utf-8"],
  [".json", "application/json; charset=utf-8"],
  [".map", "application/json; charset=utf-8"],
  [".svg", "image/svg+xml"],
  [".png", "image/png"],
  [".jpg", "image/jpeg"],
  [".jpeg", "image/jpeg"],
  [".gif", "image/gif"],
  [".webp", "image/webp"],
  [".woff", "font/woff"],
  [".woff2", "font/woff2"],
  [".ttf", "font/ttf"],
  [".wasm", "application/wasm"],
]);

const NOT_FOUND: HandlerResponse = { status: 404 };

export interface AppProtocolOptions {
  session: Pick<ShellSession, "handleScheme">;
  /** The folder of the page files, absolute. */
  folder: string;
  /** The cloud server in use, asked for each page that is served. */
  cloudServerUrl: () => string;
}

export function installAppProtocol({ session, folder, cloudServerUrl }: AppProtocolOptions): void {
  session.handleScheme(SCHEME, async ({ url }) => {
    const file = fileOf(url, folder);
    const bytes = file && (await readFile(file).catch(() => undefined));
    if (!file || !bytes) return NOT_FOUND;
    return {
      status: 200,
      headers: {
        "Content-Type":
          CONTENT_TYPES.get(extname(file).toLowerCase()) ?? "application/octet-stream",
        "X-Content-Type-Options": "nosniff",
      },
      body: file.endsWith(".html") ? withAddresses(bytes.toString(), cloudServerUrl()) : bytes,
    };
  });
}

/** The served file that an address names; nothing when it names none or one outside the folder. */
function fileOf(address: string, folder: string): string | undefined {
  const { host, pathname } = new URL(address);
  if (host !== HOST) return undefined;
  const path = decodePath(pathname)?.replace(/^\/+/, "");
  if (path === undefined || path.includes("\0")) return undefined;
  const file = resolve(folder, path || "index.html");
  return file === folder || file.startsWith(folder + sep) ? file : undefined;
}

function decodePath(pathname: string): string | undefined {
  try {
    return decodeURIComponent(pathname);
  } catch {
    return undefined;
  }
}

/**
 * Pages are built with the default addresses, in their content security policy too. This puts those
 * in their place that hold now, and hands the page the settings behind them.
 */
function withAddresses(html: string, cloudServerUrl: string): string {
  const cloud = new URL(cloudServerUrl);
  const socketOrigin = `${cloud.protocol === "https:" ? "wss:" : "ws:"}//${cloud.host}`;
  const defaultCloudOrigin = SERVICE_ADDRESS_SETTINGS.cloudApi.fallback;
  return (["pagewellCdn", "inkwrightCdn", "sdkTelemetry"] satisfies ServiceName[])
    .reduce(
      (text, name) =>
        text.replaceAll(SERVICE_ADDRESS_SETTINGS[name].fallback, SERVICE_ADDRESSES[name]),
      html,
    )
    .replaceAll(defaultCloudOrigin, cloud.origin)
    .replaceAll(defaultCloudOrigin.replace("https:", "wss:"), socketOrigin)
    .replace("<head>", (head) => head + serviceAddressesTag(process.env));
}
