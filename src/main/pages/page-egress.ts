import { CANVAS_SCHEME } from "@kyr/desktop-protocol/canvas-messages.ts";
import type { DesktopApp } from "@kyr/shell/app.ts";
import type { ShellPage } from "@kyr/shell/page.ts";
import type { ShellSession } from "@kyr/shell/session.ts";
import { PAGE_HOSTS } from "./page-hosts.ts";

/**
 * The baseline network restrictions for every page, above all those that an agent wrote. A page can
 * reach only the hosts that the viewers need, and can't navigate away. All other traffic goes to a
 * proxy that does not exist.
 */

/** A proxy address at which nothing listens. */
const DEAD_PROXY_RULES = "socks5://127.0.0.1:1";
/** How the session names that proxy. */
export const DEAD_PROXY_RESOLVED = "SOCKS5 127.0.0.1:1";

/** Names the page of a development server, which the windows then load. */
export const DEVELOPMENT_RENDERER_VARIABLE = "KYR_RENDERER_URL";

/** Addresses that must not be reachable: an outside host, and this machine by all its names. */
const PROBES = [
  "https://outside.example/",
  "http://127.0.0.1:9/",
  "http://localhost:9/",
  "http://[::1]:9/",
];

export interface EgressServers {
  session: Pick<ShellSession, "setProxy" | "closeAllConnections" | "resolveProxy">;
  /** Set only in an unpackaged build. */
  developmentRendererUrl?: string;
  /** The cloud server that is in use. */
  cloudServerUrl?: string;
}

/**
 * The hosts that bypass the dead proxy. The first entry cancels the default bypass for loopback
 * addresses.
 */
export function proxyBypassRules(extraEntries: readonly string[]): string {
  return ["<-loopback>", ...Object.values(PAGE_HOSTS), ...extraEntries].join(";");
}

export function devRendererBypass(url: string): string {
  const { port, host } = new URL(url);
  if (port) return host;
  throw new Error(`page egress: ${DEVELOPMENT_RENDERER_VARIABLE} must name a port, got ${url}`);
}

export function tavriBackendBypass(url: string): string {
  const { protocol, hostname, port } = new URL(url);
  return `${hostname}:${port || (protocol === "https:" ? 443 : 80)}`;
}

/**
 * Lets pages reach this cloud server instead of the previous one, then verifies that the probe
 * addresses are still blocked.
 */
export async function updatePageEgressServer(servers: EgressServers): Promise<void> {
  const { session, developmentRendererUrl, cloudServerUrl } = servers;
  const extraEntries = [
    ...(developmentRendererUrl ? [devRendererBypass(developmentRendererUrl)] : []),
    ...(cloudServerUrl ? [tavriBackendBypass(cloudServerUrl)] : []),
  ];
  await session.setProxy({ proxy: DEAD_PROXY_RULES, bypass: proxyBypassRules(extraEntries) });
  await session.closeAllConnections();
  await assertProbesBlocked(session, cloudServerUrl);
}

async function assertProbesBlocked(
  session: EgressServers["session"],
  cloudServerUrl: string | undefined,
): Promise<void> {
  const cloudHost = cloudServerUrl && new URL(cloudServerUrl).host;
  for (const probe of PROBES) {
    if (new URL(probe).host === cloudHost) continue;
    const route = await session.resolveProxy(probe);
    if (route === DEAD_PROXY_RESOLVED) continue;
    throw new Error(
      `page egress: ${probe} resolves to "${route}", not the dead proxy — pages would be on an open network`,
    );
  }
}

/** Whether the address is that of the app's own interface; viewer pages are not part of it. */
export function isAppUiPage(url: string, appRendererUrl: string): boolean {
  const page = URL.parse(url);
  const app = new URL(appRendererUrl);
  return (
    page !== null &&
    page.protocol === app.protocol &&
    page.host === app.host &&
    page.pathname === app.pathname &&
    !page.searchParams.has("viewer")
  );
}

export interface PageEgressFloor extends EgressServers {
  app: Pick<DesktopApp, "on">;
  session: ShellSession;
  appRendererUrl: string;
}

/** Installs the restrictions for every page that is created from now on. */
export async function installPageEgressFloor(options: PageEgressFloor): Promise<void> {
  await updatePageEgressServer(options);
  const { app, session, appRendererUrl } = options;
  const firstUrls = new WeakMap<ShellPage, string>();
  const isAppUi = (page: ShellPage, url = page.url) =>
    isAppUiPage(firstUrls.get(page) ?? url, appRendererUrl);

  session.setPermissionHandler(
    ({ page, url, permission, isMainFrame }) =>
      permission === "clipboard-sanitized-write" && isMainFrame && isAppUi(page, url),
  );

  app.on("page-created", ({ page }) => {
    const forgetListener = page.on("navigated", ({ url }) => {
      firstUrls.set(page, url);
      forgetListener();
    });
    page.on("will-navigate", (request) => {
      if (request.url !== appRendererUrl || !isAppUi(page)) request.preventDefault();
    });
    page.on("will-frame-navigate", (request) => {
      const isAllowed =
        request.url === appRendererUrl || request.url.startsWith(`${CANVAS_SCHEME}://`);
      if (!isAllowed) request.preventDefault();
    });
  });
}
