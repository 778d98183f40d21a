/*
 * Builds the pages for prices, payments, checkout and a finished purchase from an account and the
 * plan table. The pages change no plan themselves: their links and forms lead to the billing
 * routes, which do. The free plan has two further meanings here. At the checkout it stands for
 * setting up the wallet, and on the card of a paying account it stands for cancelling.
 */
import type { Account } from "../data/state.ts";
import { type Html, html } from "../pages/html.ts";
import { page } from "../pages/page.ts";
import type { Reply } from "../server/route.ts";
import { countersOf, isPaying } from "./ledger.ts";
import {
  billedPrice,
  FREE_PLAN_ID,
  type Period,
  PLANS,
  type Plan,
  planById,
  WALLET_TERMS,
} from "./plans.ts";

/** The app's return address after a purchase. */
const BILLING_COMPLETE_URL = "tessary://billing/complete";

export interface Purchase {
  plan: Plan;
  period: Period;
  account: Account;
}

/** Where an account buys a plan; for the free plan, where it sets up the pay-as-you-go wallet. */
export function checkoutPath(account: Account, plan: string, period: Period): string {
  // The link carries the account as well as the plan, so it buys for the same account in whichever
  // browser it is opened.
  const query = { plan, billing_period: period, account: account.organizationId };
  return `/billing/checkout?${new URLSearchParams(query)}`;
}

/**
 * Whole amounts lose their decimals and others keep two, so 20 becomes $20 and 16.67 stays $16.67.
 */
const dollars = new Intl.NumberFormat("en-US", {
  style: "currency",
  currency: "USD",
  trailingZeroDisplay: "stripIfInteger",
});
/**
 * Takes text too, because the counters give their amounts as decimal text such as "4.00".
 */
const usd = (amount: number | string) => dollars.format(Number(amount));

const rows = (entries: readonly (readonly [string, string])[]) =>
  html`<dl>${entries.map(([name, value]) => html`<div><dt>${name}</dt><dd>${value}</dd></div>`)}</dl>`;

/**
 * The form has no action, so it posts to the page's own address. The plan, period and account in
 * the query reach the POST handler that way.
 */
export function checkoutPage(purchase: Purchase): Reply {
  const { title, button, entries } = termsOf(purchase);
  return page({
    title,
    content: html`<h1>${title}</h1>
<p>For ${purchase.account.email}</p>
${rows(entries)}
<form method="post"><button>${button}</button></form>`,
  });
}

function termsOf({ plan, period }: Purchase) {
  if (plan.id === FREE_PLAN_ID) {
    return {
      title: "Set up pay-as-you-go",
      button: "Set up the wallet",
      entries: [
        ["Paid in now", usd(WALLET_TERMS.topUpUsd)],
        ["Tops up below", usd(WALLET_TERMS.reloadBelowUsd)],
        ["At most each month", usd(WALLET_TERMS.monthlyLimitUsd)],
      ],
    } as const;
  }
  // The allowance is per month but the total is for the whole billing period, so with yearly
  // billing the two cover different spans.
  return {
    title: `Buy ${plan.name}`,
    button: `Buy ${plan.name}`,
    entries: [
      ["Included each month", usd(plan.includedUsd)],
      ["Billed", period === "annual" ? "Yearly" : "Monthly"],
      ["Tax", usd(0)],
      ["Total", usd(billedPrice(plan, period))],
    ],
  } as const;
}

/**
 * Speaks of the purchase as done, so it must be shown only after the change has been saved.
 */
export function purchasedPage({ plan }: Purchase): Reply {
  const title = plan.id === FREE_PLAN_ID ? "Your wallet is set up" : `You're on ${plan.name}`;
  return page({
    title,
    next: BILLING_COMPLETE_URL,
    content: html`<div class="done" aria-hidden="true">✓</div>
<h1>${title}</h1>
<p>Tessary shows your new allowance when you go back to it. You can close this tab.</p>
<a class="button" href="${BILLING_COMPLETE_URL}">Back to Tessary</a>`,
  });
}

export function paymentsPage(account: Account): Reply {
  // The wallet button depends on undefined, not on a falsy balance: an account that has used its
  // wallet down to 0 has still set it up.
  return page({
    title: "Plan and payments",
    content: html`<div class="wide"><h1>Plan and payments</h1>
<p>${account.email} · <a href="/payments?view=choose">Switch account</a></p>
${rows(usageEntries(account))}
${account.walletBalance === undefined && html`<a class="button plain" href="${checkoutPath(account, FREE_PLAN_ID, "monthly")}">Set up pay-as-you-go</a>`}
<h2>Plans</h2>
<div class="plans">${PLANS.map((plan) => planCard(plan, planAction(plan, account), plan.id === account.plan.id))}</div></div>`,
  });
}

/**
 * Asks for the viewer's counters because they include the opened documents beside the amounts of
 * money.
 */
function usageEntries(account: Account) {
  return countersOf(account, "viewer").map(({ code, used, total }): [string, string] => {
    if (code === "global")
      return ["Plan allowance used this month", `${usd(used)} of ${usd(total)}`];
    // The total is what was used plus what is left, so 1.00 of 10.00 shows $9. The values are
    // turned into numbers before subtracting.
    if (code === "payg") return ["In the pay-as-you-go wallet", usd(Number(total) - Number(used))];
    // What remains is the count of documents, a plain number without a currency.
    return ["Documents opened this month", String(used)];
  });
}

function planAction(plan: Plan, account: Account): Html {
  // Has to come before the test for the free plan, or an account on that plan would be offered to
  // cancel it.
  if (plan.id === account.plan.id) return html`<div class="state">Your plan</div>`;
  if (plan.id === FREE_PLAN_ID) {
    // The action names the account that the page shows, because another one may be signed in by
    // the time the button is pressed.
    return html`<form method="post" action="/payments/cancel?account=${account.organizationId}"><button class="plain">Cancel ${planById(account.plan.id)?.name}</button></form>`;
  }
  // Both words lead to the same checkout, where the new plan simply replaces the old one.
  const verb = isPaying(account) ? "Switch to" : "Buy";
  return html`<a class="button" href="${checkoutPath(account, plan.id, "monthly")}">${verb} ${plan.name}</a>`;
}

/**
 * The price list passes false as the action, because it knows no account that could buy or cancel.
 */
function planCard({ name, price, bullets }: Plan, action: Html | false, isCurrent = false): Html {
  return html`<section class="plan${isCurrent && " current"}"><h3>${name}</h3>
<div class="price">${usd(price)} <small>a month</small></div>
<ul>${bullets.map(({ text }) => html`<li>${text}</li>`)}</ul>${action}</section>`;
}

/**
 * Needs no account, so the route can use it directly as its handler and show it without a sign-in.
 */
export function pricingPage(): Reply {
  return page({
    title: "Prices",
    content: html`<div class="wide"><h1>Prices</h1>
<p>Every plan's allowance covers all products. <a href="/payments">Your plan and payments</a></p>
<div class="plans">${PLANS.map((plan) => planCard(plan, false))}</div></div>`,
  });
}
