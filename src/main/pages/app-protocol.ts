import {
  SERVICE_ADDRESS_SETTINGS,
  SERVICE_ADDRESSES,
  type ServiceName,
  serviceAddressesTag,
} from "@kyr/agent-protocol/service-addresses.ts";
import { APP_HOST, APP_ORIGIN, APP_SCHEME } from "@kyr/desktop-protocol/app-origin.ts";
import type { SchemePrivileges, ShellSession } from "@kyr/shell/session.ts";
import { IMMUTABLE, NOT_FOUND, readServedFile } from "./served-files.ts";

/** The URL scheme of the app's own pages, served from the folder of built page files. */

export const APP_PAGE_URL = `${APP_ORIGIN}/index.html`;

export const APP_SCHEME_PRIVILEGE: SchemePrivileges = {
  scheme: APP_SCHEME,
  standard: true,
  secure: true,
  supportFetch: true,
  stream: true,
};

/** The build names these files after their content. */
const BUILT_ASSET = /^\/assets\/[\w.-]+-[\w-]{8}\.(?:js|css)$/;

export interface AppProtocolOptions {
  session: Pick<ShellSession, "handleScheme">;
  /** The folder of the page files, absolute. */
  folder: string;
  /** The cloud server in use, asked for each page that is served. */
  cloudServerUrl: () => string;
}

export function installAppProtocol({ session, folder, cloudServerUrl }: AppProtocolOptions): void {
  session.handleScheme(APP_SCHEME, async ({ url }) => {
    const { host, pathname } = new URL(url);
    const file = host === APP_HOST && (await readServedFile(folder, pathname));
    if (!file) return NOT_FOUND;
    const { path, headers, bytes } = file;
    const body = path.endsWith(".html") ? withAddresses(bytes.toString(), cloudServerUrl()) : bytes;
    return {
      status: 200,
      headers: { ...headers, ...(BUILT_ASSET.test(pathname) && IMMUTABLE) },
      body,
    };
  });
}

/**
 * Pages are built with the default addresses, also in their content security policy. This
 * substitutes the current addresses, and passes the page the settings that they come from.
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
