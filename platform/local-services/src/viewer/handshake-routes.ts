import { randomUUID } from "node:crypto";
import type { Authorize } from "../account/authorize.ts";
import { PRODUCT_SCOPES } from "../account/scopes.ts";
import { pay, VIEWER_SESSION_PRICE } from "../billing/ledger.ts";
import type { Store } from "../data/state.ts";
import { type Call, json, Refusal, type Reply, type Route, refusalReply } from "../server/route.ts";

const PATH = "/i/viewer/standalone/auth";

/**
 * The origin of the app's own pages, the only ones that may open documents. The browser maps the
 * kyr-app scheme to a loopback host name, so a page's request carries that form. A view's host name
 * has one more label, its site.
 */
const APP_ORIGIN = /^(?:kyr-app:\/\/[\w.-]+|http:\/\/[\w.-]+\.kyr-app(?:\.site\d+)?\.localhost)$/;

/** Under `npm run dev` the app's pages come from a server on this machine. */
const DEVELOPMENT_ORIGIN = /^http:\/\/127\.0\.0\.1:\d+$/;

/** Lets pages read the reply. Access is controlled by the token, which only the app can add. */
const READABLE = { "access-control-allow-origin": "*" };

/** The handshake by which a viewer session begins, and is paid. */
export function handshakeRoutes(store: Store, authorize: Authorize): Route[] {
  async function handshake(call: Call): Promise<Reply> {
    const { account } = authorize(call, PRODUCT_SCOPES.viewer);
    const { origin = "" } = call.request.headers;
    if (!APP_ORIGIN.test(origin) && !DEVELOPMENT_ORIGIN.test(origin)) {
      throw new Refusal(403, "unknown_app", "This app may not open documents here.");
    }
    const headers = await pay(store, account, "viewer", VIEWER_SESSION_PRICE);
    return json({ session: randomUUID() }, 200, headers);
  }

  return [
    {
      method: "POST",
      path: PATH,
      async handle(call) {
        const reply = await handshake(call).catch((error: unknown) => {
          if (error instanceof Refusal) return refusalReply(error);
          throw error;
        });
        return { ...reply, headers: { ...reply.headers, ...READABLE } };
      },
    },
    {
      method: "OPTIONS",
      path: PATH,
      handle: () => ({
        status: 204,
        headers: {
          ...READABLE,
          "access-control-allow-methods": "POST",
          "access-control-allow-headers": "accept, authorization, content-type",
        },
      }),
    },
  ];
}
