export type Period = "monthly" | "annual";

/** Amounts are in whole US dollars a month, as the price list states them. */
export interface Plan {
  id: string;
  name: string;
  price: number;
  includedUsd: number;
  recommended: boolean;
  bullets: readonly { text: string; explanation?: string }[];
}

export const FREE_PLAN_ID = "tavri_global_free_plan";

const PRIVATE = {
  text: "Runs on this computer",
  explanation: "Documents and questions stay on this machine.",
};

export const PLANS: readonly Plan[] = [
  {
    id: FREE_PLAN_ID,
    name: "Free",
    price: 0,
    includedUsd: 5,
    recommended: false,
    bullets: [{ text: "$5 of use each month" }, PRIVATE, { text: "All four products" }],
  },
  {
    id: "tavri_global_plus_plan",
    name: "Plus",
    price: 20,
    includedUsd: 25,
    recommended: true,
    bullets: [{ text: "$25 of use each month" }, PRIVATE, { text: "For daily work on documents" }],
  },
  {
    id: "tavri_global_pro_plan",
    name: "Pro",
    price: 60,
    includedUsd: 80,
    recommended: false,
    bullets: [{ text: "$80 of use each month" }, PRIVATE, { text: "For large document sets" }],
  },
];

/** The pay-as-you-go wallet's initial payment, top-up threshold and monthly limit. */
export const WALLET_TERMS = { topUpUsd: 10, reloadBelowUsd: 5, monthlyLimitUsd: 100 };

/** Ten monthly payments buy a year. */
const MONTHS_PAID_A_YEAR = 10;

/** What is paid each time that the plan is billed. */
export function billedPrice({ price }: Plan, period: Period): number {
  return period === "annual" ? price * MONTHS_PAID_A_YEAR : price;
}

export function planById(id: string): Plan | undefined {
  return PLANS.find((plan) => plan.id === id);
}
