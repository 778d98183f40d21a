/*
 * Pins down the rules behind the plan page with tables of catalogs: which card is preselected,
 * what is said about a selected card, when a purchase counts as confirmed, and what the free card
 * says about the wallet. Most rows change one or two facts of a default catalog, so a row shows
 * which fact decides the result.
 */
import { type BillingCatalog, FREE_PLAN_ID as FREE } from "@kyr/desktop-protocol/billing.ts";
import { expect, test } from "vitest";
import { catalog, planCard } from "../testing/billing-records.ts";
import {
  defaultSelection,
  freeCardNote,
  idleStatus,
  planDisplayName,
  purchaseConfirmed,
} from "./plan-rules.ts";

/**
 * With no plan open to checkout, the rules must fall back on the account's own plan or on the
 * billing dashboard.
 */
const unsold = [FREE, "Plus", "Pro"].map((id) => planCard(id, { canCheckout: false }));
const recommended = (id: string) => planCard(id, { recommended: true });

// In the fourth row Plus is listed first but cannot be bought, so the free card wins.
test.each<[string, BillingCatalog, string | undefined]>([
  [
    "the first recommended",
    catalog({ plans: [planCard("A"), recommended("B"), recommended("C")] }),
    "B",
  ],
  ["a paid plan before the free one", catalog(), "Plus"],
  ["never the plan that is paid for", catalog({ id: "Plus" }), "Pro"],
  [
    "the free card when it is the only offer",
    catalog({ plans: [unsold[1]!, planCard(FREE)] }),
    FREE,
  ],
  ["the own plan when nothing is sold", catalog({ id: "Pro", plans: unsold }), "Pro"],
  ["nothing for a plan that is not listed", catalog({ id: "Old", plans: unsold }), undefined],
])("preselects %s", (_, plans, id) => {
  expect(defaultSelection(plans)).toBe(id);
});

test.each<[BillingCatalog, string, string, string?]>([
  [catalog(), "none", "Select a plan"],
  [catalog(), FREE, "You'll pay in your browser", "Tax is shown before you pay."],
  [catalog({ wallet: true }), FREE, "This is your plan"],
  [
    catalog({ status: "unpaid" }),
    FREE,
    "This is your plan",
    "Pay-as-you-go can't be set up right now.",
  ],
  [catalog({ id: "Plus", period: "annual" }), "Plus", "This is your plan"],
  [catalog({ plans: unsold }), FREE, "Set up pay-as-you-go on the billing dashboard ↗"],
  [catalog({ id: "Plus" }), FREE, "Cancel on the billing dashboard ↗"],
  [catalog({ id: "Plus", plans: unsold }), "Pro", "Switch to Pro on the billing dashboard ↗"],
])("the status of a selected card, case %#", (plans, id, title, detail) => {
  // A title that ends in the arrow stands for a change made on the dashboard. For other titles
  // this is false, and spreading false adds nothing.
  const link = title.endsWith("↗") && {
    dashboard: true,
    detail: "Tessary can't make this change.",
  };
  // The id "none" matches no plan, so the first row tests an undefined card.
  const card = plans.plans.find((plan) => plan.id === id);
  // An undefined detail equals a missing one under toEqual, so rows may leave it out.
  expect(idleStatus(plans, card)).toEqual({ title, detail, ...link });
});

// Holding the plan is not enough: Free needs its wallet, and an annual or canceled Plus is not
// confirmed.
test.each<[BillingCatalog, string, boolean, string]>([
  [catalog(), FREE, false, "Free"],
  [catalog({ wallet: true }), FREE, true, "Free + pay-as-you-go"],
  [catalog({ id: "Plus" }), "Plus", true, "Plus"],
  [catalog({ id: "Plus", period: "annual" }), "Plus", false, "Plus"],
  [catalog({ id: "Plus", status: "canceled" }), "Plus", false, "Plus"],
  [catalog(), "Old", false, "Custom"],
])("a purchase and its name, case %#", (plans, id, confirmed, name) => {
  expect([purchaseConfirmed(plans, id), planDisplayName(plans, id)]).toEqual([confirmed, name]);
});

test("the free card mentions the wallet only while the account pays nothing", () => {
  expect([catalog(), catalog({ wallet: true }), catalog({ id: "Plus" })].map(freeCardNote)).toEqual(
    [
      "Wallet: $10 now, tops up below $5, at most $100 a month.",
      "Your pay-as-you-go wallet is set up.",
      undefined,
    ],
  );
});
