import { CANVAS_SCHEME } from "@kyr/desktop-protocol/canvas-messages.ts";
import type { SchemePrivileges, ShellSession } from "@kyr/shell/session.ts";
import { PAGE_HOSTS } from "../pages/page-hosts.ts";
import { wrapCanvasPageHtml } from "./canvas-page.ts";
import type { CanvasStore } from "./canvas-store.ts";
import { embedCurrentFiles, type ReadJobFile } from "./embedded-documents.ts";

/** Each page is a secure origin of its own, and may not fetch from the scheme. */
export const CANVAS_SCHEME_PRIVILEGE: SchemePrivileges = {
  scheme: CANVAS_SCHEME,
  standard: true,
  secure: true,
};

const { api, pagewellCdn, inkwrightCdn, sdkTelemetry } = PAGE_HOSTS;
const CDNS = `https://${pagewellCdn} https://${inkwrightCdn}`;

/** Lets a page run its own scripts and the two viewer SDKs, and reach nothing else. */
export const CANVAS_CSP = [
  "default-src 'none'",
  `script-src 'unsafe-inline' 'unsafe-eval' 'wasm-unsafe-eval' ${CDNS}`,
  `style-src 'unsafe-inline' data: ${CDNS}`,
  `img-src data: blob: ${CDNS}`,
  `font-src data: ${CDNS}`,
  "worker-src blob:",
  `connect-src blob: data: https://${api} wss://${api} ${CDNS} https://${sdkTelemetry}`,
  "form-action 'none'",
  "frame-src 'none'",
  "object-src 'none'",
  "base-uri 'none'",
  // Without allow-forms the browser fires no submit event. form-action still stops the request.
  "sandbox allow-scripts allow-same-origin allow-forms",
].join("; ");

/**
 * Serves the store's pages, each at the root of the origin that its id names, with the documents that
 * they embed as they are at that moment.
 */
export function installCanvasProtocol(
  session: Pick<ShellSession, "handleScheme">,
  store: Pick<CanvasStore, "get">,
  readJobFile: ReadJobFile,
): void {
  session.handleScheme(CANVAS_SCHEME, async ({ url }) => {
    const { host: pageId, pathname } = new URL(url);
    const page = pathname === "/" && store.get(pageId);
    if (!page) return { status: 404 };
    const { html, revisions } = page.embedded
      ? await embedCurrentFiles(page.html, page.embedded, readJobFile)
      : { html: page.html };
    page.served = revisions;
    return {
      status: 200,
      headers: {
        "Content-Type": "text/html; charset=utf-8",
        "Content-Security-Policy": CANVAS_CSP,
        "X-Content-Type-Options": "nosniff",
      },
      body: wrapCanvasPageHtml(html, pageId),
    };
  });
}
