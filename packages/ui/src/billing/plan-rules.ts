import { type BillingCatalog, FREE_PLAN_ID, type PlanCard } from "@kyr/desktop-protocol/billing.ts";
import { formatUsd, isPaying, planAction } from "@kyr/desktop-protocol/billing-rules.ts";

/** What the plans dialog says beside its button. */
export interface StatusText {
  title: string;
  detail?: string;
  /** The title is a link to the billing dashboard. */
  dashboard?: boolean;
}

const OWN_PLAN: StatusText = { title: "This is your plan" };

/** Whether a card is the person's plan. Every account that pays nothing has the free one. */
export function isCurrentCard(catalog: BillingCatalog, { id }: PlanCard): boolean {
  if (id === FREE_PLAN_ID) return !isPaying(catalog);
  return isPaying(catalog) && id === catalog.currentPlan.id;
}

/** The page on which a card is bought, if it can be. Buying the free card sets up the wallet. */
export function checkoutLink(catalog: BillingCatalog, plan: PlanCard): string | undefined {
  if (plan.id !== FREE_PLAN_ID && isCurrentCard(catalog, plan)) return undefined;
  const action = planAction(catalog, plan.id);
  return "checkoutUrl" in action ? action.checkoutUrl : undefined;
}

/** Whether a card can be bought from the app. */
function buyable(catalog: BillingCatalog, plan: PlanCard): boolean {
  return checkoutLink(catalog, plan) !== undefined;
}

/** The id of the card to preselect: the best one on offer, or else the person's own. */
export function defaultSelection(catalog: BillingCatalog): string | undefined {
  const offers = catalog.plans.filter((plan) => buyable(catalog, plan));
  const picked =
    offers.find(({ recommended }) => recommended) ??
    offers.find(({ id }) => id !== FREE_PLAN_ID) ??
    offers[0] ??
    catalog.plans.find((plan) => isCurrentCard(catalog, plan));
  return picked?.id;
}

/** The name of a plan in a status line. */
export function planDisplayName(catalog: BillingCatalog, id: string): string {
  if (id === FREE_PLAN_ID) return catalog.payg.enabled ? "Free + pay-as-you-go" : "Free";
  return catalog.plans.find((plan) => plan.id === id)?.name ?? "Custom";
}

/** Whether the catalog shows the purchase of a plan as done. */
export function purchaseConfirmed(catalog: BillingCatalog, planId: string): boolean {
  if (planId === FREE_PLAN_ID) return catalog.payg.enabled;
  return planAction(catalog, planId).kind === "current";
}

/** What the free card says about the wallet. */
export function freeCardNote(catalog: BillingCatalog): string | undefined {
  const { kind } = planAction(catalog, FREE_PLAN_ID);
  if (kind === "current") return "Your pay-as-you-go wallet is set up.";
  if (kind !== "setup-payg") return undefined;
  const { initialTopUpUsd, reloadThresholdUsd, monthlyLimitUsd } = catalog.payg;
  return `Wallet: ${formatUsd(initialTopUpUsd)} now, tops up below ${formatUsd(reloadThresholdUsd)}, at most ${formatUsd(monthlyLimitUsd)} a month.`;
}

/** What choosing the selected card would mean, while no purchase is under way. */
export function idleStatus(catalog: BillingCatalog, plan: PlanCard | undefined): StatusText {
  if (!plan) return { title: "Select a plan" };
  if (buyable(catalog, plan)) {
    return { title: "You'll pay in your browser", detail: "Tax is shown before you pay." };
  }
  const action = planAction(catalog, plan.id);
  const isFree = plan.id === FREE_PLAN_ID;
  if (isCurrentCard(catalog, plan)) {
    if (isFree && action.kind === "dashboard") return onDashboard("Set up pay-as-you-go");
    if (action.kind !== "unavailable") return OWN_PLAN;
    return { ...OWN_PLAN, detail: "Pay-as-you-go can't be set up right now." };
  }
  if (action.kind === "dashboard") return onDashboard(isFree ? "Cancel" : `Switch to ${plan.name}`);
  if (action.kind !== "unavailable") return OWN_PLAN;
  return { title: "Not available in Tessary", detail: action.why };
}

function onDashboard(change: string): StatusText {
  return {
    title: `${change} on the billing dashboard ↗`,
    detail: "Tessary can't make this change.",
    dashboard: true,
  };
}
