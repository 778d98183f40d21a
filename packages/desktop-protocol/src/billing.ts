import { z } from "zod";

/**
 * The plan catalogue of the cloud account: as the service sends it (the names ending in `Wire`)
 * and as pages get it. Amounts of money stay decimal texts ("-12.50") from end to end.
 */

const BILLING_PERIODS = ["monthly", "annual"] as const;
export const BillingPeriodSchema = z.enum(BILLING_PERIODS);
export type BillingPeriod = z.infer<typeof BillingPeriodSchema>;

/** The optional sign-in scope without which the service shows no plans. */
export const BILLING_READ_SCOPE = "billing:read";

/** The plan of an account that pays for none. */
export const FREE_PLAN_ID = "tavri_global_free_plan";

/** Subscription statuses that count as paying. */
export const PAID_STATUSES: readonly string[] = ["active", "trialing", "past_due", "paused"];

/** Subscription statuses from which pay-as-you-go can be set up. */
export const PAYG_SETUP_STATUSES: readonly string[] = ["free", "canceled", "deleted"];

const money = z.string().regex(/^-?\d+(\.\d+)?$/);
const name = z.string().min(1);

export const PlanCardWire = z.object({
  id: name,
  name,
  price: money,
  monthly_price: money.nullish(),
  monthly_included_usd: money,
  billing_note: z.string(),
  recommended: z.boolean(),
  bonus_usd: money.nullish(),
  bullets: z.array(z.object({ text: z.string(), explanation: z.string().nullish() })),
  can_checkout: z.boolean().nullish(),
  checkout_url: z.string().nullish(),
});
export type PlanCardWire = z.infer<typeof PlanCardWire>;

export const PlansWire = z.object({
  currency: z.literal("USD"),
  billing_period: BillingPeriodSchema,
  current_plan: z.object({
    id: name,
    billing_period: BillingPeriodSchema,
    monthly_included_usd: money,
    status: name,
  }),
  plans: z.array(PlanCardWire).min(1),
  enterprise: z
    .object({
      name: z.string(),
      price_label: z.string(),
      billing_note: z.string(),
      bullets: z.array(z.string()),
      contact_sales_url: z.url(),
    })
    .nullish(),
  payg: z.object({
    enabled: z.boolean(),
    initial_top_up_usd: money,
    monthly_limit_usd: money,
    reload_threshold_usd: money,
  }),
});
export type PlansWire = z.infer<typeof PlansWire>;

/** The body of a refused billing request. */
export const ErrorWire = z.object({ error: z.string() });

export interface PlanCard {
  id: string;
  name: string;
  price: string;
  monthlyIncludedUsd: string;
  billingNote: string;
  recommended: boolean;
  bullets: { text: string; explanation?: string }[];
  monthlyPrice?: string;
  bonusUsd?: string;
  /** False: the service does not sell this plan to this account in the app. */
  canCheckout?: boolean;
  /** A web page (see `webPage`). */
  checkoutUrl?: string;
}

export interface BillingCatalog {
  /** The period whose prices the plans show. */
  period: BillingPeriod;
  currentPlan: {
    id: string;
    period: BillingPeriod;
    monthlyIncludedUsd: string;
    status: string;
  };
  /** At least one, in the service's order. */
  plans: PlanCard[];
  payg: {
    enabled: boolean;
    initialTopUpUsd: string;
    monthlyLimitUsd: string;
    reloadThresholdUsd: string;
  };
  enterprise?: {
    name: string;
    priceLabel: string;
    billingNote: string;
    bullets: string[];
    contactSalesUrl: string;
  };
}

export type BillingUnavailableReason =
  | "unsupported"
  | "sign-in-again"
  | "email-unverified"
  | "forbidden"
  | "not-self-service"
  | "failed";

export type BillingCatalogResult =
  | { kind: "catalog"; catalog: BillingCatalog }
  | { kind: "unavailable"; reason: BillingUnavailableReason };

/** The hosts of this machine, as URLs name them. */
const LOOPBACK_HOSTS: readonly string[] = ["localhost", "127.0.0.1", "[::1]"];

/** The link in its normal form when it is safe to open as a page of the service, else nothing. */
export function webPage(link: string): string | undefined {
  const url = URL.parse(link);
  if (!url || url.username || url.password) return undefined;
  const isLocal = url.protocol === "http:" && LOOPBACK_HOSTS.includes(url.hostname);
  return url.protocol === "https:" || isLocal ? url.href : undefined;
}
