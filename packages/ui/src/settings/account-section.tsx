import { SERVICE_ADDRESSES } from "@kyr/agent-protocol/service-addresses.ts";
import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import { TAVRI_PAYMENTS_URL } from "@kyr/desktop-protocol/billing-rules.ts";
import { PRODUCT_LABELS, type TavriProductName } from "@kyr/desktop-protocol/products.ts";
import type {
  TavriAuthStatus,
  TavriProductUsage,
  TavriUsdUsage,
} from "@kyr/desktop-protocol/records.ts";
import { type ReactNode, useState } from "react";
import { ErrorAlert } from "../components/error-alert.tsx";
import { USD } from "../lib/tavri-usage.ts";
import { useCopied } from "../lib/use-copied.ts";
import { useOpenLink } from "../use-open-link.ts";
import { describeAllowance } from "./describe-allowance.ts";
import { BOX, HINT, Row, SectionHeading, Subsection } from "./section-heading.tsx";

const { cloudDashboard } = SERVICE_ADDRESSES;

const TAVRI_PRICING_URLS: Partial<Record<TavriProductName, string>> = {
  processor: `${cloudDashboard}/processor-api/pricing`,
  data_extraction: `${cloudDashboard}/data-extraction-api/pricing`,
  viewer: `${cloudDashboard}/viewer-api/pricing`,
  ai_gateway: `${cloudDashboard}/ai-gateway/pricing`,
};

const NOT_REPORTED = "Not reported by Tavri.";

interface AccountSectionProps {
  status: TavriAuthStatus | null;
  onSignOut(): void;
  /** Without it, the pane offers no change of plan. */
  onChoosePlan?(): void;
}

/** The pane that shows who is signed in, and what is left of their allowance and wallet. */
export function AccountSection({ status, onSignOut, onChoosePlan }: AccountSectionProps) {
  const [error, setError] = useState<string>();
  const openLink = useOpenLink(setError);
  const { shared, products = [] } = (status?.signedIn && status.account) || {};
  return (
    <>
      <SectionHeading title="Tavri account">
        The Veltrane Tavri account every task spends against.
      </SectionHeading>
      <ErrorAlert title="Couldn't open the link" message={error} />
      <IdentityRows status={status} onSignOut={onSignOut} />
      {shared && (
        <Allowances note="Every product draws on this one allowance first.">
          <Row label="All products" description={<Usage {...shared.allowance} unit="USD" />}>
            {onChoosePlan && <RowButton label="Change plan" onPress={onChoosePlan} />}
          </Row>
        </Allowances>
      )}
      {!shared && products.length > 0 && (
        <Allowances note="Each product uses its own allowance first.">
          {products.map((usage) => renderProductAllowanceRow(usage, openLink))}
        </Allowances>
      )}
      <Subsection title="Pay-as-you-go wallet">
        <div className={BOX}>
          <Row label="Shared by all products" description={<Wallet wallet={shared?.wallet} />}>
            <RowButton label="Add funds" onPress={() => openLink(TAVRI_PAYMENTS_URL)} />
          </Row>
        </div>
      </Subsection>
    </>
  );
}

function IdentityRows({ status, onSignOut }: AccountSectionProps) {
  const { copied, copy } = useCopied();
  const { email = NOT_REPORTED, organizationId } = status?.identity ?? {};
  return (
    <div className={BOX}>
      <Row label="Signed in as" description={status?.signedIn ? email : "Not signed in."}>
        {status?.signedIn && <RowButton label="Sign out" onPress={onSignOut} />}
      </Row>
      {organizationId && (
        <Row
          label="Account ID"
          description={
            <>
              <p>Quote this ID when you contact support.</p>
              <p className="truncate font-mono text-foreground text-xs leading-5">
                {organizationId}
              </p>
            </>
          }
        >
          <RowButton label={copied ? "Copied" : "Copy"} onPress={() => copy(organizationId)} />
        </Row>
      )}
    </div>
  );
}

function Allowances({ note, children }: { note: string; children: ReactNode }) {
  return (
    <Subsection title="Plan allowance this period">
      <div className={BOX}>{children}</div>
      <p className={HINT}>{note} Usage history is on the dashboard.</p>
    </Subsection>
  );
}

function renderProductAllowanceRow(usage: TavriProductUsage, openLink: (url: string) => void) {
  const { product } = usage;
  const pricingUrl = TAVRI_PRICING_URLS[product];
  return (
    <Row key={product} label={PRODUCT_LABELS[product]} description={<Usage {...usage} />}>
      {pricingUrl && <RowButton label="Plans" onPress={() => openLink(pricingUrl)} />}
    </Row>
  );
}

function Usage({ used, total, unit }: Omit<TavriProductUsage, "product">) {
  const allowance = describeAllowance(used, total, unit);
  if (!allowance) return NOT_REPORTED;
  return (
    <>
      <p className="tabular-nums">{allowance.value}</p>
      {allowance.walletPays && <p>More use needs pay-as-you-go funds.</p>}
    </>
  );
}

function Wallet({ wallet }: { wallet: TavriUsdUsage | undefined }) {
  if (!wallet) {
    return "Pays for use past any product's allowance. Balance, spend limit, and receipts are on the dashboard.";
  }
  return (
    <>
      <p className="tabular-nums">{USD.format(wallet.total - wallet.used)} available</p>
      <p>
        {USD.format(wallet.used)} spent this period. Pays for use past the plan allowance. Spend
        limit and receipts are on the dashboard.
      </p>
    </>
  );
}

function RowButton({ label, onPress }: { label: string; onPress(): void }) {
  return <ActionButton variant="secondary" label={label} onPress={() => onPress()} />;
}
