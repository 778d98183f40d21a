import { type CreditsNotice, describeTavriCredits } from "@kyr/desktop-protocol/billing-rules.ts";
import type { TavriRefusal } from "@kyr/desktop-protocol/products.ts";
import { createStore } from "../shared/store.ts";

type Notice =
  { kind: "credits"; refusal: TavriRefusal } | { kind: "plans"; refusal?: TavriRefusal };

/** The credits or plans dialog that has been asked for. */
export const notice = createStore<Notice | null>(null);

/** Whether the account footer marks the account as refused. */
export const creditsRefused = createStore(false);

/** What would lift the last refusal. */
export const refusalAction = createStore<CreditsNotice["action"] | undefined>(undefined);

/** Marks the account as refused, and asks for the fitting dialog unless one has been asked for. */
export function noteRefusal(refusal: TavriRefusal): void {
  const { action } = describeTavriCredits(refusal);
  refusalAction.set(action);
  creditsRefused.set(true);
  notice.update(
    (pending) => pending ?? { kind: action === "Add funds" ? "plans" : "credits", refusal },
  );
}
