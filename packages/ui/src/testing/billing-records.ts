import { type BillingCatalog, FREE_PLAN_ID, type PlanCard } from "@kyr/desktop-protocol/billing.ts";

/** A plan that can be bought, named after its id. */
export function planCard(id: string, fields: Partial<PlanCard> = {}): PlanCard {
  return {
    id,
    name: id === FREE_PLAN_ID ? "Free" : id,
    price: "20",
    monthlyIncludedUsd: "25",
    billingNote: "",
    recommended: false,
    bullets: [],
    checkoutUrl: `https://pay.example/${id}`,
    ...fields,
  };
}

interface CatalogFields extends Partial<BillingCatalog["currentPlan"]> {
  plans?: PlanCard[];
  wallet?: boolean;
}

/** The plans Free, Plus and Pro, for an account that pays for the plan `id`, or else for none. */
export function catalog({ plans, wallet = false, ...current }: CatalogFields = {}): BillingCatalog {
  return {
    period: "monthly",
    currentPlan: {
      id: FREE_PLAN_ID,
      period: "monthly",
      monthlyIncludedUsd: "5",
      status: current.id ? "active" : "free",
      ...current,
    },
    plans: plans ?? [FREE_PLAN_ID, "Plus", "Pro"].map((id) => planCard(id)),
    payg: {
      enabled: wallet,
      initialTopUpUsd: "10.00",
      reloadThresholdUsd: "5",
      monthlyLimitUsd: "100",
    },
  };
}
