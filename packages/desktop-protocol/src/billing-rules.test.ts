/*
 * Pins down the billing decisions that pages rely on: what choosing a plan does, how a refusal for
 * lack of balance is worded, how dollars are shown and which links may be opened. `catalogWith`
 * builds a two-plan catalogue in which a case varies only the subscription status, the plan card
 * and pay-as-you-go. The other tests feed plain values straight to the function under test.
 */
import { expect, test } from "vitest";
import { type BillingCatalog, FREE_PLAN_ID, type PlanCard, webPage } from "./billing.ts";
import { describeTavriCredits, formatUsd, planAction } from "./billing-rules.ts";

const checkoutUrl = "https://pay.example/";

function catalogWith(status: string, card: Partial<PlanCard> = {}, payg = false): BillingCatalog {
  // `card` is spread last so that it can override a default, even with undefined, and it applies
  // to both plans.
  const plan = {
    name: "Plan",
    price: "20",
    monthlyIncludedUsd: "20",
    billingNote: "",
    recommended: false,
    bullets: [],
    checkoutUrl,
    ...card,
  };
  // The shown period equals that of the current plan, so "pro" counts as current while its status
  // is a paying one. The row that switches to "monthly" breaks this match and gets "choose".
  return {
    period: "annual",
    currentPlan: { id: "pro", period: "annual", monthlyIncludedUsd: "20", status },
    plans: [
      { ...plan, id: FREE_PLAN_ID },
      { ...plan, id: "pro" },
    ],
    payg: {
      enabled: payg,
      initialTopUpUsd: "10",
      monthlyLimitUsd: "100",
      reloadThresholdUsd: "5",
    },
  };
}

// The free plan's checks run in order: "past_due" still counts as paying and leads to the
// dashboard, and enabled pay-as-you-go comes next. `canCheckout: false` hides a link that is
// present. "incomplete" is in neither status list, hence "unavailable".
test.each([
  [FREE_PLAN_ID, catalogWith("past_due"), "dashboard"],
  [FREE_PLAN_ID, catalogWith("free", {}, true), "current"],
  [FREE_PLAN_ID, catalogWith("free", { canCheckout: false }), "dashboard"],
  [FREE_PLAN_ID, catalogWith("free"), "setup-payg"],
  [FREE_PLAN_ID, catalogWith("incomplete"), "unavailable"],
  ["pro", catalogWith("active"), "current"],
  ["pro", catalogWith("canceled"), "choose"],
  ["pro", { ...catalogWith("active"), period: "monthly" as const }, "choose"],
  ["pro", catalogWith("canceled", { checkoutUrl: undefined }), "dashboard"],
])("choosing %s: %#", (planId, catalog, kind) => {
  expect(planAction(catalog, planId).kind).toBe(kind);
});

// The first refusal has no code, so it falls through to the general notice. The article follows
// the label's first letter: "a Processor", "an AI Gateway".
test.each([
  [
    { product: "processor" },
    "run a Processor request because this account's plan allowance and pay-as-you-go funds don't cover it right now.",
    "Add funds",
  ],
  [
    { product: "ai_gateway", code: "monthly_limit_reached" },
    "run an AI Gateway request because this account has reached its monthly pay-as-you-go limit.",
    "Raise monthly limit",
  ],
  [
    { product: "viewer", code: "payment_blocked" },
    "open a document because this account's pay-as-you-go payment method couldn't be charged.",
    "Fix payment method",
  ],
] as const)("the refusal %j is worded for the person", (refusal, reason, action) => {
  const notice = describeTavriCredits(refusal);
  expect(notice.detail).toBe(`Veltrane couldn't ${reason}`);
  expect(notice.action).toBe(action);
  // `in` looks for the key itself, so a `nextStep` set to undefined would fail the other two
  // cases.
  expect("nextStep" in notice).toBe(action === "Add funds");
});

// "20.00" becomes the whole number 20 and loses its decimals; "12.5" is not whole and is padded to
// two.
test.each([
  ["20.00", "$20"],
  ["12.5", "$12.50"],
  ["-1200", "-$1,200"],
])("%s dollars read %s", (amount, text) => {
  expect(formatUsd(amount)).toBe(text);
});

// Accepted links come back normalized: a bare host gains its slash, and port 80 disappears as the
// default of http. Plain http passes only for a loopback host, and a user name rules a link out
// even with https.
test.each([
  ["https://pay.example", "https://pay.example/"],
  ["http://127.0.0.1:80/x", "http://127.0.0.1/x"],
  ["http://pay.example", undefined],
  ["https://ada@pay.example", undefined],
  ["javascript:alert(1)", undefined],
  ["pay", undefined],
])("the checkout link %s is opened as %s", (link, page) => {
  expect(webPage(link)).toBe(page);
});
