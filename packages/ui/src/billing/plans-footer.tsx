/*
 * Draws the bottom of the plans dialog from the purchase, the catalog and the selected card. A
 * purchase under way or done decides both the text and the button; otherwise they follow from the
 * selected card. The button's handlers call the flow, whose new state comes back as props, so
 * nothing about the purchase is kept here. While a payment is awaited, a row with the checkout
 * link lets the person pay in another browser.
 */
import { ActionButton, type ActionButtonProps } from "@kyr/core/buttons/action-button.tsx";
import { type BillingCatalog, FREE_PLAN_ID, type PlanCard } from "@kyr/desktop-protocol/billing.ts";
import { TextButton } from "../components/text-button.tsx";
import { useCopied } from "../lib/use-copied.ts";
import { TOAST_CLEARANCE_ATTRIBUTE } from "../toasts/toast-clearance.ts";
import { checkoutLink, idleStatus, planDisplayName, type StatusText } from "./plan-rules.ts";
import type { PlansFlow, Purchase } from "./plans-flow.ts";

interface PlansFooterProps {
  flow: PlansFlow;
  catalog: BillingCatalog;
  purchase: Purchase;
  /**
   * Undefined when no card in the catalog has the selected id, for instance when the catalog lists
   * no plans.
   */
  selected: PlanCard | undefined;
}

/** The bottom of the plans dialog: where the purchase stands, and its next step. */
export function PlansFooter(props: PlansFooterProps) {
  const { flow, catalog, purchase, selected } = props;
  // The link row is keyed by its link, so a different link starts with a fresh "Copied" state.
  return (
    <div
      {...{ [TOAST_CLEARANCE_ATTRIBUTE]: "" }}
      className="flex shrink-0 flex-col gap-3 border-t px-6 py-4"
    >
      <div className="flex min-h-10 items-center justify-between gap-4">
        <PurchaseStatus
          status={describePurchase(purchase, catalog) ?? idleStatus(catalog, selected)}
          onDashboard={() => flow.openDashboard()}
        />
        <ActionButton {...nextStep(props)} className="shrink-0" />
      </div>
      {purchase.kind === "waiting" && (
        <PayLinkRow
          key={purchase.link}
          link={purchase.link}
          prompt={purchase.openFailed === undefined}
        />
      )}
    </div>
  );
}

/**
 * The purchase is looked at before the selection, because cards can still be selected while a
 * payment is awaited and must not bring back a buy button then.
 */
function nextStep({ flow, catalog, purchase, selected }: PlansFooterProps): ActionButtonProps {
  if (purchase.kind === "waiting") {
    return { variant: "secondary", label: "Refresh", onPress: () => flow.loadBillingPlans() };
  }
  if (purchase.kind === "done") return { label: "Done", onPress: () => flow.close() };
  // Disabled so that a second press can't open the checkout twice; `choose` also ignores calls
  // unless the purchase is idle.
  if (purchase.kind === "opening") return { label: "Opening checkout…", isDisabled: true };
  if (!selected) return { label: "Buy ↗", isDisabled: true };
  const label = selected.id === FREE_PLAN_ID ? "Set up pay-as-you-go ↗" : `Buy ${selected.name} ↗`;
  const link = checkoutLink(catalog, selected);
  // The label still names the plan when it can't be bought, as with the person's own paid plan.
  // The status text beside the button gives the reason.
  if (!link) return { label, isDisabled: true };
  return { label, onPress: () => flow.choose(selected.id, link) };
}

/**
 * Returns undefined for "idle" and "opening", so the caller falls back to what the selected card
 * would mean.
 */
function describePurchase(purchase: Purchase, catalog: BillingCatalog): StatusText | undefined {
  if (purchase.kind === "done") {
    // Names the plan that was bought, not the selected card. Setting up the wallet gives "You're
    // on Free + pay-as-you-go".
    const title = `You're on ${planDisplayName(catalog, purchase.planId)}`;
    return { title, detail: "Your new allowance is ready to use." };
  }
  if (purchase.kind !== "waiting") return undefined;
  // Compared with undefined, not tested for truth, so that a failure with an empty message still
  // counts as one.
  if (purchase.openFailed !== undefined) {
    const detail = `Copy the link below and pay in any browser. ${purchase.openFailed}`;
    return { title: "Your browser didn't open", detail };
  }
  return {
    title: "Finish paying in your browser",
    detail: "Your plan changes here once the payment is confirmed. That can take a minute.",
  };
}

/**
 * The live region stays in place while its text changes, so screen readers announce a step such as
 * the confirmation without the focus moving.
 */
function PurchaseStatus({ status, onDashboard }: { status: StatusText; onDashboard(): void }) {
  const { title, detail, dashboard } = status;
  return (
    <div aria-live="polite" className="wrap-anywhere min-w-0">
      <p className="font-medium">
        {dashboard ? <TextButton onPress={onDashboard}>{title}</TextButton> : title}
      </p>
      {detail && <p className="text-muted-foreground text-xs leading-5">{detail}</p>}
    </div>
  );
}

/**
 * `prompt` is false when the browser didn't open, since the status above already says to copy the
 * link.
 */
function PayLinkRow({ link, prompt }: { link: string; prompt: boolean }) {
  const { copied, copy } = useCopied();
  return (
    <div className="flex flex-col gap-1.5 text-xs">
      {prompt && (
        <p className="text-muted-foreground">
          Want to pay in a different browser? Open this link there.
        </p>
      )}
      <div className="flex items-center gap-2 rounded-md border bg-muted/60 py-1 pr-1 pl-3">
        <span title={link} className="flex-1 select-all truncate font-mono">
          {link}
        </span>
        <ActionButton
          variant="ghost"
          className="ui-compact shrink-0"
          label={copied ? "Copied" : "Copy link"}
          onPress={() => copy(link)}
        />
      </div>
      <span aria-live="polite" className="sr-only">
        {copied && "Link copied"}
      </span>
    </div>
  );
}
