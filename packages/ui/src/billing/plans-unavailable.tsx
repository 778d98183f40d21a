/*
 * Explains why there are no plans to show and offers the ways forward. The reason picks a text and
 * an ordered list of buttons from a table, and the buttons call the flow, which then loads plans,
 * signs in or opens the dashboard.
 */
import { ActionButton, type ActionButtonProps } from "@kyr/core/buttons/action-button.tsx";
import type { BillingUnavailableReason } from "@kyr/desktop-protocol/billing.ts";
import type { PlansFlow } from "./plans-flow.ts";

type Way = "dashboard" | "retry" | "signIn";

interface UnavailableCopy {
  text: string;
  /** The buttons, in order. */
  ways: readonly Way[];
  /** The primary button; the dashboard's by default. */
  primary?: Way;
}

/**
 * The `Record` type demands an entry for each reason, so a reason added to the protocol doesn't
 * compile until it has a text here.
 */
const UNAVAILABLE_COPY: Record<BillingUnavailableReason, UnavailableCopy> = {
  unsupported: {
    text: "Plans for this account are managed on the billing dashboard.",
    ways: ["dashboard"],
  },
  forbidden: {
    text: "Tessary can't change this organization's plan with your sign-in. Ask an admin, or open the billing dashboard.",
    ways: ["dashboard"],
  },
  "email-unverified": {
    text: "Verify your email address to manage your plan here. Open the link in the email from Veltrane, then try again. The billing dashboard can send it again.",
    ways: ["dashboard", "retry"],
    primary: "retry",
  },
  "sign-in-again": {
    text: "Your sign-in doesn't include billing access yet. Sign in again to manage your plan here.",
    ways: ["signIn", "dashboard"],
    primary: "signIn",
  },
  "not-self-service": {
    text: "This organization's billing is managed on the billing dashboard.",
    ways: ["dashboard"],
  },
  failed: {
    text: "Plans couldn't be loaded. Try again, or open the billing dashboard.",
    ways: ["dashboard", "retry"],
  },
};

interface PlansUnavailableProps {
  flow: PlansFlow;
  reason: BillingUnavailableReason;
  /**
   * True from the start of a sign-in until the read after it has settled, which keeps the button
   * from being pressed twice.
   */
  signingIn?: boolean;
}

/** Why the dialog shows no plans, and what the person can do. */
export function PlansUnavailable({ flow, reason, signingIn }: PlansUnavailableProps) {
  // The primary button needn't come first: "email-unverified" lists the dashboard before "retry"
  // but stresses "retry". "failed" names none, so the dashboard is stressed.
  const { text, ways, primary = "dashboard" } = UNAVAILABLE_COPY[reason];
  const buttons: Record<Way, ActionButtonProps> = {
    dashboard: { label: "Open billing dashboard ↗", onPress: () => flow.openDashboard() },
    retry: { label: "Try again", onPress: () => flow.loadBillingPlans() },
    signIn: {
      label: signingIn ? "Signing in…" : "Sign in again",
      isDisabled: signingIn,
      // Loads the plans by itself after a successful sign-in, so no separate retry is needed.
      onPress: () => flow.signInAgain(),
    },
  };
  return (
    <>
      <p className="leading-relaxed">{text}</p>
      <div className="flex flex-wrap gap-2">
        {ways.map((way) => (
          <ActionButton
            key={way}
            {...buttons[way]}
            variant={way === primary ? "primary" : "secondary"}
          />
        ))}
      </div>
    </>
  );
}
