/*
 * Tells a caller about its account and product usage, and makes and deletes API tokens for
 * programs. Each handler takes its account from authorize, which throws a Refusal for a caller it
 * can't accept, so a request has no way to name another account. A new token draws its scopes from
 * the caller's own, so it can't do more than the sign-in or token that made it.
 */
import { z } from "zod";
import { countersOf } from "../billing/ledger.ts";
import type { ProductName } from "../data/state.ts";
import { json, Refusal, type Route, readJson } from "../server/route.ts";
import type { ApiTokens } from "./api-tokens.ts";
import type { Authorize } from "./authorize.ts";
import { PRODUCT_SCOPES } from "./scopes.ts";

/**
 * Leaving out products asks for whatever product scopes the caller holds, while an empty list is
 * refused. Without expires_in the token gets no expiry.
 */
const ApiTokenRequest = z.object({
  name: z.string().min(1).max(100).default("API token"),
  products: z
    .array(z.enum(Object.keys(PRODUCT_SCOPES) as ProductName[]))
    .min(1)
    .optional(),
  expires_in: z.int().positive().describe("seconds").optional(),
});

/** What an account is and has used, and the API tokens that it makes for programs. */
export function accountRoutes(authorize: Authorize, apiTokens: ApiTokens): Route[] {
  return [
    {
      method: "GET",
      path: "/account/info",
      handle(call) {
        const { account } = authorize(call);
        const { organizationId, email, plan } = account;
        return json({ organization_id: organizationId, email, plan: plan.id });
      },
    },
    {
      method: "GET",
      path: "/account/:product/usage",
      handle(call) {
        const product = call.params.product as ProductName;
        // Must come before authorize, which checks no scope when it is given undefined.
        // Object.hasOwn also turns away inherited names such as "constructor".
        if (!Object.hasOwn(PRODUCT_SCOPES, product)) {
          throw new Refusal(404, "unknown_product", "There is no product of that name.");
        }
        const { account } = authorize(call, PRODUCT_SCOPES[product]);
        return json({ product, usage: { counters: countersOf(account, product) } });
      },
    },
    {
      method: "POST",
      path: "/tokens",
      async handle(call) {
        const { account, scopes } = authorize(call);
        const { name, products, expires_in } = await readJson(call, ApiTokenRequest);
        const asked = products?.map((product) => PRODUCT_SCOPES[product]);
        // A caller with product:viewer and email that names no products gets just product:viewer,
        // since only product scopes are candidates.
        const granted = (asked ?? Object.values(PRODUCT_SCOPES)).filter((one) =>
          scopes.includes(one),
        );
        // Refuses instead of quietly granting less: asking for viewer and processor with only
        // viewer held gives 1 < 2.
        if (asked && granted.length < asked.length) {
          throw new Refusal(403, "insufficient_scope", "The sign-in doesn't include that product.");
        }
        const options = { name, scopes: granted, expiresInSeconds: expires_in };
        const { id, token, expiresAt } = await apiTokens.create(account, options);
        const expires_at = expiresAt && new Date(expiresAt).toISOString();
        return json({ id, token, name, scopes: granted, expires_at }, 201);
      },
    },
    {
      method: "DELETE",
      path: "/tokens",
      async handle(call) {
        const { account } = authorize(call);
        const { id } = await readJson(call, z.object({ id: z.string() }));
        // A token of another account gives the same 404 as an id that doesn't exist.
        if (await apiTokens.delete(account, id)) return json({ id, deleted: true });
        throw new Refusal(404, "unknown_token", "The account has no token with that id.");
      },
    },
  ];
}
