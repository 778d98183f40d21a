import { z } from "zod";
import { countersOf } from "../billing/ledger.ts";
import type { ProductName } from "../data/state.ts";
import { json, Refusal, type Route, readJson } from "../server/route.ts";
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

export function accountRoutes(tokens: Tokens): Route[] {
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
  ];
}
