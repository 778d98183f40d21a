/*
 * Asks the billing service for the plans of one period and turns the reply from its wire form into
 * the app's own shape. Every outcome is a value: a catalog, or "unavailable" with a reason. A
 * refused response is sorted by status, and a 403 further by its header and then its body. An
 * accepted one is checked against the schema before its fields are renamed.
 */
import {
  type BillingCatalog,
  type BillingCatalogResult,
  type BillingPeriod,
  type BillingUnavailableReason,
  ErrorWire,
  type PlanCard,
  type PlanCardWire,
  PlansWire,
  webPage,
} from "@kyr/desktop-protocol/billing.ts";

const TIMEOUT_MS = 15_000;

/** The plans that the account can choose from. Never throws: the result says why there are none. */
export async function fetchBillingCatalog(
  apiBaseUrl: string,
  accessToken: string,
  period: BillingPeriod,
  request: typeof fetch = fetch,
): Promise<BillingCatalogResult> {
  const base = apiBaseUrl.replace(/(?<!\/)\/+$/, "");
  try {
    const response = await request(`${base}/account/billing/plans?billing_period=${period}`, {
      headers: { authorization: `Bearer ${accessToken}`, accept: "application/json" },
      signal: AbortSignal.timeout(TIMEOUT_MS),
    });
    // The await keeps a failure while reading the refusal inside this try.
    if (!response.ok) return { kind: "unavailable", reason: await unavailableFor(response) };
    return { kind: "catalog", catalog: billingCatalog(PlansWire.parse(await response.json())) };
  } catch {
    // Also reached when the time limit passes, the reply is not JSON or the schema rejects it.
    return { kind: "unavailable", reason: "failed" };
  }
}

/** Why a refused request shows no plans. */
async function unavailableFor(response: Response): Promise<BillingUnavailableReason> {
  switch (response.status) {
    case 401:
    case 404:
      return "unsupported";
    case 403:
      return refusalFor(response);
    case 409:
      return "not-self-service";
    default:
      return "failed";
  }
}

/** What a 403 means for the person. */
async function refusalFor(
  response: Response,
): Promise<"sign-in-again" | "email-unverified" | "forbidden"> {
  // The header is checked first, and the body is read only when the header doesn't settle the
  // matter.
  const challenge = response.headers.get("www-authenticate") ?? "";
  if (/\berror="?insufficient_scope\b/.test(challenge)) return "sign-in-again";
  // A body that isn't JSON becomes undefined here, so the 403 still ends as "forbidden" and not as
  // "failed".
  const body = ErrorWire.safeParse(await response.json().catch(() => undefined));
  if (body.data?.error === "insufficient_scope") return "sign-in-again";
  return body.data?.error === "email_unverified" ? "email-unverified" : "forbidden";
}

function billingCatalog(wire: PlansWire): BillingCatalog {
  const { current_plan: current, payg, enterprise } = wire;
  return {
    period: wire.billing_period,
    currentPlan: {
      id: current.id,
      period: current.billing_period,
      monthlyIncludedUsd: current.monthly_included_usd,
      status: current.status,
    },
    plans: wire.plans.map(planCard),
    payg: {
      enabled: payg.enabled,
      initialTopUpUsd: payg.initial_top_up_usd,
      monthlyLimitUsd: payg.monthly_limit_usd,
      reloadThresholdUsd: payg.reload_threshold_usd,
    },
    ...(enterprise && {
      enterprise: {
        name: enterprise.name,
        priceLabel: enterprise.price_label,
        billingNote: enterprise.billing_note,
        bullets: enterprise.bullets,
        contactSalesUrl: enterprise.contact_sales_url,
      },
    }),
  };
}

/**
 * Optional fields are tested by type, so null or a missing value leaves the key out while a
 * canCheckout of false is kept. The checkout link is dropped when webPage gives undefined.
 */
export function planCard(wire: PlanCardWire): PlanCard {
  const checkoutUrl = wire.checkout_url ? webPage(wire.checkout_url) : undefined;
  return {
    id: wire.id,
    name: wire.name,
    price: wire.price,
    monthlyIncludedUsd: wire.monthly_included_usd,
    billingNote: wire.billing_note,
    recommended: wire.recommended,
    bullets: wire.bullets.map(({ text, explanation }) => ({
      text,
      ...(typeof explanation === "string" && { explanation }),
    })),
    ...(typeof wire.monthly_price === "string" && { monthlyPrice: wire.monthly_price }),
    ...(typeof wire.bonus_usd === "string" && { bonusUsd: wire.bonus_usd }),
    ...(typeof wire.can_checkout === "boolean" && { canCheckout: wire.can_checkout }),
    ...(checkoutUrl !== undefined && { checkoutUrl }),
  };
}
