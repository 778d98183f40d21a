import { AuthGate } from "@kyr/agent-ui/auth/auth-gate.tsx";
import { AccountFooter } from "@kyr/agent-ui/billing/account-footer.tsx";
import { CreditsDialog } from "@kyr/agent-ui/billing/credits-dialog.tsx";
import { PlansDialog } from "@kyr/agent-ui/billing/plans-dialog.tsx";
import { LazySettings } from "@kyr/agent-ui/settings/lazy-settings.tsx";
import { type ReactNode, useEffect } from "react";
import { closeSettings, openSettings } from "../jobs/navigation.ts";
import { authError, authStatus } from "../shared/account-status.ts";
import { settingsInitialSection, settingsRequestId } from "../shared/screens.ts";
import { useStore } from "../shared/store.ts";
import { gateSettingsOpen, restartToUpdate } from "./menu-commands.ts";
import {
  askForPlans,
  closeNotice,
  creditsRefused,
  notePaying,
  openCredits,
  openPayments,
  shownNotice,
} from "./refusals.ts";
import { authPending, openInBrowser, retryAuthStatus, signOut, startSignin } from "./sign-in.ts";

// The account's screens, each connected to the window's stores.

/** The sign-in gate around the window's content. */
export function WindowGate({ children }: { children: ReactNode }) {
  return (
    <AuthGate
      status={useStore(authStatus)}
      pending={useStore(authPending)}
      error={useStore(authError)}
      onSignin={startSignin}
      onRetry={retryAuthStatus}
      onOpenLink={openInBrowser}
      onRestartToUpdate={restartToUpdate}
      settingsOpen={useStore(gateSettingsOpen)}
      onSettingsOpenChange={gateSettingsOpen.set}
      inlineTitleBar={globalThis.kyrChrome?.inlineTitleBar}
    >
      {children}
    </AuthGate>
  );
}

/** The account's rows at the bottom of the sidebar. */
export function SidebarAccount() {
  return (
    <AccountFooter
      status={useStore(authStatus)}
      creditsRefused={useStore(creditsRefused)}
      onOpenSettings={openSettings}
      onOpenCredits={openCredits}
    />
  );
}

/** The settings in the main area. Escape closes them. */
export function SettingsPane() {
  useEffect(() => {
    document.addEventListener("keydown", closeSettingsOnEscape);
    return () => document.removeEventListener("keydown", closeSettingsOnEscape);
  }, []);
  return (
    <LazySettings
      authStatus={useStore(authStatus)}
      initialSection={useStore(settingsInitialSection)}
      requestId={useStore(settingsRequestId)}
      onSignOut={signOut}
      onRestartToUpdate={restartToUpdate}
      onChoosePlan={askForPlans}
    />
  );
}

const TEXT_CONTROLS = "input:not([type=checkbox], [type=radio]), textarea, select";

function closeSettingsOnEscape({ key, target }: KeyboardEvent): void {
  if (key !== "Escape" || shownNotice.get()) return;
  if (!(target instanceof Element && target.closest(TEXT_CONTROLS))) closeSettings();
}

/** The credits or plans dialog, while one is asked for. */
export function NoticeDialog() {
  const notice = useStore(shownNotice);
  if (!notice) return null;
  return notice.kind === "credits" ? (
    <CreditsDialog refusal={notice.refusal} onOpenPayments={openPayments} onClose={closeNotice} />
  ) : (
    <PlansDialog refusal={notice.refusal} onPaying={notePaying} onClose={closeNotice} />
  );
}
