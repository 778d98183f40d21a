/*
 * Checks how the plans of an account are fetched and turned into cards. Local test services answer
 * the requests, either as they normally do or with a refusal planned beforehand, and each refusal
 * has to come back as a reason instead of an exception. The cards are tested without a server,
 * from a plan as it is sent.
 */
import { planAction } from "@kyr/desktop-protocol/billing-rules.ts";
import { startTestServices } from "@kyr/local-services/testing/services.ts";
import { tokensOf } from "@kyr/local-services/testing/visitor.ts";
import { expect, test } from "vitest";
import { fetchBillingCatalog, planCard } from "./billing-catalog.ts";

/**
 * The request whose answer the tests replace, by method and path.
 */
const PLANS = "GET /account/billing/plans";

test("reads the plans of a signed-in account", async () => {
  const { origin } = await startTestServices();
  const { access_token } = await tokensOf(origin);
  // The origin has a slash added here and is passed as it is further down, so both spellings have
  // to work.
  const answer = await fetchBillingCatalog(`${origin}/`, access_token, "annual");
  // Throwing narrows the type to a catalog for the lines below, and shows the reason if the fetch
  // failed.
  if (answer.kind !== "catalog") throw new Error(answer.reason);
  const { catalog } = answer;
  expect(catalog).toMatchObject({ period: "annual", currentPlan: { status: "free" } });
  expect(catalog).not.toHaveProperty("enterprise");
  const bought = catalog.plans.at(-1);
  expect(planAction(catalog, bought?.id ?? "")).toEqual({
    kind: "choose",
    checkoutUrl: bought?.checkoutUrl,
  });
});

const challenge = { "www-authenticate": 'Bearer realm="x", error="insufficient_scope"' };

// A 403 has several meanings, told apart by the error code in the header, quoted or not, or in the
// body. Without a known code it is "forbidden". A 200 still fails if its body isn't JSON or lacks
// the plans.
test.each([
  [{ status: 401 }, "unsupported"],
  [{ status: 404 }, "unsupported"],
  [{ status: 409 }, "not-self-service"],
  [{ status: 500 }, "failed"],
  [{ status: 403, headers: challenge }, "sign-in-again"],
  [
    { status: 403, headers: { "www-authenticate": "Bearer error=insufficient_scope" } },
    "sign-in-again",
  ],
  [{ status: 403, body: { error: "insufficient_scope" } }, "sign-in-again"],
  [{ status: 403, body: { error: "email_unverified" } }, "email-unverified"],
  [{ status: 403, body: { error: "other" } }, "forbidden"],
  [{ status: 403, body: "<html>" }, "forbidden"],
  [{ status: 200, body: "<html>" }, "failed"],
  [{ status: 200, body: { currency: "EUR" } }, "failed"],
])("an answer of %j means %s", async (reply, reason) => {
  const { origin, faults } = await startTestServices();
  // Has to be planned before the fetch, which then gets this answer whatever its token is.
  faults.plan(PLANS, { kind: "refuse", ...reply });
  const answer = await fetchBillingCatalog(origin, "token", "monthly");
  expect(answer).toEqual({ kind: "unavailable", reason });
});

test("no answer at all is a failure too", async () => {
  // Nothing is expected to listen on port 1, so the connection itself fails and there is no status
  // to judge by.
  const answer = await fetchBillingCatalog("http://127.0.0.1:1", "token", "monthly");
  expect(answer).toEqual({ kind: "unavailable", reason: "failed" });
});

/**
 * A plan with the field names of the server. It has no checkout_url, which each row below adds.
 */
const WIRE = {
  ...{ id: "p", name: "Plan", price: "20", monthly_included_usd: "25.50", billing_note: "" },
  recommended: false,
  bullets: [
    { text: "a", explanation: null },
    { text: "b", explanation: "why" },
  ],
  monthly_price: null,
  bonus_usd: "5",
  can_checkout: false,
};

// Plain http passes for the loopback address only, and addresses with a user name or a script are
// dropped. What passes is normalized: the default port 80 disappears.
test.each([
  ["https://pay.example/p", "https://pay.example/p"],
  ["http://127.0.0.1:80/p", "http://127.0.0.1/p"],
  ["http://pay.example/p", undefined],
  ["https://user@pay.example/p", undefined],
  ["javascript:alert(1)", undefined],
  [null, undefined],
])("a card with the checkout address %s", (checkout_url, expected) => {
  // Nulls don't reach the card: "a" has no explanation, and there is no monthly price. toEqual
  // takes a key that is undefined for a missing one.
  expect(planCard({ ...WIRE, checkout_url })).toEqual({
    ...{ id: "p", name: "Plan", price: "20", monthlyIncludedUsd: "25.50", billingNote: "" },
    recommended: false,
    bullets: [{ text: "a" }, { text: "b", explanation: "why" }],
    bonusUsd: "5",
    canCheckout: false,
    ...(expected && { checkoutUrl: expected }),
  });
});
