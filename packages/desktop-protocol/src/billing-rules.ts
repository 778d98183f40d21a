import { SERVICE_ADDRESSES } from "@kyr/agent-protocol/service-addresses.ts";
import {
  type BillingCatalog,
  FREE_PLAN_ID,
  PAID_STATUSES,
  PAYG_SETUP_STATUSES,
  type PlanCard,
} from "./billing.ts";
import {
  MONTHLY_LIMIT,
  PAYMENT_BLOCKED,
  PRODUCT_LABELS,
  type TavriProductName,
  type TavriRefusal,
} from "./products.ts";

/** Where the person manages payments in the browser. */
export const TAVRI_PAYMENTS_URL = `${SERVICE_ADDRESSES.cloudDashboard}/payments`;

/** Whether the account pays for its current plan. */
export function isPaying({ currentPlan }: BillingCatalog): boolean {
  return PAID_STATUSES.includes(currentPlan.status);
}

/** What choosing a plan does. */
export type PlanAction =
  /** Nothing: the account has it. */
  | { kind: "current" }
  | { kind: "choose"; checkoutUrl: string }
  /** Sets up pay-as-you-go on the free plan. */
  | { kind: "setup-payg"; checkoutUrl: string }
  /** Only the billing dashboard can make this change. */
  | { kind: "dashboard" }
  | { kind: "unavailable"; why: string };

export function planAction(catalog: BillingCatalog, planId: string): PlanAction {
  const checkoutUrl = checkoutUrlOf(catalog.plans.find((plan) => plan.id === planId));
  if (planId === FREE_PLAN_ID) return freePlanAction(catalog, checkoutUrl);
  const { currentPlan, period } = catalog;
  const isCurrent = currentPlan.id === planId && currentPlan.period === period;
  if (isCurrent && isPaying(catalog)) return { kind: "current" };
  return checkoutUrl === undefined ? { kind: "dashboard" } : { kind: "choose", checkoutUrl };
}

function checkoutUrlOf(plan: PlanCard | undefined): string | undefined {
  return plan?.canCheckout === false ? undefined : plan?.checkoutUrl;
}

function freePlanAction(catalog: BillingCatalog, checkoutUrl: string | undefined): PlanAction {
  if (isPaying(catalog)) return { kind: "dashboard" };
  if (catalog.payg.enabled) return { kind: "current" };
  if (checkoutUrl === undefined) return { kind: "dashboard" };
  return PAYG_SETUP_STATUSES.includes(catalog.currentPlan.status)
    ? { kind: "setup-payg", checkoutUrl }
    : { kind: "unavailable", why: "Pay-as-you-go cannot be set up right now." };
}

/** An amount of US dollars as people read it: "$20", "$12.50". */
export function formatUsd(amount: string | number): string {
  const value = Number(amount);
  return new Intl.NumberFormat("en-US", {
    style: "currency",
    currency: "USD",
    minimumFractionDigits: Number.isInteger(value) ? 0 : 2,
    maximumFractionDigits: 2,
  }).format(value);
}

/** What the person reads when the cloud service refused a request for lack of balance. */
export interface CreditsNotice {
  product: TavriProductName;
  headline: string;
  detail: string;
  action: "Add funds" | "Fix payment method" | "Raise monthly limit";
  /** Only when funds can be added. */
  nextStep?: string;
}

export function describeTavriCredits({ product, code = "" }: TavriRefusal): CreditsNotice {
  const notice = { product, headline: "Not enough balance" };
  const refused = `Veltrane couldn't ${requestFor(product)} because this account`;
  if (PAYMENT_BLOCKED.includes(code)) {
    return {
      ...notice,
      detail: `${refused}'s pay-as-you-go payment method couldn't be charged.`,
      action: "Fix payment method",
    };
  }
  if (MONTHLY_LIMIT.includes(code)) {
    return {
      ...notice,
      detail: `${refused} has reached its monthly pay-as-you-go limit.`,
      action: "Raise monthly limit",
    };
  }
  return {
    ...notice,
    detail: `${refused}'s plan allowance and pay-as-you-go funds don't cover it right now.`,
    action: "Add funds",
    nextStep: "Choose a plan below to continue.",
  };
}

function requestFor(product: TavriProductName): string {
  if (product === "viewer") return "open a document";
  const label = PRODUCT_LABELS[product];
  return `run ${/^[AEIOU]/.test(label) ? "an" : "a"} ${label} request`;
}
