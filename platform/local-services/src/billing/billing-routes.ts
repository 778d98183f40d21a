/*
 * Serves the pages on which plans are bought and cancelled, and the plan list that the app reads.
 * The pages learn who is there from the browser's sign-ins, while the plan list asks for a token
 * with the scope billing:read. When a sign-in is missing, the form appears at the address that was
 * asked for. Success redirects to that same address, and the request starts over with the new
 * cookie. Purchases change the account object in the store's state and are then saved.
 */
import type { Authorize } from "../account/authorize.ts";
import type { Account, Store } from "../data/state.ts";
import { assertOwnPage, type People, type PersonPage } from "../pages/person-form.ts";
import { type Call, json, Refusal, type Reply, type Route } from "../server/route.ts";
import {
  checkoutPage,
  checkoutPath,
  type Purchase,
  paymentsPage,
  pricingPage,
  purchasedPage,
} from "./billing-pages.ts";
import { isPaying, openWallet } from "./ledger.ts";
import {
  billedPrice,
  FREE_PLAN_ID,
  type Period,
  PLANS,
  type Plan,
  planById,
  WALLET_TERMS,
} from "./plans.ts";

/** The price list, the pages on which a plan is bought or cancelled, and the plans as data. */
export function billingRoutes(
  store: Store,
  authorize: Authorize,
  people: People,
  origin: string,
): Route[] {
  /** Goes on with the account that the link names once this browser is signed in to it. */
  async function withPurchase(call: Call, goOn: (purchase: Purchase) => Promise<Reply>) {
    const query = call.url.searchParams;
    const plan = planById(query.get("plan") ?? "");
    // A link without an account gives null here, which matches no organization and ends in the 404
    // below.
    const account = store.state.accounts.find((one) => one.organizationId === query.get("account"));
    if (!plan || !account) throw new Refusal(404, "unknown_plan", "This link leads to no plan.");
    // Compares objects, not ids, so people.ofCall has to return the very accounts held in
    // store.state. Any account signed in on this browser will do, not just the first.
    if (people.ofCall(call).includes(account))
      return goOn({ plan, period: periodOf(call), account });
    const { email } = account;
    // The email is passed on so that the form is for the account in the link rather than for
    // whoever happens to be there.
    return signInFirst(call, { purpose: `buy a plan for ${email}`, email });
  }

  /** Shows the page for signing in, or takes its form and then shows what was asked for. */
  async function signInFirst(call: Call, options: PersonPage): Promise<Reply> {
    if (call.request.method === "GET") return people.askWho(call, options);
    const person = await people.readWho(call, options);
    // readWho gives either a finished reply, recognized by its status, or the person with a
    // cookie. The 303 makes the browser continue with a GET, so a reload doesn't send the password
    // again.
    return "status" in person ? person : seeOther(call.url, { "set-cookie": person.cookie });
  }

  // Serves GET and POST alike. A POST from a browser without the right sign-in is read as the
  // sign-in form and leads back to the checkout page, so entering a password doesn't buy anything
  // yet.
  const purchase: Route["handle"] = (call) =>
    withPurchase(call, async (asked) => {
      if (call.request.method === "GET") return checkoutPage(asked);
      // Comes before the change, so that a refused request leaves the account as it was.
      assertOwnPage(call);
      // The free plan's checkout only opens the wallet. It doesn't replace the current plan, so a
      // paying account keeps what it has.
      if (asked.plan.id === FREE_PLAN_ID) openWallet(asked.account);
      else asked.account.plan = { id: asked.plan.id, period: asked.period };
      await store.save();
      return purchasedPage(asked);
    });

  const payments: Route["handle"] = (call) => {
    const [account] = people.ofCall(call);
    // A "view" in the address asks for the sign-in form even when someone is signed in, which is
    // how "Switch account" works.
    const isAsked = call.url.searchParams.has("view");
    return account && !isAsked
      ? paymentsPage(account)
      : signInFirst(call, { purpose: "see its plan and payments" });
  };

  return [
    {
      method: "GET",
      path: "/account/billing/plans",
      handle(call) {
        const { account } = authorize(call, "billing:read");
        return json(planList(account, periodOf(call), origin));
      },
    },
    { method: "GET", path: "/billing/checkout", handle: purchase },
    { method: "POST", path: "/billing/checkout", handle: purchase },
    { method: "GET", path: "/", handle: ({ url }) => seeOther(new URL("/payments", url)) },
    { method: "GET", path: "/payments", handle: payments },
    { method: "POST", path: "/payments", handle: payments },
    {
      method: "POST",
      path: "/payments/cancel",
      async handle(call) {
        assertOwnPage(call);
        // The person may have changed to another account in another tab since the page was shown.
        const named = call.url.searchParams.get("account");
        // Searches only the accounts signed in on this browser, so naming someone else's in the
        // address finds nothing.
        const account = people.ofCall(call).find(({ organizationId }) => organizationId === named);
        // Without a match nothing is changed and the person is still led back to the payments
        // page. The wallet is left alone in either case.
        if (account) account.plan = { id: FREE_PLAN_ID, period: "monthly" };
        await store.save();
        return seeOther(new URL("/payments", call.url));
      },
    },
    ...["processor-api", "data-extraction-api", "viewer-api", "ai-gateway"].map(
      (name): Route => ({ method: "GET", path: `/${name}/pricing`, handle: pricingPage }),
    ),
  ];
}

/**
 * A missing period means monthly, but an unknown one is refused rather than replaced, so nobody is
 * billed for a period they didn't choose.
 */
function periodOf({ url }: Call): Period {
  const period = url.searchParams.get("billing_period") ?? "monthly";
  if (period === "monthly" || period === "annual") return period;
  throw new Refusal(400, "invalid_request", 'The billing period is "monthly" or "annual".');
}

/**
 * Keeps the query, so a checkout link still names its plan and account after the sign-in. Dropping
 * "view" is needed too, or /payments?view=choose would show the form again after each sign-in.
 */
function seeOther({ pathname, searchParams }: URL, headers = {}): Reply {
  // Works on a copy, so the URL of the call stays unchanged.
  const query = new URLSearchParams(searchParams);
  query.delete("view");
  const location = query.size > 0 ? `${pathname}?${query}` : pathname;
  return { status: 303, headers: { location, ...headers } };
}

/**
 * Gives amounts as text with two decimals, so 200 becomes "200.00" and 200 / 12 becomes "16.67".
 */
const money = (usd: number) => usd.toFixed(2);

/** The plans as the account can choose them, in the form that the app reads. */
function planList(account: Account, period: Period, origin: string) {
  const current = planById(account.plan.id);
  // An account whose plan isn't in the table counts as paying 0, so the price comparison below
  // holds none of the plans back.
  const currentPrice = current?.price ?? 0;
  return {
    currency: "USD",
    billing_period: period,
    current_plan: {
      id: account.plan.id,
      billing_period: account.plan.period,
      monthly_included_usd: money(current?.includedUsd ?? 0),
      status: isPaying(account) ? "active" : "free",
    },
    plans: PLANS.map((plan) => ({
      id: plan.id,
      name: plan.name,
      ...priceOf(plan, period),
      monthly_included_usd: money(plan.includedUsd),
      recommended: plan.recommended,
      bullets: plan.bullets,
      // A cheaper plan is a downgrade, which is made on the payments page.
      can_checkout: plan.price >= currentPrice,
      checkout_url: origin + checkoutPath(account, plan.id, period),
    })),
    enterprise: null,
    payg: {
      enabled: account.walletBalance !== undefined,
      initial_top_up_usd: money(WALLET_TERMS.topUpUsd),
      monthly_limit_usd: money(WALLET_TERMS.monthlyLimitUsd),
      reload_threshold_usd: money(WALLET_TERMS.reloadBelowUsd),
    },
  };
}

function priceOf(plan: Plan, period: Period) {
  const price = billedPrice(plan, period);
  if (period === "monthly") return { price: money(price), billing_note: "Billed monthly" };
  // The monthly figure is rounded and only for display: 12 times 16.67 is 200.04, not the 200 that
  // is billed.
  return { price: money(price), monthly_price: money(price / 12), billing_note: "Billed yearly" };
}
