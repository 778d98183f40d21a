/*
 * Draws the foot of the sidebar from the sign-in status and one flag about refused credit. From
 * these it derives at most one warning, an optional allowance meter and the identity line. It
 * keeps no state, and its buttons only call back to the parent.
 */
import type { TavriAuthStatus, TavriSessionIdentity } from "@kyr/desktop-protocol/records.ts";
import { GearIcon, PersonIcon } from "@kyr/icons/icons-24.tsx";
import { IconButton } from "../components/icon-button.tsx";
import { TextButton } from "../components/text-button.tsx";
import { describeSharedAllowance, hasLowCreditAllowance } from "../lib/tavri-usage.ts";
import { AllowanceMeter, METER_TONE } from "./allowance-meter.tsx";

const REFUSED = { text: "Not enough balance", tone: METER_TONE.out.text };
const RUNNING_LOW = { text: "Credits running low", tone: METER_TONE.low.text };

interface AccountFooterProps {
  /**
   * While this is null the footer reads "Not signed in" and shows no meter.
   */
  status: TavriAuthStatus | null;
  /** The cloud service has refused a request, and the person has not acted on it yet. */
  creditsRefused?: boolean;
  onOpenSettings(): void;
  onOpenCredits(): void;
}

/** The bottom of the sidebar: a warning about credit, the allowance, and who is signed in. */
export function AccountFooter({ status, creditsRefused = false, ...actions }: AccountFooterProps) {
  // One product that runs low is enough. Without an account or a product list this is undefined,
  // which counts as not low.
  const isLow = status?.account?.products?.some(hasLowCreditAllowance);
  // A refusal outranks a low allowance: when both hold, only "Not enough balance" is shown.
  const warning = creditsRefused ? REFUSED : isLow && RUNNING_LOW;
  // The meter needs a signed-in person as well as a shared allowance. If either is missing, the
  // falsy value passes through the next line and nothing is drawn.
  const allowance = status?.signedIn && status.account?.shared?.allowance;
  const meter = allowance && describeSharedAllowance(allowance);
  return (
    <div className="shrink-0 border-t">
      {warning && (
        <div
          role="status"
          className={`flex flex-wrap justify-between gap-x-2 px-4 pt-3 font-medium text-xs ${warning.tone}`}
        >
          {warning.text}
          <TextButton onPress={actions.onOpenCredits}>Add funds</TextButton>
        </div>
      )}
      {meter && <AllowanceMeter allowance={meter} />}
      <div
        title={identityTitle(status?.identity)}
        className="flex h-11 items-center gap-2 pr-3 pl-4"
      >
        <PersonIcon size={16} aria-hidden className="shrink-0 text-muted-foreground" />
        <span className="flex-1 truncate text-[13px]">
          {status?.signedIn ? (status.identity?.email ?? "Signed in") : "Not signed in"}
        </span>
        <IconButton label="Settings" onClick={() => actions.onOpenSettings()}>
          <GearIcon size={16} aria-hidden />
        </IconButton>
      </div>
    </div>
  );
}

/**
 * The default covers a status that is null or has no identity, since both arrive here as
 * undefined.
 */
function identityTitle({ organizationId, subject }: TavriSessionIdentity = {}): string | undefined {
  if (!organizationId) return undefined;
  // Organization "o1" with subject "u1" gives a tooltip of two lines, and without a subject only
  // the first. A subject without an organization gives no tooltip.
  return `Organization ${organizationId}${subject ? `\nUser ${subject}` : ""}`;
}
