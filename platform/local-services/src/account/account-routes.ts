import { z } from "zod";
import {
  balanceOf,
  charge,
  countersOf,
  formatMicros,
  VIEWER_SESSION_PRICE,
} from "../billing/ledger.ts";
import type { ProductName, Store } from "../data/state.ts";
import { json, Refusal, type Reply, type Route, readJson } from "../server/route.ts";
import type { Tokens } from "./tokens.ts";

/** The products by name, with the scope that a sign-in needs to use each. */
export const PRODUCT_SCOPES: Readonly<Record<ProductName, string>> = {
  processor: "product:processor",
  data_extraction: "product:data_extraction",
  viewer: "product:viewer",
  ai_gateway: "product:ai_gateway",
};

const ApiTokenRequest = z.object({
  name: z.string().min(1).max(100).default("API token"),
  products: z
    .array(z.enum(Object.keys(PRODUCT_SCOPES) as ProductName[]))
    .min(1)
    .optional(),
  expires_in: z.int().positive().describe("seconds").optional(),
});

/** The app's own pages, which alone may open documents on the account's viewer allowance. */
const APP_ORIGIN = /^kyr-app:\/\/[^/]+$/;

/**
 * Lets the app's pages call the handshake across origins. The page's origin is no secret keeper here:
 * what admits a call is the access token, which only the app itself can add.
 */
const ANY_PAGE = { "access-control-allow-origin": "*" };

export function accountRoutes(store: Store, tokens: Tokens): Route[] {
  return [
    {
      method: "GET",
      path: "/account/info",
      handle(call) {
        const { account } = tokens.authorize(call);
        const { organizationId, email, plan } = account;
        return json({ organization_id: organizationId, email, plan: plan.id });
      },
    },
    {
      method: "GET",
      path: "/account/:product/usage",
      handle(call) {
        const product = call.params.product as ProductName;
        if (!Object.hasOwn(PRODUCT_SCOPES, product)) {
          throw new Refusal(404, "unknown_product", "There is no product of that name.");
        }
        const { account } = tokens.authorize(call, PRODUCT_SCOPES[product]);
        return json({ product, usage: { counters: countersOf(account, product) } });
      },
    },
    {
      method: "POST",
      path: "/tokens",
      async handle(call) {
        const { account, scopes } = tokens.authorize(call);
        const { name, products, expires_in } = await readJson(call, ApiTokenRequest);
        const asked = products?.map((product) => PRODUCT_SCOPES[product]);
        const granted = (asked ?? Object.values(PRODUCT_SCOPES)).filter((one) =>
          scopes.includes(one),
        );
        if (asked && granted.length < asked.length) {
          throw new Refusal(403, "insufficient_scope", "The sign-in doesn't include that product.");
        }
        const options = { name, scopes: granted, expiresInSeconds: expires_in };
        return json(await tokens.createApiToken(account, options), 201);
      },
    },
    {
      method: "DELETE",
      path: "/tokens",
      async handle(call) {
        const { account } = tokens.authorize(call);
        const { id } = await readJson(call, z.object({ id: z.string() }));
        if (await tokens.deleteApiToken(account, id)) return json({ id, deleted: true });
        throw new Refusal(404, "unknown_token", "The account has no token with that id.");
      },
    },
    {
      method: "OPTIONS",
      path: "/i/viewer/standalone/auth",
      handle: () => ({ status: 204, headers: preflightHeaders() }),
    },
    {
      method: "POST",
      path: "/i/viewer/standalone/auth",
      async handle(call): Promise<Reply> {
        const { account } = tokens.authorize(call, PRODUCT_SCOPES.viewer);
        if (!APP_ORIGIN.test(call.request.headers.origin ?? "")) {
          throw new Refusal(403, "unknown_app", "This app may not open documents here.");
        }
        charge(account, "viewer", VIEWER_SESSION_PRICE);
        await store.save();
        return json({ session: crypto.randomUUID() }, 200, {
          ...ANY_PAGE,
          "x-veltrane-request-cost-usd": formatMicros(VIEWER_SESSION_PRICE),
          "x-veltrane-balance-usd": balanceOf(account),
        });
      },
    },
  ];
}

function preflightHeaders(): Record<string, string> {
  return {
    ...ANY_PAGE,
    "access-control-allow-methods": "POST",
    "access-control-allow-headers": "accept, authorization, content-type",
  };
}
