import {
  type CreditsNotice,
  describeTavriCredits,
  TAVRI_PAYMENTS_URL,
} from "@kyr/desktop-protocol/billing-rules.ts";
import type { TavriRefusal } from "@kyr/desktop-protocol/products.ts";
import { authStatus } from "../shared/account-status.ts";
import { createStore, derive } from "../shared/store.ts";
import { openInBrowser } from "./sign-in.ts";

type Notice =
  { kind: "credits"; refusal: TavriRefusal } | { kind: "plans"; refusal?: TavriRefusal };

/** The credits or plans dialog that has been asked for. */
const notice = createStore<Notice | null>(null);

/** The dialog on screen. One that is asked for waits until the person is signed in. */
export const shownNotice = derive([notice, authStatus], (asked, status) =>
  status?.signedIn ? asked : null,
);

/** Whether the account footer marks the account as refused. */
export const creditsRefused = createStore(false);

/** What would lift the last refusal. */
const refusalAction = createStore<CreditsNotice["action"] | undefined>(undefined);

/** Marks the account as refused, and asks for the fitting dialog unless one has been asked for. */
export function noteRefusal(refusal: TavriRefusal): void {
  const { action } = describeTavriCredits(refusal);
  refusalAction.set(action);
  creditsRefused.set(true);
  askFor({ kind: action === "Add funds" ? "plans" : "credits", refusal });
}

/** Asks for the plans dialog, unless a dialog has been asked for. */
export function askForPlans(): void {
  askFor({ kind: "plans" });
}

/** Closes the credits or plans dialog. */
export function closeNotice(): void {
  notice.set(null);
}

/** The footer's "Add funds": the plans, or the payments page after a refusal that no plan lifts. */
export function openCredits(): void {
  const needsDashboard = creditsRefused.get() && !planLiftsRefusal();
  creditsRefused.set(false);
  if (needsDashboard) openInBrowser(TAVRI_PAYMENTS_URL);
  else askForPlans();
}

/** Opens a payments page, which counts as acting on the refusal. */
export function openPayments(url: string): void {
  creditsRefused.set(false);
  openInBrowser(url);
}

/** The plans dialog has sent the person to pay. */
export function notePaying(): void {
  if (planLiftsRefusal()) creditsRefused.set(false);
}

function planLiftsRefusal(): boolean {
  return (refusalAction.get() ?? "Add funds") === "Add funds";
}

function askFor(dialog: Notice): void {
  notice.update((pending) => pending ?? dialog);
}
