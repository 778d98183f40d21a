/*
 * Renders the plans of a catalog as native radio buttons that look like cards. The parent owns the
 * selection: a change reports the plan's id, and the card is checked once that id comes back as
 * the selected one. Which plan is selected and which one the account has are separate facts, so a
 * card can be either, both or neither.
 */
import { type BillingCatalog, FREE_PLAN_ID, type PlanCard } from "@kyr/desktop-protocol/billing.ts";
import { formatUsd } from "@kyr/desktop-protocol/billing-rules.ts";
import { Badge } from "../components/badge.tsx";
import { freeCardNote, isCurrentCard } from "./plan-rules.ts";

interface PlanCardsProps {
  catalog: BillingCatalog;
  /**
   * Undefined, or an id that no plan has, leaves all cards unchecked.
   */
  selectedId: string | undefined;
  onSelect(id: string): void;
}

/** The catalog's plans as cards, of which one is selected. */
export function PlanCards(props: PlanCardsProps) {
  return (
    <div role="radiogroup" aria-label="Plans" className="grid gap-3 md:grid-cols-3">
      {props.catalog.plans.map((plan) => renderPlanCard(plan, props))}
    </div>
  );
}

/** The cards of a row share their two grid rows, so that a long name keeps the prices in line. */
function renderPlanCard(plan: PlanCard, { catalog, selectedId, onSelect }: PlanCardsProps) {
  const isFree = plan.id === FREE_PLAN_ID;
  const isCurrent = isCurrentCard(catalog, plan);
  // False for a paid plan, and undefined when the rules have no wallet note for this account. Both
  // draw nothing.
  const walletNote = isFree && freeCardNote(catalog);
  // The label wraps the radio, so a click anywhere on the card selects it. The card spans two rows
  // and needs exactly two children in the grid's flow: the name line and the price block. The
  // hidden input takes no row because its class positions it absolutely.
  return (
    <label
      key={plan.id}
      className={`relative row-span-2 grid cursor-pointer grid-rows-subgrid gap-1.5 rounded-lg border p-4 outline-ring outline-offset-2 transition-colors hover:border-border-strong has-checked:border-brand-line has-checked:ring has-checked:ring-brand-line has-focus-visible:outline-2 ${isCurrent ? "bg-muted/60" : ""}`}
    >
      <input
        type="radio"
        name="plan"
        className="sr-only"
        checked={plan.id === selectedId}
        onChange={() => onSelect(plan.id)}
      />
      <span className="flex min-h-6 items-center justify-between gap-2">
        <span className="font-medium">
          {plan.name}
          {isFree && (
            <>
              {" "}
              + <span className="whitespace-nowrap">pay-as-you-go</span>
            </>
          )}
        </span>
        {isCurrent ? (
          <Badge className="shrink-0">Your plan</Badge>
        ) : (
          plan.recommended && <span className="text-muted-foreground text-xs">Recommended</span>
        )}
      </span>
      <span className="flex flex-col gap-1.5">
        <span className="text-muted-foreground">
          <span className="font-semibold text-3xl text-foreground tracking-tight">
            {formatUsd(plan.price)}
          </span>{" "}
          / month
        </span>
        <span className="my-1.5 border-t" />
        <span>{formatUsd(plan.monthlyIncludedUsd)} included each month</span>
        {/* The first bullet repeats the included amount. */}
        {plan.bullets.slice(1).map(({ text, explanation }) => (
          <span key={text} title={explanation} className="text-muted-foreground text-xs">
            {text}
          </span>
        ))}
        {walletNote && <span className="text-muted-foreground text-xs">{walletNote}</span>}
      </span>
    </label>
  );
}
